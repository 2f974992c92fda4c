// The limits against which overloads are told. Each value may be an attribute or a child element.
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
    u32 samples = 100; // in a row on one side of a limit, before an overload begins or ends
};

// Of a process or a directory.
struct NamedQuota {
    std::string name;
    u32 limit; // KiB
};

struct SystemQuota {
    SystemMemoryQuota memory;
    SystemCPUQuota cpu;
    std::vector<NamedQuota> processes, fs;
};

// None for a file that is missing or damaged, sets nothing but core sets, or has an entry without a name. A
// value that is no usable number is passed over.
std::optional<SystemQuota> parseSysInfoXml(const char* filePath);
std::optional<SystemQuota> parseQuotaText(const std::string& text);

} // namespace aaSysInfo
