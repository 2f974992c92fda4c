// The load of the node and of each core, from the differences of the kernel's tick counters.
#pragma once
#include "Common.h"
#include <optional>
#include <vector>

namespace aaSysInfo {

// Percent of one core; all -1 for a core that is offline.
struct CpuUsageData {
    float idle = -1, user = -1, system = -1, nice = -1, iowait = -1, irq = -1, softirq = -1;
};

struct CpuLoad {
    enum { invalid, firstMeasurement, valid } state = invalid;
    float total = 0, normal = 0; // percent of the node; normal leaves niced time out
    std::vector<CpuUsageData> usage;

    std::string row(bool withMicroseconds) const;
};

class CpuHandler {
public:
    explicit CpuHandler(std::string path = "/proc/stat");
    u32 getNumberOfCores() const { return cores_; }
    std::string header() const;
    // The load since the last successful call.
    CpuLoad getCpuLoad(u64 now = aaNow());

private:
    struct ProcStatCpu {
        bool valid = false;
        ull user = 0, nice = 0, system = 0, idle = 0, iowait = 0, irq = 0, softirq = 0;
    };
    using Sample = std::vector<ProcStatCpu>; // the node, then the cores

    Sample parseProcStat() const; // empty on failure
    bool parseLine(const std::string& line, Sample& sample) const;

    // cores_ counts all numbers up to the highest, online_ only the cores that are online. Some numbers are
    // missing if hyper-threading is off.
    u32 cores_ = 0, online_ = 0;
    std::string path_;
    Sample previous_;
    u64 previousTime_ = 0;
};

} // namespace aaSysInfo
