/*
 * Gives the monitors' threads their common steps: reporting their end, taking the idle policy,
 * pacing the samples and counting failed quota checks.
 */
#include "Monitors/Threads.h"
#include "AaGuards.h"

namespace aaSysInfo {

ExitHandler::~ExitHandler()
{
    const AaCancelGuard cancel;
    print.inf("%s: Thread status changed from %i to %i", __func__, params.threadStatus.load(), notActive);
    params.setStatus(notActive);
}

void applyIdlePolicy()
{
    const sched_param noPriority{};
    if (isIdlePolicyActive())
        if (const int error = pthread_setschedparam(pthread_self(), SCHED_IDLE, &noPriority))
            print.err("%s(): pthread_setschedparam failed with error code %d",
                      "AaSysInfoSetMonitorThreadIdlePolicy", error);
}

void sleepUntilNextSample(const char* thread, u32 severity, const ThreadParams& params, u32 sampleId,
                          const Stopwatch& sampleTimer, u32 samplingTime)
{
    const u64 took = sampleTimer.milliseconds(), period = samplingTime * u64(1000);
    // With a period of 10000 ms, a sample that took 3000 leaves 7000, and one that took 12000
    // gives the whole 10000. Without the test the unsigned subtraction would wrap to a huge sleep.
    const u64 rest = took > period ? period : period - took;
    print(severity,
          "%s: collected sampleId=%u timeToCollectSample=%u [ms] samplingTime=%u [s] sleepInterval=%u [ms]",
          thread, sampleId, u32(took), samplingTime, u32(rest));
    params.sleep(rest);
}

bool QuotaWatch::goOn(const char* thread, bool succeeded)
{
    constexpr u32 tooMany = 3;
    pending_ = !succeeded;
    // Only failures in a row count: the third one ends the monitor, while a success in between
    // starts the count again.
    errors_ = succeeded ? 0 : errors_ + 1;
    if (errors_ < tooMany)
        return true;
    print.err("%s: OUT Too many file quota check errors (%d) !", thread, errors_);
    return false;
}

} // namespace aaSysInfo
