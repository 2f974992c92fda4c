// The thread with which a process measures itself when the daemon's memory monitor asks for it. Between two
// samples it sleeps without a time-out.
#include "AaPro.h"
#include "Files/SampleFile.h"
#include "Monitors/Threads.h"
#include "Sampling/Memory.h"
#include <cstring>
#include <unistd.h>

namespace aaSysInfo {
namespace {

constexpr char thread[] = "EeThread";

bool awaitMonitor(const ThreadParams& params, const SharedData& shared)
{
    constexpr u64 patience = 180 * aaSecond;
    // The deadline is fixed once, so rings that bring no new state do not lengthen the wait of 180
    // seconds in all.
    for (const u64 deadline = aaNow() + patience;;) {
        // The bell must be read before the state. If the state changes and the bell rings after
        // these reads, the bell no longer equals the remembered value and the wait returns at
        // once.
        const u32 bell = shared.bell;
        const MonitoringState state = shared.memoryMonitoringState;
        if (params.terminateThread || state == MonitoringState::Rejected) {
            print.inf("%s: TERMINATED terminateThread=%d isMemoryMonitoringActive=%d", thread,
                      params.terminateThread.load(), int(state));
            return false;
        }
        if (state == MonitoringState::Collecting)
            return true;
        if (!awaitChange(shared.bell, bell, deadline)) {
            print.dbg("%s: OUT FAILED CE not ready", thread);
            return false;
        }
    }
}

// Waits for the next sample. Returns false if the thread must stop.
bool awaitSample(const ThreadParams& params, const SharedData& shared, const ProcessSlot& slot,
                 u32& lastSample)
{
    for (;;) {
        const u32 bell = shared.bell;
        // Tested before the sample count, so that a thread told to stop does not begin another
        // measurement.
        if (params.terminateThread || slot.stopEE) {
            print.inf("%s: stopping AaSysInfoMemoryEE terminateThread=%d stopEE=%d", thread,
                      params.terminateThread.load(), slot.stopEE.load());
            return false;
        }
        // The exchange remembers the new count and compares it with the old one. If lastSample is
        // 7 and the count is 9, this returns true once; the missed sample is not made up for.
        if (const u32 sample = shared.sampleCount; std::exchange(lastSample, sample) != sample)
            return true;
        awaitChange(shared.bell, bell);
    }
}

} // namespace

u32 EeThread(void* argument)
{
    print.dbg("%s: IN", thread);
    const ExitHandler exit(argument);
    ThreadParams& params = exit.params;
    SharedData& shared = *params.sysInfoShared;
    // Read before the wait for the monitor, so a sample that starts during that wait is still
    // noticed by the first awaitSample.
    u32 lastSample = shared.sampleCount;
    applyIdlePolicy();
    if (!awaitMonitor(params, shared))
        return 0;
    params.setStatus(running);

    char name[sizeof ProcessSlot::eeName] = "";
    AaProEeGetNameCurrent(name, sizeof name);
    const i32 pid = getpid();
    print.inf("%s: IN PID=%u eeName=%s", thread, pid, name);
    ProcessSlot* slot = shared.reserveSlot(u32(pid), name);
    if (!slot) {
        print.err("%s: OUT FAILED sysInfoShared slot not found", thread);
        return 0;
    }
    // Must come after awaitMonitor, because the monitor fills in the folder before it announces
    // Collecting. strnlen keeps the read inside the shared array.
    FileHandler file(
        {shared.runtimeLogFolder, strnlen(shared.runtimeLogFolder, sizeof shared.runtimeLogFolder)},
        processSeries(processMemoryFilePrefix, name, pid));
    std::string header; // most short-lived processes never need it
    for (u32 count = 0; awaitSample(params, shared, *slot, lastSample); ++count) {
        // The monitor waits while this is set. It is cleared only after pss is stored and the row
        // is written, so the monitor then reads the figure of this sample.
        slot->isMeasuring = true;
        if (header.empty())
            header = memory::getProcessInfoHeader();
        const auto [pss, row] = memory::getProcessInfoSnapshot(false);
        slot->pss = pss;
        print.dbg("%s: processInfo[%u]:%s", thread, count, header.c_str());
        print.dbg("%s: processInfo[%u]:%s", thread, count, row.c_str());
        if (file.turnTo(header, shared.SequenceNo))
            file.write(row);
        slot->isMeasuring = false;
    }
    print.inf("%s: OUT stopEE=%d", thread, slot->stopEE.load());
    // Each way out of the loop leads here, so a slot once reserved is given back.
    shared.releaseSlot(*slot);
    return 0;
}

} // namespace aaSysInfo
