// Until SysCom's own start comes: messages and registration work on the node; no gateways, no control EUs.
#include "AaConfigTag.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaSysComStart.h"

#define WEAK __attribute__((weak))

namespace {

struct IdTag {
    const char* name;
    u16 SAaSysComInfo::*field;
};
constexpr IdTag idTags[] = {{"qox.service.aasyscom.dyncpidstart", &SAaSysComInfo::dynamicCpidFirst},
                            {"qox.service.aasyscom.dyncpidend", &SAaSysComInfo::dynamicCpidLast},
                            {"qox.service.aasyscom.ownnid", &SAaSysComInfo::ownNid},
                            {"qox.service.aasyscom.masternid", &SAaSysComInfo::masterNid}};

void AaSysComConfigListener(const char* name, const void* value, u32 length)
{
    SAaSysComInfo* info = aaSysComInfo();
    for (const IdTag& tag : idTags)
        if (info && value && length == sizeof(u16) && std::strcmp(name, tag.name) == 0)
            info->*tag.field = aaLoad<u16>(value);
}

} // namespace

WEAK void AaSysComInitEarly() {}

WEAK void AaSysComInit()
{
    u32 maxCpids = 1792;
    AaConfigTagGetU32("qox.service.aasyscom.maxcpids", &maxCpids);
    if (!aaSysComRegistryInitCe(maxCpids, 5, 4096))
        return;
    aaSysComErrorListInitCe();
    aaSysComInfo()->dropHistorySize = 1000;
    AaSysComMsgDropHistoryInitCe();
    AaSysComMsgStatsInitCE();
    AaSysComRouter_InitCe();
    for (const IdTag& tag : idTags)
        AaConfigTagRegister(tag.name, AaSysComConfigListener);
    AaSysComInitLargeMsgs();
}

WEAK void AaSysComInitEe()
{
    if (!aaSysComRegistryInitEe())
        return;
    aaSysComErrorListInitEe();
    AaSysComMsgStatsInitEE();
    AaSysComMsgDropHistoryInitEe();
    AaSysComRouter_InitEe();
    AaSysComInitLargeMsgsEE();
}

WEAK void AaSysComExitEe()
{
    AaSysComRouter_ExitEe();
    AaSysComMsgDropHistoryExitEe();
    aaSysComErrorListExitEe();
    aaSysComRegistryExitEe();
}

WEAK void AaSysComBeforeExitCe() {}

WEAK void AaSysComExit()
{
    AaSysComRouter_ExitCe();
    AaSysComMsgDropHistoryExitCe();
    aaSysComMsgStatsExitCE();
    aaSysComErrorListExitCe();
    aaSysComRegistryExitCe();
}

WEAK u32 AaSysComAddShellCommands(u32 isCe)
{
    return 0;
}
