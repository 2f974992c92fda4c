/*
 * Gathers memory and CPU samples in two vectors behind one mutex and prints both as a single line
 * as soon as either is full. The two add() methods decide under the lock whether their vector is
 * full, but call print() after releasing it, because take() and readEntriesPerLine() lock the same
 * non-recursive mutex. Printing also reads the configured CPU entry count again, so a change takes
 * effect with the next line.
 */
#include "CpuMemoryLogLine.h"
#include "AaConfigRad.h"
#include "AaProPrint.h"
#include <algorithm>
#include <cstdio>

namespace {
constexpr u32 radEntriesPerLine = aaRadKey("AaProNumberOfCPUMeasurementsPerLogLine");
constexpr u32 maxEntriesPerLine = 24;
constexpr size_t memoryEntriesPerLine = 3;

std::string toText(const SAaTime& time)
{
    char text[48];
    snprintf(text, sizeof text, "[TS:%u:%02u.%03u]", time.minute, time.second, time.millisecond);
    return text;
}
std::string toText(const MemoryLogData& sample)
{
    return "(" + std::to_string(sample.usedKb) + "|" + std::to_string(sample.freeKb) + ")";
}
std::string toText(const CpuLogData& sample)
{
    return "(" + std::to_string(sample.total) + "|" + std::to_string(sample.normal) + "|" +
           std::to_string(sample.irq) + ")";
}

// Gives the time of the first sample only. Two memory samples starting at 5:07.042 become
// "[TS:5:07.042](100|200),(110|190)".
template <class Samples>
std::string toText(const Samples& samples)
{
    if (samples.empty())
        return "(NO_DATA)";
    std::string text = toText(samples.front().time);
    for (const auto& sample : samples)
        text += (&sample == &samples.front() ? "" : ",") + toText(sample);
    return text;
}
} // namespace

SAaTime localTimeOrZero()
{
    SAaTime time{};
    if (AaLocalTimeGet(&time) != EAaSysTimeRetVal_NoError)
        time = {};
    return time;
}

CpuMemoryLogLine& CpuMemoryLogLine::instance()
{
    // The object is never deleted, so threads that still log while the process exits don't meet a
    // destroyed one.
    static auto* const line = new CpuMemoryLogLine;
    return *line;
}

CpuMemoryLogLine::CpuMemoryLogLine()
{
    readEntriesPerLine(
        "CpuMemoryLogLine::CpuMemoryLogLine: Reading R&D Tag unsccessful, default value 12 will be used!");
}

void CpuMemoryLogLine::readEntriesPerLine(const char* failure)
{
    // Zero counts as unreadable and keeps the former count. Larger values are capped, so 30
    // becomes 24.
    const u32 value = AaConfigRadGetValue(radEntriesPerLine);
    if (value == 0) {
        ::print.err("%s", failure);
        return;
    }
    std::lock_guard<std::mutex> held(lock_);
    entriesPerLine_ = std::min(value, maxEntriesPerLine);
}

void CpuMemoryLogLine::add(const MemoryLogData& sample)
{
    bool complete;
    {
        std::lock_guard<std::mutex> held(lock_);
        memory_.push_back(sample);
        complete = memory_.size() >= memoryEntriesPerLine;
    }
    if (complete)
        print();
}

void CpuMemoryLogLine::add(const CpuLogData& sample)
{
    bool complete;
    {
        std::lock_guard<std::mutex> held(lock_);
        cpu_.push_back(sample);
        complete = cpu_.size() >= entriesPerLine_;
    }
    if (complete)
        print();
}

std::string CpuMemoryLogLine::take()
{
    std::lock_guard<std::mutex> held(lock_);
    // The text is built and the vectors are cleared under one lock, so no sample added in between
    // is lost.
    const std::string line =
        "MCU_STATS: Mem[kB](used|free): " + toText(memory_) + ", CPU Loads[%](tot|norm|irq): " + toText(cpu_);
    memory_.clear();
    cpu_.clear();
    return line;
}

void CpuMemoryLogLine::print()
{
    ::print.inf("%s", take().c_str());
    readEntriesPerLine("CpuMemoryLogLine::print: Reading R&D Tag unsccessful, value unchanged!");
}
