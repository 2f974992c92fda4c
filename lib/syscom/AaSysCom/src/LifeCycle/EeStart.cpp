#include "AaConfigTag.h"
#include "AaReport.h"
#include "AaSysComClient.h"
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
    // In another PID namespace, all processes of the node would seem to have ended, also the daemon.
    if (!AaSysComClient(aaSysComAddress(AASYSCOM_CONTROL_CPID, AASYSCOM_NODE_LOCAL)).isGone())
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
