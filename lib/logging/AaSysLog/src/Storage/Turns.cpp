#include "Turns.h"
#include "AaClock.h"
#include <utility>

namespace {

// Nanoseconds. Reading the storage's counter takes a cache line from the thread that prints. Therefore all
// waiting threads read the counter at the same ticks of the clock, so that the printing thread loses the line
// only once per tick.
constexpr u64 tickLength = 4096;
constexpr u64 fullPace = 1000; // nanoseconds from put to put
// A flooding thread holds the lock more than half of the time, so it takes many tries to get the lock in
// between.
constexpr u64 mostTries = 24, betweenTries = 150;

// Waits without sleeping, because the shortest sleep takes longer than most of these waits. Returns the time.
u64 waitUntil(u64 due)
{
    for (;; aaPause())
        if (u64 now = aaNow(); now >= due)
            return now;
}

void standBack(const SharedU32& putCounter, u64 now, u64 end)
{
    u32 seen = putCounter;
    for (u64 tick = (now + tickLength + tickLength / 2) / tickLength * tickLength; tick <= end;
         tick = (now / tickLength + 1) * tickLength) {
        const u64 then = std::exchange(now, waitUntil(tick));
        const u32 before = std::exchange(seen, putCounter);
        if (u32(seen - before) <= (now - then) / fullPace)
            return;
    }
}

} // namespace

AaLockResult aaSyslogLockInTurn(CSyslogStorage& storage, i32 timeoutMs)
{
    static constinit thread_local PrintFlood flood;
    pthread_mutex_t* mutex = &storage.domainMutex;
    AaLockResult result = aaSharedMutexTry(mutex);
    if (result == AaLockResult::Failed) [[unlikely]] {
        const u64 now = aaNow();
        if (const u64 limit = flood.collided(now))
            standBack(storage.putCounter, now, now + limit);
        for (u64 tries = 0; result == AaLockResult::Failed && tries < mostTries; ++tries) {
            waitUntil(aaNow() + betweenTries);
            result = aaSharedMutexTry(mutex);
        }
        if (result == AaLockResult::Failed)
            result = aaSharedMutexLock(mutex, timeoutMs);
        flood.resumed(aaNow());
    }
    flood.printed();
    return result;
}
