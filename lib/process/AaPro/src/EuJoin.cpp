#include "AaPro.h"
#include "EuMap.h"
#include "Print.h"
#include <cerrno>
#include <ctime>

namespace {
// A cancelled wait must leave the EU to be waited for by others.
struct JoinClaim {
    TAaProEuId id;
    bool joined = false;
    ~JoinClaim()
    {
        if (joined)
            euMapRemove(id);
        else
            euMapReleaseJoin(id);
    }
};

timespec deadline(u32 timeoutMs)
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    time.tv_sec += timeoutMs / 1000;
    time.tv_nsec += i64(timeoutMs % 1000) * 1000000;
    if (time.tv_nsec >= 1000000000) {
        time.tv_nsec -= 1000000000;
        ++time.tv_sec;
    }
    return time;
}
} // namespace

i32 AaProEuWaitForEu(TAaProEuId euId, u32 timeoutMs)
{
    if (euId == 0) {
        print.err("%s: euId is invalid: %d", "AaProEuWaitForEu", euId);
        return EINVAL;
    }
    const char* step = timeoutMs ? "AaProEuWaitForEuTimed" : "AaProEuWaitForEuUnlimited";
    const char* call = timeoutMs ? "pthread_timedjoin_np" : "pthread_join";
    pthread_t thread;
    if (!euMapClaimJoin(euId, thread)) {
        print.dbg("%s: failed to get pthread_id for euId: %d", step, euId);
        return EINVAL;
    }
    JoinClaim claim{euId};
    char euName[AAPRO_EU_NAME_LENGTH] = {};
    char eeName[AAPRO_EE_NAME_LENGTH] = {};
    AaProEuGetName(euId, euName, sizeof euName);
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    print.inf("%s: %s started for euId: %d, EU name: %s, EE name: %s", step, call, euId, euName, eeName);

    const timespec until = deadline(timeoutMs);
    const int status = timeoutMs ? pthread_clockjoin_np(thread, nullptr, CLOCK_MONOTONIC, &until)
                                 : pthread_join(thread, nullptr);
    if (status)
        print.err("%s: %s failed for euId: %d, threadId: %ld status = %d", step, call, euId, long(thread),
                  status);
    claim.joined = status == 0;
    return status;
}

u32 AaProEuCheckJoinable(TAaProEuId euId)
{
    EuEntry entry;
    return euMapFind(euId, entry) && entry.externallyJoinable;
}
