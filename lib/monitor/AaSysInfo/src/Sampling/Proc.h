// What /proc tells of a process. One that ends while it is read gives zeros or nothing, never an error.
#pragma once
#include "Common.h"
#include <functional>
#include <optional>
#include <vector>

namespace aaSysInfo {

// Hands over the lines without their line feeds while take answers true. False when the file cannot be
// opened or read, and errno tells why.
bool forEachLine(const std::string& path, const std::function<bool(const std::string&)>& take);
// The number behind the label at the start of the line.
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
    u64 loadedCode = 0; // what is referenced of the first code mapping
    u64 codeSize = 0;   // of all code mappings
};

// The processes of the node, or the threads of one.
std::vector<i32> listIds(i32 pid = 0);
std::optional<Stat> getStat(i32 pid, i32 tid = 0);
u64 getRSS(i32 pid); // bytes
u64 getSysUptime();  // seconds
// The path of the executable; pid 0 is this process, here and below.
std::string getProcessName(i32 pid);
ProcessMemoryUsage getProcessMemory(i32 pid);

} // namespace processesInfoSource
} // namespace aaSysInfo
