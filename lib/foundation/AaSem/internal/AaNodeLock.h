// A lock for all processes of the node: a word in shared memory that names the holder, and a named semaphore
// on which other threads wait.
//
// Only the word counts: a thread gets the lock by changing the word from 0, or from a thread that no longer
// exists, to itself. The semaphore is used only if threads wait, and a post only means "try again". So a
// process that dies at any point delays the others by at most a tenth of a second. Not recursive.
#pragma once
#include "AaGuards.h"
#include "AaSem.h"

// 0 if the lock is free. Otherwise the upper half contains the holder's thread id (its top bit: others wait),
// the lower half a part of its start time.
struct AaNodeLockHolder {
    u64 thread;
};

// Locks. Returns true if the last holder died with the lock: the protected data may be half changed. There
// must be no cancellation point between enter and leave; AaNodeLock makes sure of that.
bool aaNodeLockEnter(SAaSem* sem, AaNodeLockHolder* holder);
void aaNodeLockLeave(SAaSem* sem, AaNodeLockHolder* holder);

class AaNodeLock {
public:
    AaNodeLock(SAaSem* sem, AaNodeLockHolder* holder)
        : sem_(sem), holder_(holder), holderDied_(aaNodeLockEnter(sem, holder))
    {
    }
    ~AaNodeLock() { aaNodeLockLeave(sem_, holder_); }
    AaNodeLock(const AaNodeLock&) = delete;
    AaNodeLock& operator=(const AaNodeLock&) = delete;
    bool holderDied() const { return holderDied_; }

private:
    AaCancelGuard cancel_; // first, so that the lock is released before cancellation is on again
    SAaSem* sem_;
    AaNodeLockHolder* holder_;
    bool holderDied_;
};
