// The board's state: files that outlive a process, and counters that all processes read.
#pragma once
#include "pexo.h"
#include <atomic>
#include <map>
#include <string>
#include <sys/types.h>

namespace pexo {

std::string stateFile(const std::string& name);           // its path; creates the folders above it
int readFile(const std::string& path, std::string& text); // 0 or -errno
// Replaces the file as a whole. newFile is the mode of a new file.
int writeFile(const std::string& path, const std::string& text, mode_t newFile = 0644);
// Appends the time and the line, and drops old lines.
int appendLine(const std::string& path, const std::string& line);

// Lines "key=value" of a file in the state folder.
struct Values : std::map<std::string, std::string> {
    using map::map;
    int error = 0; // -errno if the file exists but could not be read
};
Values readValues(const std::string& name);
int writeValues(const std::string& name, const Values& values); // fails if values could not be read
int setValue(const std::string& name, const std::string& key, const std::string& value);

// Held while a thread of any process changes the board's files.
class Lock {
public:
    Lock();
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    int fd_;
};

// Whether the node has its own /etc, so that it may change system files.
bool sealed();
std::string etc(const std::string& name); // the path of a system file, or of its copy in the state folder

// Shared by all processes, readable in signal handlers.
struct Registers {
    std::atomic<u64> frameBase; // added to the frames since the machine started
    std::atomic<u64> lastPing;  // ns of CLOCK_MONOTONIC
    std::atomic<u32> watchdogPeriod;
    std::atomic<u32> autoReset;
};
const Registers& registers();
Registers* writableRegisters(); // NULL if they belong to another user

u64 monotonicNs();
void log(u32 level, const std::string& text);

} // namespace pexo
