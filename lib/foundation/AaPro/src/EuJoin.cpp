/*
 * Waits for the end of another EU by joining its pthread. The waiter first claims the EU's map
 * entry, so that one thread at a time joins it, and then joins with or without a time limit.
 * Success removes and frees the entry, while a timeout or another error gives the claim back, so
 * that a later call can try again.
 */
#include "AaClock.h"
#include "AaPro.h"
#include "AaProPrint.h"
#include "EuMap.h"
#include <cerrno>

namespace {
// Releases the claim if the wait is cancelled, so that another EU can wait.
struct JoinClaim {
    SAaProTidMapEntry* entry;
    bool joined = false;
    ~JoinClaim()
    {
        if (joined)
            euMapRemove(entry);
        else
            euMapReleaseJoin(entry);
    }
};

int join(pthread_t thread, u32 timeoutMs)
{
    if (!timeoutMs)
        return pthread_join(thread, nullptr);
#ifdef __SANITIZE_THREAD__ // the sanitizer does not know that the call below joins the thread
    const timespec until = aaDeadline(timeoutMs, CLOCK_REALTIME);
    return pthread_timedjoin_np(thread, nullptr, &until);
#else
    // Counted on the monotonic clock, so that setting the system time neither shortens nor extends
    // the wait.
    const timespec until = aaDeadline(timeoutMs);
    return pthread_clockjoin_np(thread, nullptr, CLOCK_MONOTONIC, &until);
#endif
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
    SAaProTidMapEntry* const entry = euMapClaimJoin(euId);
    if (!entry) {
        print.dbg("%s: failed to get pthread_id for euId: %d", step, euId);
        return EINVAL;
    }
    JoinClaim claim{entry};
    char euName[AAPRO_EU_NAME_LENGTH] = {};
    char eeName[AAPRO_EE_NAME_LENGTH] = {};
    AaProEuGetName(euId, euName, sizeof euName);
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    print.inf("%s: %s started for euId: %d, EU name: %s, EE name: %s", step, call, euId, euName, eeName);

    const int status = join(entry->thread, timeoutMs);
    if (status)
        print.err("%s: %s failed for euId: %d, threadId: %ld status = %d", step, call, euId,
                  long(entry->thread), status);
    // Set after the print above, which still reads the entry; the destructor of claim frees it on
    // return. ETIMEDOUT leaves joined false, so the entry stays in the map.
    claim.joined = status == 0;
    return status;
}

u32 AaProEuCheckJoinable(TAaProEuId euId)
{
    // A copy, because a joiner may free the entry as soon as the map is unlocked.
    SAaProTidMapEntry entry;
    return euMapFind(euId, entry) && entry.externallyJoinable;
}
