// The limits for overloads. Each value may be an attribute or a child element.
#pragma once
#include "Common.h"
#include <optional>
#include <vector>

namespace aaSysInfo {

constexpr char memoryQuotaFile[] = "/ram/SysinfoQuota.xml";

// Percent.
struct SystemMemoryQuota {
    u32 maxUsedSystemMemory = 100, maxUsedRam = 100, maxUsedRom = 100, maxUsedRpram = 100;
};

struct CpuClusterConfig {
    std::vector<u32> cores;
    float maxTotal = 0, maxNormal = 0; // percent; 0: no limit
    u32 samples = 1;
};

struct SystemCPUQuota {
    float maxUsedTotalCpu = 100, maxUsedNormalCpu = 100;
    std::vector<CpuClusterConfig> clusters;
    u32 samples = 100; // in a row above or below a limit, before an overload begins or ends
};

// The limit of a process or a directory.
struct NamedQuota {
    std::string name;
    u32 limit; // KiB
};

struct SystemQuota {
    SystemMemoryQuota memory;
    SystemCPUQuota cpu;
    std::vector<NamedQuota> processes, fs;
};

// Returns nothing if the file is missing or damaged, if it only sets core sets, or if an entry has no name. A
// value that is not a usable number is ignored.
std::optional<SystemQuota> parseSysInfoXml(const char* filePath);
std::optional<SystemQuota> parseQuotaText(const std::string& text);

} // namespace aaSysInfo
