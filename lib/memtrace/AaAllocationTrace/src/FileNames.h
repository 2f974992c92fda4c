// The file names of a report. Programs share the dump directory, and one's name may be part of another's.
#pragma once
#include "AaBase.h"
#include <optional>
#include <string>
#include <string_view>
#include <unistd.h>

namespace aaallocationtrace {

enum EPoolType { EPoolType_Mmap, EPoolType_Glibc, EPoolType_UnmatchedFree };

// A raw file is <prefix><program>_<pool>_<seconds>_<microseconds>_<pid>.log, with .xz when compressed.
const char* rawPrefix(EPoolType type);
struct RawFileName {
    EPoolType type;
    u64 time; // microseconds since 1970
    u32 pid;  // several processes of a program may be traced at the same time
    bool isOwn() const { return pid == u32(getpid()); }
};
std::optional<RawFileName> readRawFileName(std::string_view name, std::string_view program);

struct ReportFile {
    const char* prefix;
    const char* suffix;
    std::string nameFor(std::string_view program) const { return prefix + std::string(program) + suffix; }
};
constexpr ReportFile summaryFile{"memory_allocation_trace_summary_", ".log.xz"};
constexpr ReportFile mapsFile{"maps_", ".xz"};
constexpr ReportFile leaksFile{"memory_allocation_trace_detectedLeaks_", ".log.xz"};
constexpr ReportFile historyFile{"memory_allocation_trace_allocationHistory_", ".log.xz"};
constexpr ReportFile zipReport{"memory_allocation_trace_", ".zip"};

// Returns whether the file belongs in the zip report of this process.
bool belongsToReport(std::string_view name, std::string_view program);

} // namespace aaallocationtrace
