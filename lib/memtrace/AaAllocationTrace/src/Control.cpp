// Switches the tracer on and off. Take registrationLock before controlLock. Don't register the report with
// controlLock held: the troubleshooting registry waits for its callbacks, and they take that lock.
#include "Control.h"
#include "AaAtFork.h"
#include "AaTrbl.h"
#include "Hooks.h"
#include "Tracer.h"

#include <execinfo.h>

namespace aaallocationtrace {
namespace {

constinit std::mutex controlLock, registrationLock;
AllocationTracer* tracerInstance; // guarded by controlLock; exists while the status is Enabled or Stopped
bool isRegistered;                // guarded by registrationLock

// Only the forking thread lives on in the child, so a lock that another thread held would never be
// released. The locks are therefore constructed anew instead of unlocked. The parent's tracer is
// forgotten without running its destructor.
void forgetInChild()
{
    hooksInChild();
    tracerInstance = nullptr;
    isRegistered = false;
    std::construct_at(&controlLock);
    std::construct_at(&registrationLock);
}

// Registers or unregisters the report according to the current state, even if several callers compete.
void updateRegistration()
{
    const AaMutexLock registering(registrationLock);
    std::string path;
    // This lock ends with the if statement, and only the copied path is used after it. The calls
    // to the registry below thus run without controlLock. An empty path means that there is no
    // tracer.
    if (const AaMutexLock control(controlLock); tracerInstance)
        path = tracerInstance->zipPath();
    const std::string name = zipReport.nameFor(program_invocation_short_name);
    if (!path.empty() && !isRegistered) {
        print.inf("%s(): Registering %s to trouble shooting service", "registerToAaTrbl", path.c_str());
        // A failure doesn't end tracing. The flag stays false, so the next call of this function
        // with a tracer tries again.
        isRegistered = AaTrblFileRegister(name.c_str(), path.c_str(), EAaTrblPriority_Normal, 1,
                                          AllocationTracePrepareReport, AllocationTraceStoreReport,
                                          AllocationTraceDeleteReport, nullptr) == EAaTrblRet_Ok;
        if (!isRegistered)
            print.wrn("%s(): Failed to register %s to trouble shooting service", "registerToAaTrbl",
                      path.c_str());
    } else if (path.empty() && isRegistered) {
        const EAaTrblRet result = AaTrblFileUnregister(name.c_str());
        // A locked report is still registered, so the flag stays true: a later call can unregister
        // it, and a new tracer doesn't register it twice. After any other failure, it counts as
        // unregistered.
        isRegistered = result == EAaTrblRet_Locked;
        if (result != EAaTrblRet_Ok)
            print.wrn("%s(): Failed to unregister %s from AaTrbl, retVal=%d", "~AllocationTracer",
                      name.c_str(), result);
    }
}

// Call it with controlLock held and without an existing tracer. The new one is published only
// after every step has succeeded; until then, the unique_ptr deletes it on each early return.
EAaAllocationTraceRet createTracer()
{
    Config config;
    if (const EAaAllocationTraceRet result = config.readConfiguration()) {
        print.err("%s(): Failed to read configuration for allocation tracing", "configure");
        return result;
    }
    // With nothrow, a lack of memory for the object becomes the result NoMem instead of an
    // exception that would leave the status at Starting.
    std::unique_ptr<AllocationTracer> tracer(new (std::nothrow) AllocationTracer);
    if (!tracer) {
        print.err("%s(): Failed to allocate memory!", "enableTracing");
        return EAaAllocationTraceRet_NoMem;
    }
    if (const EAaAllocationTraceRet result = tracer->configure(config))
        return result;
    void* frame;
    backtrace(&frame, 1); // the first call loads a library, which must not happen inside malloc
    tracerInstance = tracer.release();
    return EAaAllocationTraceRet_Ok;
}

EAaAllocationTraceRet notEnabled(const char* operation)
{
    print.err("%s(): Allocation tracing is not enabled!", operation);
    return EAaAllocationTraceRet_NotEnabled;
}

} // namespace

EAaAllocationTraceRet enableTracing()
{
    // The static variable registers the fork handlers once per process, however often tracing is
    // enabled. A forked child inherits both the handlers and the initialised variable.
    [[maybe_unused]] static const int forks = aaAtFork(hooksBeforeFork, hooksInParent, forgetInChild);
    {
        const AaMutexLock control(controlLock);
        // Starting, Dumping and Disabling are set and replaced under controlLock, so a caller that
        // holds it finds Disabled, Stopped or Enabled.
        if (statusFlag == EAaAllocationTraceFlag_Enabled) {
            print.wrn("%s(): Tracing is not ready to be enabled or already running", __func__);
            return EAaAllocationTraceRet_AlreadyRunning;
        }
        // Resuming keeps the tracer with its records and its old configuration. Changed settings
        // take effect only after disabling and enabling. The registration is left as it is.
        if (tracerInstance) {
            print.inf("%s(): Changed Allocation tracing status from stopped to running.", __func__);
            startRecording(*tracerInstance);
            return EAaAllocationTraceRet_Ok;
        }
        statusFlag = EAaAllocationTraceFlag_Starting;
        if (const EAaAllocationTraceRet result = createTracer()) {
            print.err("%s(): Failed to configure tracing, message: \"%s\"", __func__, retErrorName(result));
            statusFlag = EAaAllocationTraceFlag_Disabled;
            return result;
        }
        startRecording(*tracerInstance);
        print.dbg("%s(): Changed Allocation Tracing status to enabled.", __func__);
    }
    // The block above has released controlLock. updateRegistration() takes it again, and a
    // std::mutex can't be locked twice by one thread.
    updateRegistration();
    return EAaAllocationTraceRet_Ok;
}

EAaAllocationTraceRet stopTracing()
{
    const AaMutexLock control(controlLock);
    // A second stop in a row also ends here, although the tracer still exists.
    if (statusFlag != EAaAllocationTraceFlag_Enabled)
        return notEnabled(__func__);
    stopRecording(EAaAllocationTraceFlag_Stopped);
    return EAaAllocationTraceRet_Ok;
}

EAaAllocationTraceRet dump(bool decoded)
{
    const char* const operation = decoded ? "dumpDecoded" : "dump";
    const AaMutexLock control(controlLock);
    if (!tracerInstance)
        return notEnabled(operation);
    // Recording pauses while the report is written. It resumes even if dumping failed, but only if
    // it was running before: a dump in the Stopped status returns to Stopped.
    const EAaAllocationTraceFlag before = statusFlag;
    stopRecording(EAaAllocationTraceFlag_Dumping);
    const EAaAllocationTraceRet result = tracerInstance->dumpTraces(decoded);
    if (result != EAaAllocationTraceRet_Ok)
        print.err("%s(): Dumping failed with message: \"%s\"", operation, retErrorName(result));
    if (before == EAaAllocationTraceFlag_Enabled)
        startRecording(*tracerInstance);
    else
        statusFlag = before;
    return result;
}

EAaAllocationTraceRet disableTracing()
{
    EAaAllocationTraceRet result;
    {
        const AaMutexLock control(controlLock);
        if (!tracerInstance) {
            print.err("%s(): Allocation tracing is not initialized!", __func__);
            return EAaAllocationTraceRet_NotEnabled;
        }
        stopRecording(EAaAllocationTraceFlag_Disabling);
        result = tracerInstance->dumpTraces(false);
        if (result == EAaAllocationTraceRet_Ok) {
            print.dbg("%s(): Dumping finished successfully!", __func__);
        } else if (result == EAaAllocationTraceRet_AlreadyDumped) {
            print.inf("%s(): Dumping was performed before! Skipping.", __func__);
            result = EAaAllocationTraceRet_Ok;
        } else {
            print.err("%s(): Failed to dump traces, message: \"%s\"", __func__, retErrorName(result));
        }
        // The tracer goes even if its report couldn't be written; the result then tells the caller
        // about the loss. Recording must have stopped before, because the hooks were started with
        // this object.
        delete std::exchange(tracerInstance, nullptr);
        statusFlag = EAaAllocationTraceFlag_Disabled;
    }
    // With the tracer gone, this finds an empty path and unregisters the report.
    updateRegistration();
    return result;
}

EAaAllocationTraceRet removeReport()
{
    const AaMutexLock control(controlLock);
    return tracerInstance ? tracerInstance->removeReport() : notEnabled(__func__);
}

std::string reportPath()
{
    const AaMutexLock control(controlLock);
    // The caller gets its own string, which stays valid if another thread deletes the tracer after
    // the lock is released.
    return tracerInstance ? tracerInstance->zipPath() : "";
}

const char* retErrorName(EAaAllocationTraceRet result)
{
    static constexpr const char* names[] = {"UnknowErrorOccured",
                                            "EAaAllocationTraceRet_Error",
                                            "EAaAllocationTraceRet_NoMem",
                                            "EAaAllocationTraceRet_NotEnabled",
                                            "EAaAllocationTraceRet_AlreadyRunning",
                                            "EAaAllocationTraceRet_ConfError",
                                            "EAaAllocationTraceRet_WrongParams",
                                            "EAaAllocationTraceRet_AlreadyDumped"};
    // The enum value is the index: 7 gives the last name. Larger values, and negative ones after
    // the cast, fall back to the first name, which Ok gets as well.
    return names[u32(result) < std::size(names) ? result : 0];
}

} // namespace aaallocationtrace
