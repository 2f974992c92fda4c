// No service registry yet.
#include "AaConfigSvcRegistry.h"

#define WEAK __attribute__((weak))

WEAK EAaConfigRet AaConfigRegisterService(const char*, u32, u32, u32, u32)
{
    return EAaConfigRet_NotReady;
}
WEAK EAaConfigRet AaConfigUnRegisterService(const char*, u32, u32)
{
    return EAaConfigRet_NotReady;
}
WEAK EAaConfigRet AaConfigSubscribeService(const char*, u32, u32, u32, u32)
{
    return EAaConfigRet_NotReady;
}
WEAK EAaConfigRet AaConfigUnSubscribeService(const char*, u32, u32, u32)
{
    return EAaConfigRet_NotReady;
}
WEAK EAaConfigRet AaConfigGetService(const char*, u32, u32, u32, SAaConfigSvcGetResult**)
{
    return EAaConfigRet_NotReady;
}
WEAK EAaConfigRet AaConfigGetServiceWithTimeout(const char*, u32, u32, u32, u32, SAaConfigSvcGetResult**)
{
    return EAaConfigRet_NotReady;
}
WEAK EAaConfigRet AaConfigReverseLookupOfService(u32, SAaConfigSvcReverseLookupResult**)
{
    return EAaConfigRet_NotReady;
}
WEAK u32 AaConfigSvcRegIsLocalReady(void)
{
    return 0;
}
WEAK u32 AaConfigSvcRegIsReady(void)
{
    return 0;
}
WEAK EAaConfigRet AaConfigSvcEeStartup(void)
{
    return EAaConfigRet_Ok;
}
WEAK EAaConfigRet AaConfigSvcEeShutdown(void)
{
    return EAaConfigRet_Ok;
}
WEAK void AaConfigSvcRegistryAddShellCommands(void) {}
