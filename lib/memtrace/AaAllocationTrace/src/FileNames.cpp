#include "FileNames.h"

namespace aaallocationtrace {
namespace {

bool cutEnd(std::string_view& name, std::string_view end)
{
    if (!name.ends_with(end))
        return false;
    name.remove_suffix(end.size());
    return true;
}

bool cutNumber(std::string_view& name)
{
    const size_t digits = name.size() - (name.find_last_not_of("0123456789") + 1);
    name.remove_suffix(digits);
    return digits != 0 && cutEnd(name, "_");
}

} // namespace

const char* rawPrefix(PoolType type)
{
    return type == PoolType::Mmap            ? "memory_allocation_trace_mmap_log_"
           : type == PoolType::UnmatchedFree ? "memory_allocation_trace_free_log_"
                                             : "memory_allocation_trace_log_";
}

std::optional<PoolType> rawFileType(std::string_view name, std::string_view program)
{
    cutEnd(name, ".xz");
    if (cutEnd(name, ".log") && cutNumber(name) && cutNumber(name) && cutNumber(name) &&
        cutEnd(name, program))
        for (PoolType type : {PoolType::Glibc, PoolType::Mmap, PoolType::UnmatchedFree})
            if (name == rawPrefix(type))
                return type;
    return {};
}

bool belongsToReport(std::string_view name, std::string_view program)
{
    for (const ReportFile& file : {summaryFile, mapsFile, leaksFile, historyFile})
        if (name == file.nameFor(program))
            return true;
    return rawFileType(name, program).has_value();
}

} // namespace aaallocationtrace
