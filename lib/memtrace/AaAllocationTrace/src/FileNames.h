// The files of a report. Several programs share the dump directory, and one's name may be part of another's.
#pragma once
#include "AaBase.h"
#include <optional>
#include <string>
#include <string_view>

namespace aaallocationtrace {

enum class PoolType { Mmap, Glibc, UnmatchedFree };

// A raw file is <prefix><program>_<pool>_<seconds>_<microseconds>.log, and .xz once it is compressed.
const char* rawPrefix(PoolType type);
struct RawFileName {
    PoolType type;
    u64 time; // microseconds since 1970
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

// Whether the file goes into the program's zip report.
bool belongsToReport(std::string_view name, std::string_view program);

} // namespace aaallocationtrace
