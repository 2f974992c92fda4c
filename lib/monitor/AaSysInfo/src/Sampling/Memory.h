// The memory figures of the node and its processes, and their rows. All sizes are in KiB; a measurement that
// fails returns zeros.
#pragma once
#include "Common.h"

namespace aaSysInfo::memory {

struct SystemMemoryInfo {
    u64 uptime = 0; // seconds
    u64 memTotal = 0;
    u64 usedMemory = 0;
    u64 sUnreclaim = 0;
    u64 lowFree = 0;
    u64 lowTotal = 0;
};

struct VolumeSpace {
    u64 used = 0;
    u64 total = 0;
};

struct FileSystemMemory {
    VolumeSpace ram, rom, rpram;
};

struct InfoToMonitorSystemMemory {
    SystemMemoryInfo system;
    FileSystemMemory volumes;
    std::string row;
};

struct ProcessInfoSnapshot {
    u64 pss;
    std::string row;
};

std::string getSystemInfoHeader();
InfoToMonitorSystemMemory getSystemInfoSnapshot(bool withMicroseconds);

// For this process. Other processes cannot see its heap.
const std::string& getProcessName();
std::string getProcessInfoHeader();
ProcessInfoSnapshot getProcessInfoSnapshot(bool withMicroseconds);

// For any other process.
std::string getOtherProcessHeader(i32 pid);
ProcessInfoSnapshot getOtherProcessSnapshot(i32 pid);

} // namespace aaSysInfo::memory
