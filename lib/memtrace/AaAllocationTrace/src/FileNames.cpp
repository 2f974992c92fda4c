/*
 * Builds the names of raw files and takes them apart again. Parsing runs from the end of the name,
 * because a program's name may itself contain digits and underscores. What remains must equal a
 * known prefix exactly, which keeps "app" from claiming the files of "myapp".
 */
#include "FileNames.h"
#include <charconv>

namespace aaallocationtrace {
namespace {

bool cutEnd(std::string_view& name, std::string_view end)
{
    if (!name.ends_with(end))
        return false;
    name.remove_suffix(end.size());
    return true;
}

// Cuts a number and the underscore before it: "app_2_42" gives 42 and leaves "app_2". After a
// failure the name may already be shortened, so the caller must give up on it.
bool cutNumber(std::string_view& name, u64& number)
{
    // If the name is all digits, the search returns npos, and adding 1 wraps to 0. The missing
    // underscore then makes the cut fail.
    const std::string_view digits = name.substr(name.find_last_not_of("0123456789") + 1);
    std::from_chars(digits.begin(), digits.end(), number);
    return cutEnd(name, digits) && !digits.empty() && cutEnd(name, "_");
}

} // namespace

const char* rawPrefix(EPoolType type)
{
    return type == EPoolType_Mmap            ? "memory_allocation_trace_mmap_log_"
           : type == EPoolType_UnmatchedFree ? "memory_allocation_trace_free_log_"
                                             : "memory_allocation_trace_log_";
}

std::optional<RawFileName> readRawFileName(std::string_view name, std::string_view program)
{
    u64 pid = 0, microseconds = 0, seconds = 0, pool = 0;
    // The result is ignored because the ending is optional.
    cutEnd(name, ".xz");
    if (cutEnd(name, ".log") && cutNumber(name, pid) && cutNumber(name, microseconds) &&
        cutNumber(name, seconds) && cutNumber(name, pool) && cutEnd(name, program))
        for (EPoolType type : {EPoolType_Glibc, EPoolType_Mmap, EPoolType_UnmatchedFree})
            if (name == rawPrefix(type))
                return RawFileName{type, seconds * 1'000'000 + microseconds, u32(pid)};
    return {};
}

bool belongsToReport(std::string_view name, std::string_view program)
{
    for (const ReportFile& file : {summaryFile, mapsFile, leaksFile, historyFile})
        if (name == file.nameFor(program))
            return true;
    const auto raw = readRawFileName(name, program);
    return raw && raw->isOwn();
}

} // namespace aaallocationtrace
