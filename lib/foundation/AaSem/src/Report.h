// Shared by the service's files: error codes, reports and events.
#pragma once
#include "AaError.h"
#include "AaReport.h"
#include "AaSem.h"

[[noreturn]] inline void aaSemFatal(i32 code, const char* text, const char* file, i32 line)
{
    AaErrorFatalExceptionRaise(code, nullptr, 0, text, file, line);
}

// Translates the errno of a semaphore call: 0 does not exist, 1 busy, 2 interrupted; others are fatal.
u32 AaSemCheckErrno(int error);

extern TAaSemEventListener AASEM_EVENT_LISTENERS[EAaSemEvent_NbrOf];
inline void aaSemEvent(u32 event, SAaSem* sem, const char* name)
{
    if (TAaSemEventListener listener = __atomic_load_n(&AASEM_EVENT_LISTENERS[event], __ATOMIC_ACQUIRE)) {
        const SAaSemEventInfo info = {sem, name};
        listener(event, &info);
    }
}
