// Where the daemon's memory monitor meets the measuring thread of every process.
//
// The monitor counts sampleCount up and rings; each thread then writes its own row and leaves its PSS in its
// slot. Whatever else a thread may be waiting for (the monitor's start, an order to stop) rings too, so a
// thread reads bell, looks at all of these, and only then waits for bell to change.
//
// mutexProcInfo guards taking and freeing slots, and the configuration. Nobody waits while holding it.
#pragma once
#include "Settings.h"
#include <cstddef>
#include <optional>
#include <pthread.h>
#include <vector>

namespace aaSysInfo {

constexpr char AASYSINFO_SHM_NAME[] = "AASYSINFO_SHM";

struct ProcessSlot {
    std::atomic<u32> pid; // 0: nobody is measured here
    u32 evictedPid;       // who lost the slot by a time-out, and may still write to it
    std::atomic<u64> pss; // KiB
    std::atomic<bool> isMeasuring;
    std::atomic<bool> stopEE;
    char eeName[15];
};
static_assert(sizeof(ProcessSlot) == 40 && offsetof(ProcessSlot, pss) == 8 &&
              offsetof(ProcessSlot, isMeasuring) == 16 && offsetof(ProcessSlot, eeName) == 18);

enum class MonitoringState : u32 { NotStarted = 0, Collecting = 1, Rejected = 2 };

struct ApplicationInfo {
    i32 pid;
    u64 pss; // KiB
    std::string name;
};

struct SharedData {
    u32 controlHeader = 123456789;
    std::atomic<u32> SequenceNo;
    union {
        pthread_mutex_t mutexProcInfo;
        u8 roomForMutex[80];
    };
    std::atomic<u32> bell;
    std::atomic<u32> sampleCount;
    u8 unused[40];
    ProcessSlot processSlots[100];
    std::atomic<MonitoringState> memoryMonitoringState;
    char runtimeLogFolder[256];
    alignas(u32) u8 memoryConfig[sizeof(MemoryConfigParams)];
    u32 controlFooter = 987654321;

    void ring();
    // NULL when all are taken.
    ProcessSlot* reserveSlot(u32 pid, const char* name);
    void releaseSlot(ProcessSlot& slot);
    // Stops measuring a process that hangs. The slot stays out of use until it is released.
    void evict(ProcessSlot& slot);
    void freeSlotsOfTheDead();
    bool isRegistered(i32 pid) const;
    std::vector<ApplicationInfo> applications();

    void setConfig(const MemoryConfigParams& config);
};
static_assert(sizeof(SharedData) == 4704 && offsetof(SharedData, mutexProcInfo) == 8 &&
              offsetof(SharedData, bell) == 88 && offsetof(SharedData, processSlots) == 136 &&
              offsetof(SharedData, memoryMonitoringState) == 4136 &&
              offsetof(SharedData, runtimeLogFolder) == 4140 && offsetof(SharedData, memoryConfig) == 4396 &&
              offsetof(SharedData, controlFooter) == 4700);

bool checkSharedObjectExist();
SharedData* createSharedObject();
SharedData* openSharedObject();
std::string getSharedObjectName();
void unmapSharedObject(SharedData* shared);
void removeSharedObject();

struct Unmap {
    void operator()(SharedData* shared) const { unmapSharedObject(shared); }
};
using SharedMapping = std::unique_ptr<SharedData, Unmap>;

// What the memory monitor works with; before it has accepted any, this process's view of tags and
// parameters. The defaults where the node has no memory monitor.
MemoryConfigParams getSharedConfig();

bool isShuttingDown(); // the node or this process

} // namespace aaSysInfo
