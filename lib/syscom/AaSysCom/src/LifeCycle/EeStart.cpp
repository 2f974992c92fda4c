#include "AaConfigTag.h"
#include "AaRTOSApi.h"
#include "AaReport.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComStart.h"
#include "Identity.h"
#include "Print.h"

void AaSysComInitEe()
{
    if (!aaSysComRegistryInitEe() || !aaSysComErrorListInitEe())
        aaFail(aaCodeShmMap, "AaSysComInitEe() failed"); // else the start would wait forever for the node id
    AaSysComMsgStatsInitEE();
    AaSysComMsgDropHistoryInitEe();
    AaSysComRouter_InitEe();
    AaSysComMsgRcvProcessingTimeInit();
    AaSysComInitLargeMsgsEE();
    AaSysComEventListenersInit();
    AaSysComStatsEnable();
    // Without /proc, this may be another PID namespace, where all processes of the node seem to have ended.
    const AaSysComOwnerMark daemon = aaSysComShared.owners.load()[AASYSCOM_CONTROL_CPID];
    if (AaRtos::surelyRuns(daemon.euId, daemon.startTime))
        aaSysComFreeDeadCpids();
    AaSysComSetAvailableTags();

    u32 sendInEuContext = 1;
    AaConfigTagGetU32("qox.service.aasyscom.socketlink.sending_in_eu_context", &sendInEuContext);
    AaSysComLinkSendigInEuContext(sendInEuContext != 0);
    print.in(__func__).dbg("OK");
}

void AaSysComExitEe()
{
    AaSysComRouter_ExitEe();
    AaSysComMsgDropHistoryExitEe();
    print.in(__func__).dbg("Detaching shared memory");
    aaSysComErrorListExitEe();
    aaSysComRegistryExitEe();
}
