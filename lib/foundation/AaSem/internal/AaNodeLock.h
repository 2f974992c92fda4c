// A lock for all processes of the node: a word in shared memory that names the holder, and a named semaphore
// on which the others sleep.
//
// The word is the lock: the thread that changes it from 0 to itself, or from a thread that is gone to itself,
// has it. The semaphore is touched only when somebody waits, and a post only says that trying again is worth
// while: a process that dies between any two steps costs the others a tenth of a second. Not recursive.
#pragma once
#include "AaGuards.h"
#include "AaSem.h"

// 0 while the lock is free; else the holder's thread id in the upper half (its top bit: others wait) and part
// of its start time in the lower.
struct AaNodeLockHolder {
    u64 thread;
};

// True when the last holder died inside: what the lock protects may be half changed. Nothing between enter
// and leave may be a cancellation point; AaNodeLock sees to that.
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
