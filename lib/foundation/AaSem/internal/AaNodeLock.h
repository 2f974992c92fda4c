// A named semaphore used as a lock by all processes of the node, together with a word in shared memory that
// names its holder.
//
// The holder word is the lock: the thread that changes it from 0 to itself, or from a thread that is gone to
// itself, has it. The semaphore lets the others sleep; its count only says that trying again is worth while,
// so a process that died between the two leaves nothing behind that a second of waiting does not heal.
// Cancellation stays off while the lock is held. Not recursive.
#pragma once
#include "AaGuards.h"
#include "AaSem.h"

struct AaNodeLockHolder {
    u64 thread; // its id in the upper half, part of its start time in the lower; 0: free
};

// True when the last holder died inside: what the lock protects may be half changed.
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
    AaCancelGuard cancel_; // first: cancellation returns only after the lock
    SAaSem* sem_;
    AaNodeLockHolder* holder_;
    bool holderDied_;
};
