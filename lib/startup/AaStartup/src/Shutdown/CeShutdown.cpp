// Stops the daemon. SIGINT ends the applications and then the daemon at once. SIGTERM also stops the node's
// services. One EU takes the signals while another one does this work, because the daemon also receives the
// SIGTERM that it sends to its process group.
#include "AaConfigRad.h"
#include "AaPro.h"
#include "AaStartupMonitor.h"
#include "AaStartupTime.h"
#include "AaSysCom.h"
#include "AaSysComKernelGw.h"
#include "AaSysLog.h"
#include "Init/Sequence.h"
#include "SignalQueue.h"
#include "Startup.h"
#include "SystemLog.h"

namespace {
constexpr char step[] = "AaStartupQoxSigHandler";
constexpr u32 stackSize = 16384;
constexpr TAaProEuPriority priority = 12;

SignalQueue signals;
std::atomic<bool> servicesUp{false};

void stopping(const char* service)
{
    stopLog(LOG_INFO, "%s: Stopping %s", "CeServiceStopTemp", service);
}

void stopServices()
{
    AaSysLogChangeModeToShutdown();
    AaStartupCeStopEeMonitoring();
    stopping("AaStartupTime");
    AaStartupTimeCeUninit();
    AaConfigRadPrepareShutdown();
    const u32 nid = AaSysComGetOwnNid();
    AaSysComBeforeExitCe(); // so that other nodes end their transfers now instead of after a time-out
    stopping("AaSysLog");
    AaSysLogUninitCe();
    stopping("AaSysComKernelGw");
    AaSysComKernelGwExitCe();
    stopLog(LOG_INFO, "%s: ...Stopping services succeeded at CE level, nid = 0x%x ", "CeServiceStopTemp",
            nid);
}

// Signals the group again, because a process may have been starting during the first signal.
[[noreturn]] void end()
{
    killpg(0, SIGTERM);
    _exit(0);
}

u32 stopNode(void*)
{
    AaStartupTerminateEEsInProcessGroup();
    if (servicesUp) // services that are still starting cannot be stopped in order
        stopServices();
    print.inf("%s: CE shutdown finished, pid = %d", step, getpid());
    stopLog(LOG_INFO, "%s: CE shutdown finished", step);
    end();
}

[[noreturn]] void interrupted()
{
    print.inf("%s: Got SIGINT, pid = %d", step, getpid());
    stopLog(LOG_ERR, "%s: Got SIGINT", step);
    AaProCeShutdownInProgress();
    AaStartupTerminateEEsInProcessGroup();
    end();
}

void terminated()
{
    static bool started = false;
    u32 mode = AaProCeShutdownInProgressGet();
    print.inf("%s: Got SIGTERM shutdown mode %d, pid = %d", step, mode, getpid());
    stopLog(LOG_INFO, "%s: Got SIGTERM shutdown mode %d", step, mode);
    if (mode == 0) {
        AaProCeShutdownInProgress();
        mode = AaProCeShutdownInProgressGet();
        print.inf("%s: Set shutdown mode to %d, pid = %d", step, mode, getpid());
        stopLog(LOG_INFO, "%s: Set shutdown mode to %d", step, mode);
    }
    if (started) {
        static constexpr char text[] =
            "%s: Services CE shutdown for pid = %d already started  - ignore SIGTERM and return !";
        stopLog(LOG_INFO, text, step, getpid());
        print.inf(text, step, getpid());
        return;
    }
    started = true;
    TAaProEuId eu;
    if (AaProEuCreateAndStart(&eu, "AaStartupCeStop", stopNode, stackSize, priority, nullptr, 0))
        stopNode(nullptr);
}

u32 takeSignals(void*)
{
    for (;;) {
        if (signals.take() == SIGINT)
            interrupted();
        terminated();
    }
}
} // namespace

void aaStartupHandleSignalsInCe()
{
    TAaProEuId eu;
    if (AaProEuCreateAndStart(&eu, "AaStartupSignals", takeSignals, stackSize, priority, nullptr, 0) == 0)
        SignalQueue::handle([](int signal) { signals.put(signal); });
}

void aaStartupCeIsUp()
{
    servicesUp = true;
}

u32 AaStartupCeShutdown(void)
{
    print.inf("%s: CE level shutdown...", __func__);
    if (AaConfigTagIsSet(aaTagDaemonTestPort))
        aaStartupClosePlugin();
    return 0;
}
