#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaSysComGw.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComStart.h"
#include "AaTagNames.h"
#include "Identity.h"
#include "Print.h"

namespace {

u32 tagOr(const char* tag, u32 value)
{
    AaConfigTagGetU32(tag, &value);
    return value;
}

u32 dropHistorySize()
{
    constexpr u32 key = aaRadKey("AaSysComMsgDropHistorySize"), usual = 1000, most = 0x7FFFFFFF;
    const u32 size = AaConfigRadGetValue(key);
    if (!size)
        return usual;
    print.in("AaSysComInit").dbg("Successfuly get config rad \"0x%X\" value = %d", key, int(size));
    if (size <= most)
        return size;
    print.wrn("%s: Drop history size cannot be greater than %d - value is set to %d!", "AaSysComInit",
              int(most), int(most));
    return most;
}

} // namespace

void AaSysComInit()
{
    const u32 gwPriority = tagOr("qox.service.aasyscom.priority", 5);
    const u32 gwStackSize = tagOr("qox.service.aasyscom.stacksize", 4096);
    const u32 maxCpids = tagOr(aaTagMaxCpids, 1792);
    print.in(__func__).dbg("maxCpIds=%d", int(maxCpids));
    print.in(__func__).dbg("sizeOfCtrlSeg=%d", int(sizeof(SAaSysComInfo)));

    if (!aaSysComRegistryInitCe(maxCpids, gwPriority, gwStackSize) || !aaSysComErrorListInitCe())
        return;
    aaSysComInfo()->dropHistorySize = dropHistorySize();
    AaSysComMsgDropHistoryInitCe();
    AaSysComMsgStatsInitCE();
    AaSysComRouter_InitCe();

    aaSysComWatchGwSettings();
    AaSysComGwCreate(gwStackSize, gwPriority, AASYSCOM_GW_CPID);
    AaSysComControlInit();
    AaSysComInternalControlInit();
    AaSysComLinkSetSocketRxBufferSize();
    aaSysComWatchIdentity();
    aaSysComFollowIdentity();
    aaSysComStartKeeper();
    AaSysComLinkSetDefaultUdsPath();
    AaSysComTrblRegisterCpidInfoFile();
    AaSysComTrblRegisterRouteInfoFile();
    AaSysComTrblRegisterDropInfoFile();
    AaSysComInitLargeMsgs();
}

void AaSysComBeforeExitCe()
{
    AaSysComShutdownLargeMsgGw();
}

void AaSysComExit()
{
    AaSysComRouter_ExitCe();
    AaSysComMsgDropHistoryExitCe();
    print.in(__func__).dbg("Cleaning shared memory");
    aaSysComMsgStatsExitCE();
    aaSysComErrorListExitCe();
    aaSysComRegistryExitCe();
}
