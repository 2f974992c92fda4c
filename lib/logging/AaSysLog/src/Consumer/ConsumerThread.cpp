// The EU that drains the log domains: a pass every 10 ms at the normal rate. Once there have been no prints
// for a while it sleeps until one comes. What a killed process stored without waking it comes out within a
// second.
#include "AaConfigRad.h"
#include "AaPro.h"
#include "AaSysCom.h"
#include "Node/Config.h"
#include "LogConsumer.h"
#include "SelfPrint.h"
#include "Output/ActiveDevices.h"
#include <cstdlib>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

static_assert(sizeof(SharedU32) == sizeof(int));

void aaSyslogWakeSleepingConsumer(SharedU32& sleeps)
{
    sleeps = 0;
    syscall(SYS_futex, &sleeps, FUTEX_WAKE, 1, nullptr, nullptr, 0);
}

namespace {

constexpr char threadName[] = "AaSysLogConsumerThread";
constexpr u32 periodUs = 10000;
constexpr u32 notifierPasses = 10;
constexpr u32 passesBeforeSleep = 10;

// The rate parameter: passes in 10 ms, or, negative, how many times 10 ms from pass to pass.
struct Rate {
    i32 value = 1;
    u32 delayUs = periodUs;
    u32 batch = 1;

    void update()
    {
        constexpr i32 limit = 100;
        i32 wanted = i32(AaConfigRadGetValue(radConsumerRate));
        if (wanted == value)
            return;
        if (wanted < -limit || wanted > limit) {
            selfPrint(Inf,
                      "%s Invalid RAD value detected: %d, should be in range <%d, %d>, restoring previous "
                      "value.",
                      threadName, wanted, -limit, limit);
            AaConfigRadSetValue(radConsumerRate, u32(value));
            return;
        }
        delayUs = wanted > 0 ? periodUs / u32(wanted) : periodUs * u32(std::max(abs(wanted), 1));
        batch = u32(std::max(wanted, 1));
        selfPrint(Inf, "%s Consumer rate changed: %d -> %d, delay: %uus", threadName, value, wanted, delayUs);
        value = wanted;
    }
};

// The memory may be unmapped meanwhile: the node's stop takes the service lock for good. The kernel only
// refuses then.
bool isPrintWithinASecond(SharedU32* sleeps)
{
    timespec second{1, 0};
    return syscall(SYS_futex, sleeps, FUTEX_WAIT, 1, &second, nullptr, 0) == 0 || errno != ETIMEDOUT;
}

u32 consume(void* argument)
{
    selfPrint(Inf, "%s IN start consumer thread", threadName);
    if (AaSysComMsgQueueCreate())
        selfPrint(Dbg, "%s: message queue created", threadName);
    else
        selfPrint(Err, "%s: failed to create message queue", threadName);
    CSyslogService& service = *static_cast<CSyslogService*>(argument);
    LogConsumer consumer(service);
    HlNotifier notifier(service);
    Rate rate;
    bool isBusy = true;
    for (u32 passes = 1, idle = 0;; ++passes) {
        rate.update();
        if (isBusy)
            usleep(rate.delayUs);
        // A snapshot may be called off before it was seen here; it has to reach its end all the same.
        if (const u32 status = AaSysLogGetSnapshotStatus(); status == snapshotTaken)
            consumer.runSnapshot(rate.value);
        else if (status == snapshotProduced)
            AaSysLogSetSnapshotStatus(snapshotOver);

        bool isIdle;
        SharedU32* sleeps;
        {
            ServiceLock lock;
            sleeps = aaSyslogConsumerSleeps();
            *sleeps = idle >= passesBeforeSleep; // before the pass: a print that it misses wakes us
            consumer.handlePrintOut(rate.batch);
            idle = consumer.foundPrints() ? 0 : idle + 1;
            isIdle = idle > passesBeforeSleep;
            if (isIdle) // also what came from other nodes
                aaSysLog::devices::Manager::flushDevicesBuffers();
            if (isIdle || passes % notifierPasses == 0)
                notifier.handleHlNotif();
            if (aaSyslogShared()->currentNumberPrintI != 0 && AaSysComGetQueueLength(service.euId) == 0)
                aaSyslogInterruptPrintsForget();
        }
        isBusy = !isIdle || isPrintWithinASecond(sleeps);
    }
}

} // namespace

bool AaSysLog_StartConsumerThread(CSyslogService* service)
{
    constexpr char name[] = "AaSysLog_StartConsumerThread";
    static bool isActive = false;
    if (isActive) {
        selfPrint(Wrn, "%s OUT FAILED thread is already active", name);
        return false;
    }
    TAaProEuId eu;
    if (u32 result = AaProEuCreateAndStart(&eu, threadName, consume, 1024, 9, service, 0)) {
        selfPrint(Err, "%s OUT FAILED in AaProEuCreateAndStart retVal=%d", name, result);
        return false;
    }
    return isActive = true;
}
