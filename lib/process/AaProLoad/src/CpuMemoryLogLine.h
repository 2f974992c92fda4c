// Collects the samples of the supervisions and prints them together: one MCU_STATS line for many
// measurements.
#pragma once
#include "AaFeaturePrint.h"
#include "AaSysTime.h"
#include <mutex>
#include <string>
#include <vector>

struct MemoryLogData {
    u32 usedKb, freeKb;
    SAaTime time;
};
struct CpuLogData {
    u32 total, normal, irq; // percent
    SAaTime time;
};

class CpuMemoryLogLine {
public:
    CpuMemoryLogLine();
    void add(const MemoryLogData& sample);
    void add(const CpuLogData& sample);
    void print();
    std::string take(); // returns the line for all samples since the last call

    static CpuMemoryLogLine& instance();

private:
    void readEntriesPerLine(const char* failure);

    std::mutex lock_;
    std::vector<MemoryLogData> memory_;
    std::vector<CpuLogData> cpu_;
    u32 entriesPerLine_ = 12;
};

SAaTime localTimeOrZero();
