// Reads data about processes from /proc. If a process ends meanwhile, the result is zeros or empty, never an
// error.
#pragma once
#include "Common.h"
#include <functional>
#include <optional>
#include <vector>

namespace aaSysInfo {

// Passes each line, without its line feed, to take, until take returns false. Returns false and sets errno if
// the file cannot be opened or read.
bool forEachLine(const std::string& path, const std::function<bool(const std::string&)>& take);
// The number after the label, if the line begins with the label.
std::optional<u64> numberBehind(const std::string& line, std::string_view label);

namespace processesInfoSource {

struct Ticks {
    u64 utime = 0;
    u64 stime = 0;
};

struct Stat {
    std::string name;
    Ticks ticks;
    u64 start; // in ticks since boot
};

// KiB
struct ProcessMemoryUsage {
    u64 uss = 0;
    u64 pss = 0;
    u64 loadedCode = 0; // the referenced part of the first code mapping
    u64 codeSize = 0;   // of all code mappings
};

std::optional<Stat> getStat(i32 pid, i32 tid = 0);
u64 getRSS(i32 pid); // bytes
u64 getSysUptime();  // seconds
// The path of the executable. Here and below, pid 0 is this process.
std::string getProcessName(i32 pid);
ProcessMemoryUsage getProcessMemory(i32 pid);

} // namespace processesInfoSource
} // namespace aaSysInfo
