// The state that the daemon's memory monitor shares with the measuring thread of every process.
//
// For a sample, the monitor increases sampleCount and calls ring(). Each thread then writes its own row and
// stores its PSS in its slot. The monitor's start and an order to stop also call ring(). So a thread reads
// bell, checks for all of these events, and only then waits for bell to change.
//
// mutexProcInfo protects the configuration and the taking and freeing of slots. No thread waits while holding
// it.
#pragma once
#include "Settings.h"
#include <cstddef>
#include <optional>
#include <pthread.h>
#include <vector>

namespace aaSysInfo {

constexpr char AASYSINFO_SHM_NAME[] = "AASYSINFO_SHM";

struct ProcessSlot {
    std::atomic<u32> pid; // 0: no process is measured here
    u32 evictedPid;       // lost the slot by a time-out, but may still write to it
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
    // NULL if all slots are taken.
    ProcessSlot* reserveSlot(u32 pid, const char* name);
    void releaseSlot(ProcessSlot& slot);
    // Stops measuring a process that hangs. The slot stays out of use until it is released.
    void evict(ProcessSlot& slot);
    void freeSlotsOfDeadProcesses();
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

// The configuration that the memory monitor uses. Until the monitor has accepted one, it is read from this
// process's tags and parameters. If the node has no memory monitor, these are the defaults.
MemoryConfigParams getSharedConfig();

bool isShuttingDown(); // the node or this process

} // namespace aaSysInfo
