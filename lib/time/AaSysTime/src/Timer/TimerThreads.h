// The two threads of a process that serve its timers' expiries.
//
// Each timer is a POSIX timer that signals the thread of its kind with the timer's id. All threads of the
// process block both signals; only these two take them.
#pragma once
#include "AaBase.h"
#include <signal.h>

enum class AaTimerKind { Message, Callback };

inline int aaTimerSignal(AaTimerKind kind)
{
    return kind == AaTimerKind::Message ? SIGRTMAX - 10 : SIGRTMAX;
}
u32 aaTimerThread(AaTimerKind kind); // its thread id, 0 while it does not run

void aaTimerThreadsStart(); // returns when both run
void aaTimerThreadsStop();  // with all timers

// Takes a message from the EU that has it. With the table's lock held.
void aaTimerTakeMessage(void* message);
