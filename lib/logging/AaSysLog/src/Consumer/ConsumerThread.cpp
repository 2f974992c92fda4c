// The EU that takes the prints out of the log domains, with a pass every 10 ms at the normal rate. After a
// while without prints it sleeps until a print wakes it. If a process is killed after storing a print but
// before waking this EU, the print comes out within a second.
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

// The rate parameter: a positive value is the number of passes in 10 ms; a negative one is the time between
// passes, in units of 10 ms.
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

// The node's stop takes the service lock forever and may unmap this memory meanwhile. The system call then
// only fails.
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
        // A snapshot may be cancelled before this thread has seen it; its status must still reach the end.
        if (const u32 status = AaSysLogGetSnapshotStatus(); status == snapshotTaken)
            consumer.runSnapshot(rate.value);
        else if (status == snapshotProduced)
            AaSysLogSetSnapshotStatus(snapshotOver);

        bool isIdle;
        SharedU32* sleeps;
        {
            ServiceLock lock;
            sleeps = aaSyslogConsumerSleeps();
            *sleeps = idle >= passesBeforeSleep; // before the pass: a print that it misses wakes this thread
            consumer.handlePrintOut(rate.batch);
            idle = consumer.foundPrints() ? 0 : idle + 1;
            isIdle = idle > passesBeforeSleep;
            if (isIdle) // this also writes the prints of other nodes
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
