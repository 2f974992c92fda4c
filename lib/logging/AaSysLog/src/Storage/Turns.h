// How printing threads wait for a storage.
//
// Handing a storage from one core to another moves five cache lines and can cost as much as ten prints.
// Threads that do nothing but print are therefore done soonest when each prints alone for a while: one that
// finds the storage busy stands back for as long as others fill it at full pace. Its own flood sets the
// limit, so a thread that prints now and then never stands back, and one that prints a few lines hardly.
//
// Nothing is shared for this, and nobody owns a turn: a process that dies leaves only the mutex behind, and a
// holder that does not run ends the standing back at the next look.
#pragma once
#include "CSyslogStorage.h"
#include <algorithm>

// One thread's recent prints. Times are nanoseconds.
class PrintFlood {
public:
    static constexpr u64 pace = 2000; // who needs less from print to print is flooding
    static constexpr u64 longestWait = 200000;

    void printed() { ++sinceCollision_; }
    // The storage is busy: how long the thread may stand back.
    u64 collided(u64 now)
    {
        flooded_ = now - resumed_ < sinceCollision_ * pace ? flooded_ + sinceCollision_ : 0;
        sinceCollision_ = 0;
        return std::min(flooded_ * pace / 2, longestWait);
    }
    void resumed(u64 now) { resumed_ = now; } // waiting is no pause in a flood

private:
    u64 resumed_ = 0;
    u64 sinceCollision_ = 0; // prints
    u64 flooded_ = 0;        // prints in a row at the pace of a flood
};

// aaSharedMutexLock for a put. For use inside StorageBusy.
AaLockResult aaSyslogLockInTurn(CSyslogStorage& storage, i32 timeoutMs = -1);
