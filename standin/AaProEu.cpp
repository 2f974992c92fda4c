// The least that lets other services start threads and ask who they are.
#include "AaPro.h"
#include <cstring>
#include <pthread.h>
#include <semaphore.h>
#include <sys/prctl.h>
#include <unistd.h>

#define WEAK __attribute__((weak))

namespace {
thread_local u32 own;
struct Start {
    TAaProEuEntryPoint entry;
    void* argument;
    TAaProEuId id;
    char name[16];
    sem_t ready;
};
void* run(void* p)
{
    auto* start = static_cast<Start*>(p);
    auto entry = start->entry;
    auto* argument = start->argument;
    prctl(PR_SET_NAME, start->name);
    start->id = AaProEuCurrent();
    sem_post(&start->ready);
    entry(argument);
    return nullptr;
}
}

WEAK TAaProEuId AaProEuCurrent(void) { return own ? own : own = u32(gettid()); }
WEAK TAaProEeId AaProEeCurrent(void) { return u32(getpid()); }
WEAK u32 AaProEuIsEuIdValid(TAaProEuId id) { return id && id < 4194304; }
WEAK char* AaProEuGetNameCurrent(char* buffer, u32 length)
{
    char name[16] = {};
    prctl(PR_GET_NAME, name);
    strncpy(buffer, name, length - 1);
    buffer[length - 1] = 0;
    return buffer;
}
WEAK char* AaProEeGetNameCurrent(char* buffer, u32 length) { return AaProEuGetNameCurrent(buffer, length); }
WEAK char* AaProEuGetName(TAaProEuId, char* buffer, u32 length) { return AaProEuGetNameCurrent(buffer, length); }
WEAK char* AaProEeGetName(TAaProEuId, char* buffer, u32 length) { return AaProEuGetNameCurrent(buffer, length); }
WEAK EAaProEuRetVal AaProEuCreateAndStart(TAaProEuId* id, const char* name, TAaProEuEntryPoint entry, u32,
                                          TAaProEuPriority, const void* argument, u32 size)
{
    Start start{entry, const_cast<void*>(argument), 0, {}, {}};
    if (argument && size)
        start.argument = memcpy(new char[size], argument, size);
    strncpy(start.name, name, 15);
    sem_init(&start.ready, 0, 0);
    pthread_t thread;
    if (pthread_create(&thread, nullptr, run, &start))
        return EAaProEuRetVal_Error;
    pthread_detach(thread);
    sem_wait(&start.ready);
    *id = start.id;
    return EAaProEuRetVal_NoError;
}
WEAK EAaProEuRetVal AaProEuCreateAndStartWithPolicy(TAaProEuId* id, const char* name, TAaProEuEntryPoint entry,
                                                    u32 stack, EAaProEuSchedulingPolicy, TAaProEuPriority priority,
                                                    i32, const void* argument, u32 size, u32)
{
    return AaProEuCreateAndStart(id, name, entry, stack, priority, argument, size);
}
WEAK u32 AaProMsgQueueCheck(void) { return 0; }
WEAK u32 AaProCeShutdownInProgressGet(void) { return 0; }
WEAK void AaProCeShutdownInProgressSet(u32) {}
WEAK void AaProCeShutdownInProgress(void) {}
WEAK void AaProInitEeEarly(void) {}
WEAK void AaProInitCe(void) {}
WEAK void AaProInitEe(void) {}
WEAK void AaProExitCe(void) {}
WEAK void AaProExitEe(void) {}
WEAK TAaProEventListener AaProEventListenerSet(u32, TAaProEventListener) { return nullptr; }
WEAK u32 AaProEuInstallExitHandler(TAaProExitHandler, void*) { return 0; }
WEAK u32 AaProEuRemoveExitHandler(TAaProExitHandler) { return 0; }
