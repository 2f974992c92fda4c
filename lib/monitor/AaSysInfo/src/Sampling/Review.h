// Lists of the node's processes or threads, with what they use. The callers own the lists. An entry is
// removed, and its sample file closed, when its process has ended or another process has its pid.
#pragma once
#include "Files/SampleFile.h"
#include "Sampling/Proc.h"

namespace aaSysInfo {

struct SharedData;

// In bytes, measured when the process was found.
struct MemoryReviewInfo {
    u64 rss = 0, uss = 0, pss = 0;
};

// Percent of one core between the last two measurements. The first measurement counts all ticks so far.
struct CpuReviewInfo {
    void measure(const processesInfoSource::Stat& stat, u64 nowMilliseconds);

    float cpuUsage = 0, userCpuUsage = 0, systemCpuUsage = 0;
    float cpuUsageTotal = 0; // since the process started
    processesInfoSource::Ticks ticks;
    u64 measuredAt = 0;
};

struct ReviewInfo {
    i32 pid;
    i32 tid; // 0 for a process
    u64 start;
    // Letters and digits only. A thread's name is "PROCESS_PID_THREAD".
    std::string name, processName, threadName;
    MemoryReviewInfo memory;
    CpuReviewInfo cpu;
    std::unique_ptr<ExternalFileHandler> file;
    u64 offset = 0; // seconds into the period at which the file was opened

    u32 getCoreAffinity() const;
    const char* getSchedulingPolicies() const;
    // Closes the file of the previous period and opens one for this period.
    void openExternalFileHandler(const char* prefix, const std::string& header, u32 sequenceNo,
                                 u64 periodSeconds);
    bool hasFile(u32 sequenceNo) const { return file && file->isAt(sequenceNo); }
};
using ReviewList = std::vector<ReviewInfo>;

class ProcessesInfo {
public:
    // With sharedData, reviewMemory leaves out the processes that measure themselves. It only adds processes
    // that reach the threshold.
    explicit ProcessesInfo(const SharedData* sharedData = nullptr, u64 threshold = 0)
        : sharedData_(sharedData), threshold_(threshold)
    {
    }

    void reviewMemory(ReviewList& list, bool full) const;                  // full: also finds new ones
    void reviewCPU(ReviewList& list, bool discover, bool perThread) const; // sorts the busiest first

private:
    Stopwatch stopwatch_;
    const SharedData* sharedData_;
    u64 threshold_;
};

// Returns a process's name as the lists show it: cut by the kernel, then cleaned.
std::string listedName(const std::string& name);

// One-off reviews of the whole node.
ReviewList processesByUss();
void measureCpu(ReviewList& list, bool perThread, u32 milliseconds);
void sortByUss(ReviewList& list);

} // namespace aaSysInfo
