// Guards that post a semaphore.
#pragma once
#include "AaGuards.h"
#include "AaSem.h"

// Posts the semaphore at the end of the scope, also when the thread is ended there.
class AaSemPostAtEnd {
public:
    explicit AaSemPostAtEnd(SAaSem* sem) : sem_(sem) {}
    ~AaSemPostAtEnd() { AaSemPost(sem_); }
    AaSemPostAtEnd(const AaSemPostAtEnd&) = delete;
    AaSemPostAtEnd& operator=(const AaSemPostAtEnd&) = delete;

private:
    SAaSem* const sem_;
};

// Holds a semaphore with count 1 for a scope, with cancellation off.
class AaSemLock {
public:
    explicit AaSemLock(SAaSem* sem) : post_(sem) { AaSemWait(sem); }

private:
    AaCancelGuard cancel_;
    AaSemPostAtEnd post_;
};
