#include "AaSharedObject.h"
#include "AaTrace.h"
#include "ControlData.h"
#include "Controller.h"
#include "Trace.h"

using namespace aaTrace;

namespace {

constexpr u32 started = 0, failed = 1;

bool attach(const char* function)
{
    if (aaMapSharedObject(controlData, controlDataName))
        return true;
    print.err("%s: Can not attach to AaTrace Controller shared memory", function);
    return false;
}

bool initControlData()
{
    if (!aaCreateSharedObject(controlDataName, sizeof(ControlData))) {
        print.err("%s: Can not create AaTrace Controller shared memory", __func__);
        return false;
    }
    if (attach(__func__)) {
        const int error = aaSharedMutexInit(&controlData.load()->monParamsLock, PTHREAD_MUTEX_NORMAL);
        if (!error)
            return true;
        print.err("%s: Cannot initialize rwlock (errno=%d)", __func__, error);
        controlData = nullptr;
    }
    CleanUpShm(controlDataName);
    return false;
}

} // namespace

u32 AaTraceInitCe(void)
{
    if (!initControlData())
        return failed;
    AaTraceRecInitCe();
    const bool hasController = startController();
    if (AaTraceLocalStreamingInitCe())
        return hasController ? started : failed;
    print.err("%s: Creating AaTraceLocalStreamingInitCe failed", __func__);
    return failed;
}

u32 AaTraceInit(void)
{
    return AaTraceInitCe();
}

void AaTraceExitCe(void)
{
    AaTraceLocalStreamingExitCe();
    stopController();
    CleanUpShm(controlDataName);
}

u32 AaTraceInitEe(void)
{
    if (!attach(__func__))
        return failed;
    for (const u32 event : tracedEvents)
        aaSysComListenWhile(event, AaTraceMonFunctionPtr, controlData.load()->traceActive);
    AaTraceRecInitEe();
    return started;
}

void AaTraceExitEe(void)
{
    for (const u32 event : tracedEvents)
        AaSysComEventListenerMsgRemove(event, AaTraceMonFunctionPtr);
}

void AaTraceTracingModeSet(u32 mode)
{
    if (ControlData* data = controlData)
        data->tracingMode = mode;
}

u32 AaTraceTracingModeGet(void)
{
    const ControlData* data = controlData;
    return data ? data->tracingMode.load() : 0;
}
