// The troubleshooting service until it is there: files may be registered, nobody collects them yet.
#include "AaTrbl.h"

#define WEAK __attribute__((weak))

WEAK EAaTrblRet AaTrblFileRegister(const char*, const char*, u32, u32, TAaTrblFileCb, TAaTrblFileCb,
                                   TAaTrblFileCb, const void*)
{
    return EAaTrblRet_Ok;
}
WEAK EAaTrblRet AaTrblFileUnregister(const char*)
{
    return EAaTrblRet_Ok;
}
WEAK EAaTrblRet AaTrblCeStartup(void)
{
    return EAaTrblRet_Ok;
}
WEAK EAaTrblRet AaTrblEeStartup(void)
{
    return EAaTrblRet_Ok;
}
WEAK EAaTrblRet AaTrblEeShutdown(void)
{
    return EAaTrblRet_Ok;
}
WEAK void AaTrblAddShellCommands(void) {}
