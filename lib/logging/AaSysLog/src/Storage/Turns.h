// How printing threads wait for a storage.
//
// Moving a storage from one core to another transfers five cache lines, which can cost as much as ten prints.
// So threads that do nothing but print finish soonest when each prints alone for a while. A thread that finds
// the storage busy stands back: it does not try the lock as long as others fill the storage at full speed.
// The length of its own flood limits this time, so a thread that prints now and then never stands back, and
// one that prints a few lines only does so briefly.
//
// This needs no shared state, and no thread owns a turn. A process that dies leaves only the mutex behind. If
// the thread that holds the mutex is not running, the others notice this at their next look and stop standing
// back.
#pragma once
#include "CSyslogStorage.h"
#include <algorithm>

// One thread's recent prints. Times are nanoseconds.
class PrintFlood {
public:
    static constexpr u64 pace = 2000; // a thread that needs less time from print to print is flooding
    static constexpr u64 longestWait = 200000;

    void printed() { ++sinceCollision_; }
    // Call this when the storage is busy. It returns how long the thread may stand back.
    u64 collided(u64 now)
    {
        flooded_ = now - resumed_ < sinceCollision_ * pace ? flooded_ + sinceCollision_ : 0;
        sinceCollision_ = 0;
        return std::min(flooded_ * pace / 2, longestWait);
    }
    void resumed(u64 now) { resumed_ = now; } // so that waiting does not count as a pause in a flood

private:
    u64 resumed_ = 0;
    u64 sinceCollision_ = 0; // prints
    u64 flooded_ = 0;        // prints in a row at the pace of a flood
};

// Locks the storage for a put, like aaSharedMutexLock. Use it inside StorageBusy.
AaLockResult aaSyslogLockInTurn(CSyslogStorage& storage, i32 timeoutMs = -1);
