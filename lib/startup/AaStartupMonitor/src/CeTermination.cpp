// The daemon's side: the EU that runs the monitor, and the function that ends all applications.
#include "AaClock.h"
#include "AaGuards.h"
#include "AaPro.h"
#include "AaReport.h"
#include "AaStartupMode.h"
#include "AaStartupMonitor.h"
#include "AaSysCom.h"
#include "EEMonitor.h"
#include "Launched.h"
#include <csignal>
#include <cstring>
#include <unistd.h>

// Defined in EeNotifier.cpp. It sends the stop event through the same socket that the applications
// use.
bool aaStartupNotifyStop();

namespace {
constexpr char euName[] = "AaStartupEEMonitor";
constexpr u32 orderlyMs = 3000;
// AAPRO_EU_NONE means that there is no monitor to stop.
std::atomic<TAaProEuId> monitorEu{AAPRO_EU_NONE};

// Never destroyed: threads use it while the process ends.
EEMonitor& theMonitor()
{
    static EEMonitor* const monitor = new EEMonitor;
    return *monitor;
}

// Stays in monitor() until the stop event arrives, or returns at once if the socket cannot be
// opened. In the second case monitorEu keeps its value, although the EU has ended.
u32 monitorEes(void*)
{
    print.inf("CE_Monitoring: %s: Started", euName);
    if (!theMonitor().monitor(AaStartupGetUDSMonitoringPath()))
        aaReport(aaCodeStartup, "Failed to start EE monitoring, CE shutdown impacted");
    print.inf("CE_Monitoring: %s: Exiting", euName);
    return 0;
}

bool signalProcessGroup(u32 nid)
{
    const int group = getpgrp();
    // Group 0 is the caller's own group, so the daemon receives SIGTERM too. It must not end on
    // it, or the steps after this one never run.
    if (killpg(0, SIGTERM)) {
        print.wrn("CE_Shutdown: %s: Sending signal to process group ( pgid = %d, node = 0x%04X ) failed, "
                  "errno = %d "
                  "( %s )",
                  "sendShutdownSignalToProcessGroup", group, nid, errno, strerror(errno));
        return false;
    }
    print.inf("CE_Shutdown: %s: Sent signal to process group, pgid = %d, node = 0x%04X ( from %d)",
              "sendShutdownSignalToProcessGroup", group, nid, getpid());
    return true;
}

// Waits until the launched processes have ended. Also signals processes that were being launched when the
// group was signalled.
bool waitForLaunched(EEMonitor::Ees& launched, u64 deadline)
{
    for (;;) {
        // emplace succeeds for a pid that is not yet in the map, so a process that is already
        // listed does not get a second signal.
        for (const auto& [pid, ee] : aaStartupLaunchedProcesses())
            if (launched.emplace(pid, ee).second)
                kill(pid, SIGTERM);
        // The start time tells the launched process from a later one with the same pid.
        std::erase_if(launched, [](const auto& entry) {
            return !aaThreadAlive(u32(entry.first), 0, entry.second.startTime);
        });
        // On a time-out the survivors stay in the caller's map, which is then used to kill them.
        if (launched.empty() || aaNow() >= deadline)
            return launched.empty();
        usleep(5000);
    }
}

void killRemaining(const EEMonitor::Ees& remaining, u32 nid)
{
    static constexpr char step[] = "killRemainingEEs";
    for (const auto& [pid, ee] : remaining) {
        // Check again just before the signal: the process may have ended meanwhile and its pid may
        // belong to another one.
        if (theMonitor().isEETerminated(pid, ee))
            continue;
        if (kill(pid, SIGKILL))
            print.wrn("CE_Shutdown: %s: Killing process '%s' ( pid = %d, pgid = %d, node = 0x%04X ) failed, "
                      "errno = %d "
                      "( %s )",
                      step, ee.name.c_str(), pid, getpgrp(), nid, errno, strerror(errno));
        else
            print.inf("CE_Shutdown: %s: Killing '%s' ( pid = %d, pgid = %d, node = 0x%04X )", step,
                      ee.name.c_str(), pid, getpgrp(), nid);
    }
}

void waitUntilKilled(const EEMonitor::Ees& remaining)
{
    static constexpr char step[] = "waitTillAllEEsAreKilledInCe";
    bool alive = true;
    int counter = 10;
    // The counter goes from 10 down to 0, which gives at most 11 passes of 10 ms, about 110 ms.
    // The sleep comes first, because a killed process takes a moment to disappear.
    while (alive && counter >= 0) {
        --counter;
        usleep(10000);
        alive = false;
        for (const auto& [pid, ee] : remaining)
            if (!theMonitor().isEETerminated(pid, ee)) {
                alive = true;
                print.inf("CE_Shutdown: %s: %s ( pid = %d ) is still alive after killing", step,
                          ee.name.c_str(), pid);
            }
    }
    print.inf("CE_Shutdown: %s: All EEs using QOX are %s killed for pgid = %d, counter = %u", step,
              alive ? "not" : "", getpgrp(), u32(counter));
}
} // namespace

bool AaStartupCeStartEeMonitoring(void)
{
    // A local variable, so that a failed start leaves monitorEu as it was.
    TAaProEuId eu;
    const u32 status = AaSysComEuCreateAndStartExternalJoin(
        &eu, euName, monitorEes, 16384, EAaProEuSchedulingPolicy_Background, 12, 14, nullptr, 0);
    if (status) {
        print.wrn("CE_Monitoring: %s: Failed to start %s with status: %u", __func__, euName, status);
        return false;
    }
    monitorEu = eu;
    return true;
}

void AaStartupCeStopEeMonitoring(void)
{
    if (monitorEu == AAPRO_EU_NONE) {
        print.wrn("CE_Monitoring: %s: %s thread not running", __func__, euName);
    } else if (aaStartupNotifyStop()) {
        print.dbg("CE_Monitoring: %s: Stop event sent to CE", __func__);
        monitorEu = AAPRO_EU_NONE;
    } else {
        print.wrn("CE_Monitoring: %s: Failed to send stop event to CE", __func__);
    }
}

// Ends the applications in two phases: SIGTERM with a common time limit, then SIGKILL for what is
// left. Two sources are combined, the processes that the daemon launched and the applications that
// have registered with the monitor, because either may know a process that the other does not.
bool AaStartupTerminateEEsInProcessGroup(void)
{
    static constexpr char step[] = "terminateEEsInProcessGroup";
    if (!AaStartupIsCeStartupMode()) {
        print.wrn("CE_Shutdown: %s: Allowed only on CE level", step);
        return false;
    }
    const u32 nid = AaSysComGetOwnNid();
    // List the processes before the signal: afterwards, a process whose parent has ended is not found.
    EEMonitor::Ees remaining = aaStartupLaunchedProcesses();
    // Taken before the signal and shared by both waits. If the registered applications need 1 s,
    // the launched processes have about 2 s left.
    const u64 deadline = aaNow() + orderlyMs * aaMillisecond;
    const bool isSignalled = signalProcessGroup(nid);
    theMonitor().endOthers();
    // If the group could not be signalled, there is no point in waiting, and the kill phase
    // follows directly.
    if (isSignalled && theMonitor().waitTillAllEEsAreTerminated(orderlyMs) &&
        waitForLaunched(remaining, deadline)) {
        print.inf("CE_Shutdown: %s: All EEs using QOX are killed for pgid = %d", step, getpgrp());
        return true;
    }
    // merge keeps the entry that already exists for a pid. Dead entries are therefore erased
    // before the registered applications are merged; otherwise an old entry would hide a new
    // process with the same pid.
    remaining.merge(aaStartupLaunchedProcesses());
    std::erase_if(remaining,
                  [](const auto& entry) { return theMonitor().isEETerminated(entry.first, entry.second); });
    remaining.merge(theMonitor().getAllEEs());
    for (const auto& [pid, ee] : remaining)
        print.inf("CE_Shutdown: %s: %s ( pid = %d ) is still alive after process group termination", step,
                  ee.name.c_str(), pid);
    killRemaining(remaining, nid);
    waitUntilKilled(remaining);
    return false;
}
