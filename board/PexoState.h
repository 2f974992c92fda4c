// The folder in which the board keeps what outlives a process, and the counters that all processes read.
#pragma once
#include "pexo.h"
#include <atomic>
#include <map>
#include <string>
#include <sys/types.h>

namespace pexo {

std::string stateFile(const std::string& name);           // creates the folders above it
int readFile(const std::string& path, std::string& text); // 0 or -errno
int writeFile(const std::string& path, const std::string& text,
              mode_t newFile = 0644);                             // replaces it as a whole
int appendLine(const std::string& path, const std::string& line); // behind the time; old lines go

// Lines "key=value" of a file in the state folder.
using Values = std::map<std::string, std::string>;
Values readValues(const std::string& name);
int writeValues(const std::string& name, const Values& values);
int setValue(const std::string& name, const std::string& key, const std::string& value);

// Excludes the other threads and processes that change files of the board.
class Lock {
public:
    Lock();
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    int fd_;
};

// True where the node has its own mounts, so that changing system files reaches nobody else.
bool sealed();
std::string etc(const std::string& name); // a system file, or the state folder's stand-in for it

// Shared by all processes, readable in signal handlers.
struct Registers {
    std::atomic<u64> frameBase; // added to the frames since the machine started
    std::atomic<u64> lastPing;  // ns of CLOCK_MONOTONIC
    std::atomic<u32> watchdogPeriod;
    std::atomic<u32> autoReset;
};
const Registers& registers();
Registers* writableRegisters(); // NULL when they belong to another user

u64 monotonicNs();
void log(u32 level, const std::string& text);

} // namespace pexo
