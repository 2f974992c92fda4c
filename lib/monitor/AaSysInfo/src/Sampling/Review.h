// Lists of the node's processes or threads, with what they use. The lists belong to the callers; an entry
// leaves one when its process has ended or its pid is another's, and its sample file is closed then.
#pragma once
#include "Files/SampleFile.h"
#include "Sampling/Proc.h"

namespace aaSysInfo {

struct SharedData;

// Bytes, as of the discovery.
struct MemoryReviewInfo {
    u64 rss = 0, uss = 0, pss = 0;
};

// Percent of one core between the last two measurements; the first one counts all ticks so far.
struct CpuReviewInfo {
    void measure(const processesInfoSource::Stat& stat, u64 nowMilliseconds);

    float cpuUsage = 0, userCpuUsage = 0, systemCpuUsage = 0;
    float cpuUsageTotal = 0; // since its start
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
    // Moves on to the file of this period.
    void openFile(const char* prefix, const std::string& header, u32 sequenceNo, u64 periodSeconds);
    bool hasFile(u32 sequenceNo) const { return file && file->isAt(sequenceNo); }
};
using ReviewList = std::vector<ReviewInfo>;

class ProcessesInfo {
public:
    // The memory review leaves out the processes that measure themselves, when it is told where they stand,
    // and those that are smaller than the threshold when it finds them.
    explicit ProcessesInfo(const SharedData* sharedData = nullptr, u64 threshold = 0)
        : sharedData_(sharedData), threshold_(threshold)
    {
    }

    void reviewMemory(ReviewList& list, bool full) const;                  // full: looks for new ones too
    void reviewCPU(ReviewList& list, bool discover, bool perThread) const; // the busiest first

private:
    Stopwatch stopwatch_;
    const SharedData* sharedData_;
    u64 threshold_;
};

// A process's name as the kernel keeps it and as the lists show it.
std::string listedName(const std::string& name);

// One-off reviews of the whole node.
ReviewList processesByUss();
void measureCpu(ReviewList& list, bool perThread, u32 milliseconds);
void sortByUss(ReviewList& list);

} // namespace aaSysInfo
