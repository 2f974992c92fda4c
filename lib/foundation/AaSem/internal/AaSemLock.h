// Holds a semaphore with count 1 for a scope, with cancellation off.
#pragma once
#include "AaGuards.h"
#include "AaSem.h"

class AaSemLock {
public:
    explicit AaSemLock(SAaSem* sem) : sem_(sem) { AaSemWait(sem_); }
    ~AaSemLock() { AaSemPost(sem_); }
    AaSemLock(const AaSemLock&) = delete;
    AaSemLock& operator=(const AaSemLock&) = delete;

private:
    AaCancelGuard cancel_;
    SAaSem* sem_;
};
