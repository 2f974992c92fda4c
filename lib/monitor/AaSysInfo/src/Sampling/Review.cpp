/*
 * Finds processes or threads, measures their memory and CPU use, and drops entries that have ended
 * from the callers' lists. listProcesses supplies what a list lacks, and the start time tells a
 * process from a later one with the same pid. reviewMemory measures an entry when it finds it,
 * while reviewCPU measures every entry again on each call, so its percentages cover a real
 * interval only from the second call on. The functions at the end wrap both for one-off use.
 */
#include "Sampling/Review.h"
#include "AaCpu.h"
#include "AaProcFile.h"
#include "AaSysTime.h"
#include "Files/Generations.h"
#include "SharedData.h"
#include <sched.h>
#include <unistd.h>

namespace aaSysInfo {
namespace {

using namespace processesInfoSource;

std::string cleaned(std::string name)
{
    // "kworker/0:1" becomes "kworker01". The cast is needed because isalnum is not defined for
    // negative characters.
    std::erase_if(name, [](char letter) { return !isalnum(u8(letter)); });
    return name;
}

// Finds the processes or threads that are not in the list yet.
ReviewList listProcesses(const ReviewList& list, bool perThread)
{
    // Only the numbers are compared here; the callers check the start times.
    std::set<i32> known;
    for (const ReviewInfo& entry : list)
        known.insert(perThread ? entry.tid : entry.pid);
    ReviewList found;
    for (const i32 pid : aaListTasks()) {
        // For threads, the process is read even if it is known, since its name goes into theirs
        // and it may have started new ones.
        const auto process = perThread || !known.contains(pid) ? getStat(pid) : std::nullopt;
        if (!process)
            continue;
        const std::string processName = cleaned(process->name);
        if (!perThread) {
            found.push_back({pid, 0, process->start, processName, processName});
            continue;
        }
        for (const i32 tid : aaListTasks(pid))
            if (const auto thread = known.contains(tid) ? std::nullopt : getStat(pid, tid)) {
                // Thread "io-1" of process "node" with pid 120 is listed as "node_120_io1".
                const std::string threadName = cleaned(thread->name);
                found.push_back({pid, tid, thread->start,
                                 aaFormat("%s_%d_", processName.c_str(), pid) + threadName, processName,
                                 threadName});
            }
    }
    return found;
}

bool reviewStatus(const ReviewInfo& entry)
{
    const auto now = getStat(entry.pid);
    if (!now)
        print.inf("%s: process %d has been terminated", __func__, entry.pid);
    else if (now->start != entry.start)
        print.inf("%s: process %d start has changed (%llu -> %llu)", __func__, entry.pid, ull(entry.start),
                  ull(now->start));
    return now && now->start == entry.start;
}

// Reads the resident size first, because this is cheap, and it is never below the unique size.
bool reaches(u64 threshold, ReviewInfo& entry)
{
    entry.memory.rss = getRSS(entry.pid);
    // Below the threshold the costly smaps is not read and uss stays 0, so the entry fails the
    // last test too. With a threshold of 50 MiB, a process with 80 resident but 30 unique is
    // measured and still left out.
    if (entry.memory.rss >= threshold) {
        const ProcessMemoryUsage usage = getProcessMemory(entry.pid);
        entry.memory.uss = usage.uss * kiB;
        entry.memory.pss = usage.pss * kiB;
    }
    print.dbg("reviewMemory: %s[%d] rss=%llu uss=%llu threshold=%llu [B]", entry.name.c_str(), entry.pid,
              ull(entry.memory.rss), ull(entry.memory.uss), ull(threshold));
    return entry.memory.uss >= threshold;
}

} // namespace

void CpuReviewInfo::measure(const Stat& stat, u64 now)
{
    static const u64 ticksPerSecond = u64(sysconf(_SC_CLK_TCK));
    // 50 ticks at 100 per second over 1000 ms give 50 * 100 * 1000 / 100 / 1000 = 50 percent. An
    // interval of 0 gives 0 instead of a division by zero.
    const auto percent = [](u64 used, u64 milliseconds) {
        return milliseconds ? float(used * 100 * 1000 / ticksPerSecond) / float(milliseconds) : 0;
    };
    userCpuUsage = percent(excess(stat.ticks.utime, ticks.utime), now - measuredAt);
    systemCpuUsage = percent(excess(stat.ticks.stime, ticks.stime), now - measuredAt);
    cpuUsage = userCpuUsage + systemCpuUsage;
    // The start counts from boot, so the boot clock is needed. A start at 5000 ticks, with 100 per
    // second, is 50000 ms; at an uptime of 80 s the age is 30000 ms.
    const u64 age = excess(aaNow(CLOCK_BOOTTIME) / aaMillisecond, stat.start * 1000 / ticksPerSecond);
    cpuUsageTotal = percent(stat.ticks.utime + stat.ticks.stime, age);
    // Stored last, because the differences above need the previous values.
    ticks = stat.ticks;
    measuredAt = now;
}

u32 ReviewInfo::getCoreAffinity() const
{
    return AaCpuAffinityGetCoreMask(u32(tid ? tid : pid));
}

const char* ReviewInfo::getSchedulingPolicies() const
{
    // The reset flag may be combined with any policy, so it is masked off. A failed call returns
    // -1, which matches no case even after masking.
    switch (sched_getscheduler(tid ? tid : pid) & ~SCHED_RESET_ON_FORK) {
    case SCHED_OTHER:
        return "SCHED_OTHER";
    case SCHED_FIFO:
        return "SCHED_FIFO";
    case SCHED_RR:
        return "SCHED_RR";
    case SCHED_BATCH:
        return "SCHED_BATCH";
    case SCHED_IDLE:
        return "SCHED_IDLE";
    default:
        return "error!";
    }
}

void ReviewInfo::openExternalFileHandler(const char* prefix, const std::string& header, u32 sequenceNo,
                                         u64 periodSeconds)
{
    static constexpr char function[] = "superviseExternalProcesses";
    const std::string series = processSeries(prefix, name, pid);
    // An existing handler is kept and only turned to the new number; the first call for an entry
    // creates it.
    if (file)
        print.dbg("%s: seq changed %d -> %d, closing %d", function, file->getSequenceNo(), sequenceNo, pid);
    else
        file = std::make_unique<ExternalFileHandler>(getRuntimeLogFolder(), series);
    print.dbg("%s: opening %s%s", function, getRuntimeLogFolder().c_str(), series.c_str());
    file->turnTo(header, sequenceNo);
    offset = periodSeconds;
}

void ProcessesInfo::reviewMemory(ReviewList& list, bool full) const
{
    print(full ? Inf : Dbg, "%s: IN: threshold=%ld, forShell=%s %s %s", __func__, long(threshold_),
          sharedData_ ? "false" : "true", full ? "(full)" : "(partial)", list.empty() ? "" : "(updating)");
    const Stopwatch timer;
    const auto isRegistered = [this](const ReviewInfo& entry) {
        if (!sharedData_ || !sharedData_->isRegistered(entry.pid))
            return false;
        print.dbg("%s: process %d already found in sysInfoShared.procInfo", "listProcesses", entry.pid);
        return true;
    };
    // A process may have taken its slot after it came into the list.
    std::erase_if(list, [&](const ReviewInfo& entry) { return !reviewStatus(entry) || isRegistered(entry); });
    const size_t before = list.size();
    // The tests run in this order because reading the memory is the expensive part, and the status
    // comes last because the pid may have changed hands during that reading.
    if (full)
        for (ReviewInfo& entry : listProcesses(list, false))
            if (!isRegistered(entry) && reaches(threshold_, entry) && reviewStatus(entry))
                list.push_back(std::move(entry));
    print.dbg("%s: took %llu [ms] (output %zd, new %zd)", __func__, ull(timer.milliseconds()), list.size(),
              list.size() - before);
}

void ProcessesInfo::reviewCPU(ReviewList& list, bool discover, bool perThread) const
{
    print.dbg("%s: IN %s", __func__, list.empty() ? "" : "(appending)");
    const Stopwatch timer;
    // New entries join before the measuring, so they get their baseline in this same call.
    if (discover)
        std::ranges::move(listProcesses(list, perThread), std::back_inserter(list));
    ReviewList alive;
    // Entries that are not moved to alive are destroyed with the old list.
    for (ReviewInfo& entry : list)
        if (const auto stat = getStat(entry.pid, entry.tid); stat && stat->start == entry.start) {
            // The times come from this object's stopwatch, so a list must stay with the same
            // ProcessesInfo from one call to the next.
            entry.cpu.measure(*stat, stopwatch_.milliseconds());
            alive.push_back(std::move(entry));
        }
    list = std::move(alive);
    std::ranges::sort(list, std::greater(), [](const ReviewInfo& entry) { return entry.cpu.cpuUsage; });
    print.dbg("%s: took %llu [ms] for %zd processes", __func__, ull(timer.milliseconds()), list.size());
}

std::string listedName(const std::string& name)
{
    // Linux keeps at most 15 characters of a task's name, and the cut must come before the
    // cleaning. "my-long-process-name" becomes "my-long-process" and then "mylongprocess"; in the
    // other order it would be "mylongprocessna" and match no entry.
    constexpr size_t longestForKernel = 15;
    return cleaned(name.substr(0, longestForKernel));
}

void sortByUss(ReviewList& list)
{
    std::ranges::sort(list, std::greater(), [](const ReviewInfo& entry) { return entry.memory.uss; });
}

ReviewList processesByUss()
{
    ReviewList list;
    // Without shared data and with a threshold of 0, registered and small processes are listed
    // too.
    ProcessesInfo().reviewMemory(list, true);
    sortByUss(list);
    return list;
}

void measureCpu(ReviewList& list, bool perThread, u32 milliseconds)
{
    // Both passes need this one object. The first sets the baseline and the second measures over
    // the pause; what starts during the pause is not added, and what ends is dropped.
    const ProcessesInfo review;
    review.reviewCPU(list, true, perThread);
    AaSysTimeSleep(milliseconds, EAaSysTimeScale_Milliseconds);
    review.reviewCPU(list, false, perThread);
}

} // namespace aaSysInfo
