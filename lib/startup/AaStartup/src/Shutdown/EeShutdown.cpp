// Stops an application, after a signal or when it calls AaStartupEeShutdown. Both first call the registered
// functions, while all services still work, and then stop the services.
#include "EeShutdown.h"
#include "AaClock.h"
#include "AaConfig.h"
#include "AaError.h"
#include "AaFile.h"
#include "AaFileListener.h"
#include "AaGuards.h"
#include "AaLogCollector.h"
#include "AaMemAdapter.h"
#include "AaPostmortem.h"
#include "AaPro.h"
#include "AaRTOSApi.h"
#include "AaShell.h"
#include "AaStartupMonitor.h"
#include "AaStartupTime.h"
#include "AaSysCom.h"
#include "AaSysInfo.h"
#include "AaSysLog.h"
#include "AaSysMb.h"
#include "AaSysTimer.h"
#include "AaTbts.h"
#include "AaTrace.h"
#include "AaTrbl.h"
#include "IPC.h"
#include "Init/Sequence.h"
#include "SignalQueue.h"
#include "Startup.h"
#include "SystemLog.h"
#include <mutex>
#include <vector>

namespace {
constexpr char source[] = "AaStartup/src/shutdown/AaStartup_EE_Shutdown";
constexpr size_t maxFunctions = 32;

SignalQueue signals;
std::atomic<u32> signalCount{0};
std::atomic<bool> keepRunning{false};

// The functions that the application registered. Each one is removed before it is called, so it runs only
// once, even if several threads stop the process.
std::mutex functionsLock;
std::atomic<bool> takesFunctions = false;
std::vector<TAaStartupAtEeShutdownFunction>& functions = *new std::vector<TAaStartupAtEeShutdownFunction>;

// Returns 0, or the reason for not taking the function.
u32 addFunction(TAaStartupAtEeShutdownFunction function)
{
    const AaMutexLock held(functionsLock);
    const u32 refusal = !takesFunctions ? 1 : !function ? 2 : functions.size() == maxFunctions ? 3 : 0;
    if (refusal == 0)
        functions.push_back(function);
    return refusal;
}

TAaStartupAtEeShutdownFunction takeFunction()
{
    const AaMutexLock held(functionsLock);
    if (functions.empty())
        return nullptr;
    const TAaStartupAtEeShutdownFunction last = functions.back();
    functions.pop_back();
    return last;
}

enum class Progress { Running, FunctionsCalled, ServicesStopped };
std::atomic<Progress> progress{Progress::Running};
std::mutex stopLock;                   // one stop at a time
std::atomic<TAaProEuId> stoppingEu{0}; // because a registered function may call AaStartupEeShutdown again

void callFunctions(const char* eeName, int pid)
{
    static constexpr char step[] = "AaStartupDeinitEe";
    print.inf("%s: calling registered AtEeShutdown functions, number = %d, pid = %d, EE name = %s", step,
              int(functions.size()), pid, eeName);
    while (const TAaStartupAtEeShutdownFunction function = takeFunction()) {
        void* const address = reinterpret_cast<void*>(function);
        stopLog(LOG_INFO, "%s: calling at EE shutdown function = %p", step, address);
        print.dbg("%s: calling at EE shutdown function = %p, pid = %d", step, address, pid);
        function();
    }
    stopLog(LOG_INFO, "%s: all EE shutdown function called", step);
    print.dbg("%s: all EE shutdown function called, pid = %d", step, pid);
}

void stopServices(const char* eeName, int pid)
{
    static constexpr char step[] = "AaStartupStopEeServices";
    auto stopping = [pid](const char* service) {
        print.inf("%s: Stopping %s, pid = %d", step, service, pid);
    };
    print.inf("%s: Stopping services at EE level..., pid = %d, EE name = %s", step, pid, eeName);
    print.inf("%s: Divert logs to linux syslog, pid = %d", step, pid);
    AaSysLogChangeModeToShutdown();
    stopping("AaShell");
    AaShellEeShutdown();
    stopping("AaStartupTime");
    AaStartupTimeEeUninit();
    stopping("AaSysInfo");
    AaSysInfoUnInitMemoryEe();
    stopping("AaProSupervision");
    AaProExitEe();
    stopping("AaMemAdapter");
    AaMemAdapterEeUninit();
    stopping("AaFileListener");
    AaFileListenerEeUninit();
    stopping("AaSysTime");
    AaSysTimeEeShutdown();
    stopping("AaTrbl");
    AaTrblEeShutdown();
    stopping("AaLogCollector");
    AaLogCollectorExitEe();
    stopping("AaTrace");
    AaTraceExitEe();
    stopping("AaConfig");
    AaConfigEeShutdown();
    stopping("AaTbts");
    AaTbtsExitEe();
    stopping("AaSysMb");
    AaSysMbExitEe();
    stopping("AaSysLog");
    AaSysLogUninitEe();
    stopping("AaPostmortem");
    AaPostmortemUninitEe();
    stopping("AaSysCom");
    AaSysComExitEe();
    stopping("AaIPC");
    IPC_ExitEe();
    print.inf("%s: ...Stopping services succeeded at EE level, pid = %d, EE name = %s", step, pid, eeName);
}

enum class Stop { FunctionsOnly, Services, Process };

// Returns true if this call stopped the services.
bool stopEe(Stop stop, const char* eeName, int pid)
{
    if (stoppingEu == AaProEuCurrent())
        return false;
    std::lock_guard<std::mutex> held(stopLock);
    if (progress == Progress::ServicesStopped) {
        stopLog(LOG_INFO, "%s: Services shutdown already finished  - returning !", "AaStartupDeinitEe");
        return false;
    }
    stoppingEu = AaProEuCurrent();
    progress = Progress::FunctionsCalled;
    callFunctions(eeName, pid);
    if (stop == Stop::FunctionsOnly) {
        print.inf("%s: cleanup services skipped, pid = %d", "AaStartupDeinitEe", pid);
    } else {
        takesFunctions = false;
        if (stop == Stop::Process)
            AaRtos::exitFollows();
        else
            signals.close();
        stopServices(eeName, pid);
        progress = Progress::ServicesStopped;
    }
    stoppingEu = 0;
    return stop != Stop::FunctionsOnly;
}

timer_t endTimer; // sends SIGTERM at the end time
std::atomic<u64> endTime{0};

// After the stop of its services, a program may still save its data, or hang. SIGTERM ends it three seconds
// later, and SIGINT at once.
void noteSignal(int signal)
{
    ++signalCount;
    signals.put(signal);
    if (progress != Progress::ServicesStopped)
        return;
    u64 none = 0;
    if (signal == SIGTERM && endTime.compare_exchange_strong(none, aaNow() + 3 * aaSecond)) {
        const itimerspec once = {{}, aaTimespec(endTime)};
        timer_settime(endTimer, TIMER_ABSTIME, &once, nullptr);
    } else if (signal == SIGINT || aaNow() >= endTime) {
        ::signal(signal, SIG_DFL); // also replaces a handler of the program that called this one
        raise(signal);
    }
}

// Waits half a second. Ends early if test returns true, or if the application itself begins to stop. Returns
// the number of sleeps.
int pauseUnless(bool (*test)())
{
    int sleeps = 0;
    for (; sleeps < 50 && progress == Progress::Running && !test(); ++sleeps)
        usleep(10000);
    return sleeps;
}

// Waits up to half a second for the flag that says that the whole node stops.
void waitForCeStop(const char* eeName)
{
    static constexpr char step[] = "AaStartupQoxEeSigHandler";
    stopLog(LOG_INFO, "%s: Got SIGTERM eeName = %s", step, eeName);
    stopLog(LOG_INFO, "%s: CE shutdown status: %d eeName: %s", step, AaProCeShutdownInProgressGet(), eeName);
    const int sleeps = pauseUnless([] { return AaProCeShutdownInProgressGet() != 0; });
    stopLog(LOG_INFO, "%s: CE shutdown status: %d loop: %d eeName: %s", step, AaProCeShutdownInProgressGet(),
            sleeps, eeName);
}

// Waits for a signal and then stops the application. After SIGTERM, it first waits for the node's stop flag,
// and after any signal half a second for work that is in progress. So an application that is ended alone
// takes a second. If the application stops its services itself meanwhile, it must also end its process.
u32 waitForSignal(void*)
{
    static constexpr char step[] = "AaStartupEeShutdownWaitThread";
    print.inf("%s started, waiting for signals", step);
    const int signal = signals.take();
    if (signal == 0)
        return 0;
    const int pid = getpid();
    char eeName[AAPRO_EE_NAME_LENGTH] = {};
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    if (signal == SIGINT) {
        print.inf("%s: Got SIGINT, pid = %d, eeName = %s", step, pid, eeName);
        stopLog(LOG_INFO, "%s: Got SIGINT, pid = %d, eeName = %s", step, pid, eeName);
    } else {
        print.inf("%s: Got SIGTERM, pid = %d", step, pid);
        waitForCeStop(eeName);
    }
    pauseUnless([] { return false; });
    if (progress != Progress::Running)
        return 0;
    const bool stoppedNow = stopEe(keepRunning ? Stop::FunctionsOnly : Stop::Process, eeName, pid);
    if (keepRunning) {
        print.inf("%s: Skip EE termination ( pid = %d, eeName = %s ) and close EE shutdown thread", step, pid,
                  eeName);
        return 0;
    }
    if (!stoppedNow)
        return 0;
    AaStartupNotifyEeExit();
    stopLog(LOG_INFO, "%s: EE shutdown done - exiting EE, pid = %d, eeName = %s", step, pid, eeName);
    _exit(0);
}
} // namespace

void aaStartupHandleSignalsInEe()
{
    takesFunctions = true;
    sigevent event = {};
    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGTERM;
    if (timer_create(CLOCK_MONOTONIC, &event, &endTimer) != 0)
        endTime = 1; // without a timer, SIGTERM ends the program at once
    SignalQueue::handle(noteSignal);
}

void AaStartupEnableEeCleanup()
{
    TAaProEuId eu;
    if (AaSysComEuCreateAndStart(&eu, "AaStartupEeShutdownWaitThread", waitForSignal, 1024, 31, nullptr, 0))
        print.err("%s: cannot create thread, errno=%d", __func__, errno);
}

bool aaStartupEeIsStopped()
{
    return progress == Progress::ServicesStopped;
}

u32 AaStartupEeShutdown(void)
{
    if (aaStartupIsForked())
        return 0;
    const int pid = getpid();
    char eeName[AAPRO_EE_NAME_LENGTH] = {};
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    print.inf("%s: EE level shutdown..., pid = %d, EE name = %s", __func__, pid, eeName);
    u32 testPort = 0;
    AaConfigTagGetU32(aaTagDaemonTestPort, &testPort);
    if (testPort)
        aaStartupClosePlugin();
    const u32 earlierSignals = signalCount;
    const bool stoppedNow = stopEe(Stop::Services, eeName, pid);
    if (aaStartupEeIsStopped())
        AaStartupNotifyEeExit();
    if (stoppedNow && signalCount != earlierSignals) // a signal that arrives during the stop counts after it
        noteSignal(SIGTERM);
    return 0;
}

u32 AaStartupAtEeShutdown(TAaStartupAtEeShutdownFunction function)
{
    void* const address = reinterpret_cast<void*>(function);
    print.dbg("%s: IN function = %p", __func__, address);
    if (const u32 refusal = addFunction(function); refusal != 0) {
        static constexpr const char* reasons[] = {
            "EE startup not complete or misuse of function in CE context", "cannot register NULL function",
            "maximum number of registrations reached"};
        char description[150];
        snprintf(description, sizeof description, "%s: %s", __func__, reasons[refusal - 1]);
        aaStartupReport(description, source, __LINE__);
        return refusal;
    }
    print.dbg("%s: OUT function = %p", __func__, address);
    return 0;
}

u32 AaStartupDisableQOXShutdownInSignalHandler(void)
{
    if (AaStartupIsCeStartupMode() || signalCount) {
        print.wrn("%s: Allowed only on EE level before shutdown signal is received, level = %u ", __func__,
                  u32(AaStartupGetStartupMode()));
        return 1;
    }
    print.inf("%s: Disable QOX cleanup inside shutdown signal handler", __func__);
    keepRunning = true;
    return 0;
}

i32 AaStartupGetEeShutdownSignalTriggered(void)
{
    return signalCount != 0;
}
