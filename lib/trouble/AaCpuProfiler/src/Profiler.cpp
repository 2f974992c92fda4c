// Runs the profiler: selects the threads, reads the settings, and measures how much processor time each uses.
#include "Profiler.h"
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaFormat.h"
#include "AaPortableName.h"
#include "AaProcFile.h"
#include "AaShell.h"
#include "AaShellAsker.h"
#include "AaTagValues.h"
#include <algorithm>
#include <mutex>
#include <unistd.h>

namespace aaCpuProfiler {

namespace {
constexpr char signalTag[] = "qox.service.aacpuprofiler.signal.id",
               pathTag[] = "qox.service.aacpuprofiler.log.path";
constexpr size_t longestFolder = 199;
constexpr u32 lastSignal = 64, deepestStack = 65536;

Settings loadConfig(const char* outputPath)
{
    Settings settings;
    settings.folder =
        aaTagText(pathTag).value_or(outputPath ? outputPath : defaultFolder).substr(0, longestFolder);
    settings.signal = int(aaTagU32(signalTag).value_or(settings.signal));
    if (const u32 signal = AaConfigRadGetValue(aaRadKey("AaCpuProfilerSignalId"));
        signal >= 1 && signal <= lastSignal)
        settings.signal = int(signal);
    if (const u32 samples = AaConfigRadGetValue(aaRadKey("AaCpuProfilerSamplesCount")))
        settings.samples = samples;
    if (const u32 interval = AaConfigRadGetValue(aaRadKey("AaCpuProfilerSamplingInterval")))
        settings.intervalUs = interval;
    if (const u32 depth = AaConfigRadGetValue(aaRadKey("AaCpuProfilerCallStackDepth")))
        settings.depth = std::min(depth, deepestStack);
    return settings;
}

// Returns an empty string for a thread that has ended.
std::string getThreadName(int thread)
{
    char name[20];
    aaReadThreadName(u32(thread), name, sizeof name);
    return name;
}

struct Thread {
    int id;
    std::string name;
};

// Sorted by their ids as text.
std::vector<Thread> listThreadPidsInProcess()
{
    std::vector<Thread> threads;
    for (const int id : aaListTasks(getpid()))
        if (std::string name = getThreadName(id); !name.empty())
            threads.push_back({id, std::move(name)});
    std::ranges::sort(threads, {}, [](const Thread& thread) { return std::to_string(thread.id); });
    return threads;
}

struct Ticks {
    unsigned long user = 0, sys = 0;
    u64 moment = aaNow();
};

Ticks getTicks(int thread)
{
    Ticks ticks;
    if (AaTaskStat stat; aaReadTaskStat(u32(getpid()), u32(thread), stat)) {
        ticks.user = stat.utime;
        ticks.sys = stat.stime;
    } else {
        print.wrn("%s: File /proc/self/task/%d/stat open failed errno: %d", __func__, thread, errno);
    }
    return ticks;
}

int cpuThreadProfiler(const Settings& settings, Sampler& sampler, int thread)
{
    const std::string process = processName(), name = getThreadName(thread);
    if (name.empty()) {
        AaShellPrint("pid=%d processName=%s - thread already finished - skipping\r\n", thread,
                     process.c_str());
        return AACPUPROFILER_THREAD_ENDED;
    }
    if (!sampler) {
        AaShellPrint("signal %d cannot be used for sampling\r\n", settings.signal);
        return AACPUPROFILER_NO_REPORT;
    }
    AaShellPrint("pid=%d threadName=%s processName=%s iteration=%u sampling=%u [us]\n", thread, name.c_str(),
                 process.c_str(), settings.samples, settings.intervalUs);
    Profile profile{.start = time(nullptr)};
    const Ticks before = getTicks(thread);
    profile.stacks = sampler.sample(thread);
    const Ticks after = getTicks(thread);
    const double elapsed = double(after.moment - before.moment) * double(sysconf(_SC_CLK_TCK)) / aaSecond;
    const auto share = [&](unsigned long from, unsigned long to) {
        return to > from ? float(double(to - from) / elapsed) : 0;
    };
    profile.user = share(before.user, after.user);
    profile.sys = share(before.sys, after.sys);
    const std::string fileName = aaFormat("cpu_profiler_%s_%s_%d_%ld.log", process.c_str(),
                                          aaPortableName(name).c_str(), thread, long(time(nullptr)));
    return dumpReportToFile(settings, fileName, profile) ? AACPUPROFILER_OK : AACPUPROFILER_NO_REPORT;
}

int profileThreads(int id, const char* substr, const char* outputPath)
{
    static constinit std::mutex running;
    for (; !running.try_lock(); usleep(100'000)) // a run over all threads takes minutes
        if (!aaShellAskerWaits())
            return AACPUPROFILER_NO_REPORT;
    const std::lock_guard alone(running, std::adopt_lock);
    const Settings settings = loadConfig(outputPath);
    Sampler sampler(settings);
    int result = id ? AACPUPROFILER_NO_SUCH_THREAD : AACPUPROFILER_OK;
    for (const Thread& thread : listThreadPidsInProcess()) {
        if (id ? thread.id != id : substr && thread.name.find(substr) == thread.name.npos)
            continue;
        if (!aaShellAskerWaits())
            break;
        AaShellPrint("cpuProfiler START (%s) for %d (%s)\r\n",
                     id       ? "pid"
                     : substr ? "substr"
                              : "all",
                     thread.id, thread.name.c_str());
        const int outcome = cpuThreadProfiler(settings, sampler, thread.id);
        if (outcome == AACPUPROFILER_OK && !outputPath)
            registerToSnapshot();
        if (id || outcome == AACPUPROFILER_NO_REPORT) // if all threads are sampled, some may end meanwhile
            result = outcome;
    }
    return result;
}
} // namespace

int AaCpuProfiler(int threadId, const char* substr, const char* outputPath)
{
    const auto shown = [](const char* text) { return text ? text : "<null>"; };
    AaShellPrint("cpuProfiler IN pid=%d, substr=%s, outputPath=%s\r\n", threadId, shown(substr),
                 shown(outputPath));
    const int result = profileThreads(threadId, substr, outputPath);
    AaShellPrint("cpuProfiler OUT pid=%d, substr=%s, outputPath=%s\r\n", threadId, shown(substr),
                 shown(outputPath));
    return result;
}

void AaCpuProfilerListThreads()
{
    AaShellPrint("TID;thread name\r\n");
    for (const Thread& thread : listThreadPidsInProcess())
        AaShellPrint("%d;%s\r\n", thread.id, thread.name.c_str());
}

} // namespace aaCpuProfiler

int AaCpuProfilerCollectTrace(int threadId, const char* outputPath)
{
    return aaCpuProfiler::AaCpuProfiler(threadId, nullptr, outputPath);
}
