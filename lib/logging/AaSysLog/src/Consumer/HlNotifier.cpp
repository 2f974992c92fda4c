/*
 * Publishes the load levels of the log storage and the CPU when one of them differs from what was
 * last published. The consumer thread calls it with the service lock held, in idle passes and in
 * every tenth pass.
 */
#include "AaSysLogMsg.h"
#include "AaSysMb.h"
#include "LogConsumer.h"
#include "SelfPrint.h"
#include <cstring>

void HlNotifier::handleHlNotif()
{
    u32 percent = service_.storage->fullnessPercent();
    if (percent != fullness_) {
        fullness_ = percent;
        // A value equal to a watermark belongs to the higher level: with watermarks 70 and 90, 69
        // gives 1, 70 gives 2 and 90 gives 3.
        service_.sysLogLoadLevel = percent < service_.highWatermark        ? 1
                                   : percent < service_.extraHighWatermark ? 2
                                                                           : 3;
    }
    const SAaSysLogHlNotif now{service_.sysLogLoadLevel, service_.cpuLoadLevel};
    if (now.logLoadLevel == logLoadLevel_ && now.cpuLoadLevel == cpuLoadLevel_)
        return;
    selfPrint(Dbg,
              "%s(): Broadcast AASYSLOG_HL_NOTIF_MSG: sysLogLoadLevel [old->new] = %d->%d, cpuLoadLevel "
              "[old->new]: %d->%d",
              "handleHlNotif", logLoadLevel_, now.logLoadLevel, cpuLoadLevel_, now.cpuLoadLevel);
    void* publication = AaSysMbPrepare(sizeof now, AASYSLOG_HL_NOTIF_MSG, aaSyslogLocalAddress(),
                                       EAaSysMbPublMode_KeptPerId, EAaSysMbZone_Local);
    if (!publication)
        return;
    memcpy(publication, &now, sizeof now);
    if (AaSysMbPublish(&publication) != EAaSysMbRetVal_NoError) {
        AaSysMbRecall(&publication);
        return;
    }
    // Remembered only after a successful publication, so a failed one is tried again at the next
    // call.
    logLoadLevel_ = now.logLoadLevel;
    cpuLoadLevel_ = now.cpuLoadLevel;
}
