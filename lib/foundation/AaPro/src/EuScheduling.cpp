/*
 * Reads and changes the policy, priority, niceness and CPU affinity of EUs with the Linux
 * scheduler calls, using the EU id as the thread id. EU priorities run against those of Linux: a
 * lower number is more urgent, and the two add up to 32. Only real-time threads have such a
 * priority; for the others it reads as 0. The setters return 0 on success, 2 for refused arguments
 * and 1 when the change itself fails.
 */
#include "AaConfigRad.h"
#include "AaPro.h"
#include "AaProPrint.h"
#include "AaReport.h"
#include <atomic>
#include <cerrno>
#include <sched.h>
#include <sys/resource.h>

namespace {
constexpr u32 radRealTime = aaRadKey("AaProLinuxRealtimeScheduling");
constexpr u32 priorityCount = 32;
// Read back through AaProEuGetPri, this is EU priority 32 - 20 = 12.
constexpr int realTimePriority = 20; // for an EU that becomes real-time later

std::atomic<u32> defaultPolicy{EAaProEuSchedulingPolicy_Background};

// The default argument is evaluated at the call, so the report names the line of the check that
// failed and not a line in here.
u32 refuse(const char* text, i32 line = __builtin_LINE())
{
    aaReport(aaCodeProBadUse, text, aaFileName(__FILE__), line);
    return 2;
}

bool isRealTime(int policy)
{
    return policy == SCHED_FIFO || policy == SCHED_RR;
}
} // namespace

u32 AaProEeSetDefaultSchedulingPolicy(u32 policy)
{
    if (u32(policy) > EAaProEuSchedulingPolicy_Background) {
        print.err("%s: invalid parameter. Policy should be EAaProEuSchedulingPolicy_Background (1) or "
                  "EAaProEuSchedulingPolicy_RealTime (0). Policy = %u",
                  "AaProEeSetDefaultSchedulingPolicy", u32(policy));
        return 2;
    }
    defaultPolicy = policy;
    return 0;
}

// A configuration value of 1 wins over the stored default. The policy set by
// AaProEeSetDefaultSchedulingPolicy then has no effect on the result.
u32 AaProEeGetDefaultSchedulingPolicy(EAaProEuSchedulingPolicy* policy)
{
    *policy = AaConfigRadGetValue(radRealTime) == 1 ? EAaProEuSchedulingPolicy_RealTime
                                                    : EAaProEuSchedulingPolicy(defaultPolicy.load());
    return 0;
}

TAaProEuPriority AaProEuGetPri(TAaProEuId euId)
{
    if (euId == 0) {
        print.dbg("%s: euId invalid value (%d)", "AaProEuGetPri", euId);
        return 0;
    }
    sched_param parameter{};
    if (sched_getparam(pid_t(euId), &parameter)) {
        print.err("%s : error in sched_getparam() (%d)", "AaProEuGetPri", errno);
        return 0;
    }
    const int policy = sched_getscheduler(pid_t(euId));
    if (policy < 0)
        print.err("%s : error in sched_getscheduler() (%d)", "AaProEuGetPri", errno);
    // SCHED_FIFO with Linux priority 20 gives 12. If the policy could not be read, it is -1, which
    // is not real-time, so the result is 0 as for an ordinary thread.
    return isRealTime(policy) ? priorityCount - u32(parameter.sched_priority) : 0;
}

u32 AaProEuSetPri(TAaProEuId euId, TAaProEuPriority priority)
{
    if (euId == 0)
        return refuse("Invalid parameter for EU id");
    if (priority >= priorityCount)
        return refuse("Invalid parameter for priority");
    const int policy = sched_getscheduler(pid_t(euId));
    if (policy < 0) {
        print.err("%s : error in sched_getscheduler() (%d)", "AaProEuSetPri", errno);
        return 1;
    }
    // EU priority 0 becomes Linux priority 32 and 31 becomes 1, so a real-time thread never gets
    // 0, which Linux refuses for it. An ordinary thread accepts nothing but 0; for it the
    // requested priority is dropped and the call still succeeds.
    const sched_param parameter{isRealTime(policy) ? int(priorityCount - priority) : 0};
    return sched_setparam(pid_t(euId), &parameter) ? 1 : 0;
}

u32 AaProEuSetNiceness(TAaProEuId euId, i32 niceness)
{
    if (euId == 0)
        return refuse("AaProEuSetNicenessImpl: Invalid parameter for EU id");
    if (niceness < -20 || niceness > 19) {
        print.err("%s: Invalid parameter for niceness (%d)", "AaProEuSetNiceness", niceness);
        return refuse("Invalid parameter for niceness");
    }
    // On Linux, PRIO_PROCESS with a thread id changes that thread alone, not the whole process.
    if (setpriority(PRIO_PROCESS, euId, niceness) == 0)
        return 0;
    print.err("%s: Cannot set process pid=%d nice level to %d", "AaProEuSetNiceness", euId, niceness);
    return 1;
}

u32 AaProEuGetNiceness(TAaProEuId euId, i32* niceness)
{
    if (euId == 0 || !niceness) {
        print.dbg("%s: euId invalid value (%d)", "AaProEuGetNiceness", euId);
        return 2;
    }
    // -1 is a valid niceness as well as the error result of getpriority(), so only errno can tell
    // them apart and must be cleared first.
    errno = 0;
    const int value = getpriority(PRIO_PROCESS, euId);
    if (errno)
        return 1;
    *niceness = value;
    return 0;
}

u32 AaProEuSetSchedulingPolicy(TAaProEuId euId, u32 policy)
{
    static constexpr char step[] = "AaProEuSetSchedulingPolicy";
    if (!AaProEuIsEuIdValid(euId)) {
        print.err("%s : invalid euId (%d)", step, euId);
        return 2;
    }
    if (sched_getscheduler(pid_t(euId)) < 0) {
        print.err("%s : error in sched_getscheduler() (%d), policy = %d", step, errno, policy);
        return 2;
    }
    if (u32(policy) > EAaProEuSchedulingPolicy_Background)
        return 2;
    const bool realTime = policy == EAaProEuSchedulingPolicy_RealTime;
    // Policy and priority must fit together in the one call below: SCHED_FIFO needs at least 1,
    // SCHED_OTHER exactly 0.
    const sched_param parameter{realTime ? realTimePriority : 0};
    if (sched_setscheduler(pid_t(euId), realTime ? SCHED_FIFO : SCHED_OTHER, &parameter)) {
        print.err("%s : error in sched_setscheduler() (%d), policy=%d, prio=%d", step, errno, policy,
                  parameter.sched_priority);
        return 1;
    }
    return 0;
}

u32 AaProEuSetAffinity(TAaProEuId euId, i32 count, const u32* cpus)
{
    if (!AaProEuIsEuIdValid(euId) || count < 1 || !cpus)
        return 2;
    cpu_set_t set;
    CPU_ZERO(&set);
    // Numbers that do not fit into the set are skipped. If none is left, the set is empty,
    // sched_setaffinity() fails and the result is 1.
    for (i32 i = 0; i < count; ++i)
        if (cpus[i] < CPU_SETSIZE)
            CPU_SET(cpus[i], &set);
    if (int result = sched_setaffinity(pid_t(euId), sizeof set, &set)) {
        print.err("%s: sched_setaffinity returned error code: %d.", "AaProEuSetAffinity", result);
        return 1;
    }
    print.dbg("%s: Success.", "AaProEuSetAffinity");
    return 0;
}
