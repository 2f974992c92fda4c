/*
 * Starts and stops the service that keeps the checkpoints, and tells this process whether the
 * service can be used. The configured quota decides: a quota of 0 means that the service is off.
 * The CE init creates the service's EU and remembers it in serviceEu, while the EE init just sets
 * isAvailable for its own process. At shutdown, the prepare step must come before the CE uninit,
 * because the uninit forgets the EU once it has stopped.
 */
#include "AaConfigTag.h"
#include "AaSysComAsk.h"
#include "Service.h"
#include <unistd.h>

using namespace AaStartupTime;

namespace {

constexpr TAaProEuId noEu = TAaProEuId(-1);
std::atomic<TAaProEuId> serviceEu = noEu;

// Returns the quota in bytes, or 0 if the service is off.
u64 AaStartupTimeCheckIfServiceEnabled()
{
    u32 kibibytes = 0;
    if (!AaConfigTagIsSet(quotaTag))
        return 0;
    // A failed read is only logged; the result is then whatever kibibytes holds, which starts as
    // 0.
    if (const u32 result = AaConfigTagGetU32(quotaTag, &kibibytes))
        print.err("%s: Tag '%s' check failed, result =%u", __func__, quotaTag, result);
    // Widened before the multiplication: 4194304 KiB give 4294967296 bytes, which would wrap to 0
    // in 32 bits.
    return u64(kibibytes) * 1024;
}

bool AaStartupTimeSendInfoToServiceThread(u16 id)
{
    const AaAsker asker;
    if (!asker) {
        print.wrn("%s: AaSysComComunicationInit failed", __func__);
        return false;
    }
    constexpr char function[] = "AaStartupTimeSendMsgToServiceThread";
    const bool isSent = asker.send(AaMessage::create(id, 0, serviceAddress()));
    if (isSent)
        print.inf("%s: 0x%04X sent to service 0x%08X", function, id, serviceAddress());
    else
        print.wrn("%s: AaSysComMsgCreate failed for 0x%04X", function, id);
    return isSent;
}

// Gives the order before it sends the message, so that the order already stands when the message
// arrives. Then waits up to a second for the EU to end.
bool AaStartupTimeStopService()
{
    constexpr u32 patienceMs = 1000;
    stopOrder.give();
    if (!AaStartupTimeSendInfoToServiceThread(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG))
        return false;
    if (AaProEuWaitForEu(serviceEu, patienceMs) == 0)
        return true;
    print.wrn("%s: AaProEuWaitForEu failed", __func__);
    return false;
}

} // namespace

void AaStartupTimeCeInit(void)
{
    constexpr u32 stackSize = 15000;
    constexpr TAaProEuPriority priority = 14;
    constexpr i32 niceness = 14;
    const u64 quota = AaStartupTimeCheckIfServiceEnabled();
    if (quota == 0)
        return print.inf("%s: AaStartupTime service disabled", __func__);
    TAaProEuId eu = noEu;
    if (const u32 status = AaSysComEuCreateAndStartExternalJoin(
            &eu, "AaStartupTimeServiceThread", AaStartupTimeServiceThread, stackSize,
            EAaProEuSchedulingPolicy_Background, priority, niceness, &quota, sizeof quota))
        return print.err("%s: Failed to start AaStartupTimeServiceThread with status: %u", __func__, status);
    // Wait until the EU has its address, because checkpoints are reported at once and would be lost.
    for (int tries = 5000; tries && AaSysComUserQueryEuid(AASTARTUPTIME_CPID) == 0; --tries)
        usleep(200);
    serviceEu = eu;
    isAvailable = true;
}

void AaStartupTimeEeInit(void)
{
    if (AaStartupTimeCheckIfServiceEnabled())
        isAvailable = true;
}

void AaStartupTimeEeUninit(void)
{
    isAvailable = false;
}

void AaStartupTimeCePrepareToShutdown(void)
{
    if (serviceEu == noEu)
        return print.inf("%s: AaStartupTime service not running", __func__);
    prepareOrder.give();
    if (!AaStartupTimeSendInfoToServiceThread(AASTARTUPTIME_PREPARE_SHUTDOWN_REQ_MSG))
        print.wrn("%s: Preparing AaStartupTime service to shutdown failed", __func__);
}

// After a failed stop, serviceEu and isAvailable keep their values, so another call tries to stop
// the same EU again.
void AaStartupTimeCeUninit(void)
{
    if (serviceEu == noEu)
        print.inf("%s: AaStartupTime service not running", __func__);
    else if (!AaStartupTimeStopService())
        return print.wrn("%s: Stopping AaStartupTime service failed", __func__);
    serviceEu = noEu;
    isAvailable = false;
}
