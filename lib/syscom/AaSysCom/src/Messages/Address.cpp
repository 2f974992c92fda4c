#include "AaConfigTag.h"
#include "AaSysComInternal.h"
#include "AaTagNames.h"
#include "Print.h"

TAaSysComSicad AaSysComSicadGet(TAaSysComCpid cpid, TAaSysComNid nid)
{
    return aaSysComAddress(cpid, nid);
}
TAaSysComCpid AaSysComSicadGetCpid(TAaSysComSicad address)
{
    return aaSysComCpid(address);
}
TAaSysComNid AaSysComSicadGetNid(TAaSysComSicad address)
{
    return aaSysComNid(address);
}

TAaSysComSicad AaSysComNmapGetSicad(u8 board, u8 cpu, u16 task)
{
    return u32(board) << 24 | u32(cpu) << 16 | task;
}
TAaSysComSicad AaSysComNmapGetSicAddress(u8 board, u8 cpu, u16 task)
{
    return AaSysComNmapGetSicad(board, cpu, task);
}
u8 AaSysComNmapGetBoard(TAaSysComSicad address)
{
    return u8(address >> 24);
}
u8 AaSysComNmapGetCpu(TAaSysComSicad address)
{
    return u8(address >> 16);
}
u16 AaSysComNmapGetTask(TAaSysComSicad address)
{
    return u16(address);
}

TAaSysComNid AaSysComGetOwnNid()
{
    return aaSysComOwnNid();
}
TAaSysComNid AaSysComGetLogicalNid()
{
    return aaSysComOwnNid();
}

u32 AaSysComGetIsMasterNode()
{
    constexpr const char* tag = aaTagMasterNid;
    u16 master = 0;
    const EAaConfigRet result = AaConfigTagGetU16(tag, &master);
    if (result != EAaConfigRet_Ok) {
        print.wrn("%s(): failed to get %s tag value, reason = %d", __func__, tag, int(result));
        return 0;
    }
    return master == aaSysComOwnNid();
}
