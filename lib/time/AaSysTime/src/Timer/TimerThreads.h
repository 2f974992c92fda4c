// The two threads of a process that handle expired timers.
//
// Each timer is a POSIX timer that signals the thread of its kind with the timer's id. All threads of the
// process block both signals; only these two receive them.
#pragma once
#include "AaBase.h"
#include <signal.h>

enum EAaTimerType { EAaTimerType_Message, EAaTimerType_Callback };

inline int aaTimerSignal(EAaTimerType kind)
{
    return kind == EAaTimerType_Message ? SIGRTMAX - 10 : SIGRTMAX;
}
u32 aaTimerThread(EAaTimerType kind); // the thread's id; 0 while it doesn't run

void aaTimerThreadsStart(); // returns when both run
void aaTimerThreadsStop();  // also deletes all timers

struct AaTimerMessage;
// Takes a timer's message from the EU that created the timer. Returns NULL if this EU no longer owns the
// message: another EU has taken it, or it was freed at this EU's end. Call it with the table's lock held.
void* aaTimerTakeMessage(const AaTimerMessage& work);
