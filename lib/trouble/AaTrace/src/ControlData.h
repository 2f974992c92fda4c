// The node's trace configuration in shared memory. The controller writes it; the monitors of all processes
// read it and update its counters. Each change takes effect with one store, so nothing needs repair if a
// process dies with the lock held.
#pragma once
#include "Filter.h"
#include <array>
#include <atomic>
#include <pthread.h>

namespace aaTrace {

constexpr u32 remoteClients = 4, radClient = 4, allClients = 5;

struct ClientSettings {
    u32 mode = EAaTraceMode_Off;
    u32 format = EAaTraceFormat_None;
    u32 target = 0;
};

struct Client {
    ClientSettings settings;
    Filter filter;
    u32 sequence;
    u32 address; // the client that configured it; 0: free
};
static_assert(sizeof(Client) == 612 && offsetof(Client, sequence) == 604);

// Limits the node to ten indications in a window.
struct Throttle {
    std::array<u64, 10> passed; // times in ticks
    u8 oldest;
    u64 window; // in ticks; 0: no limit

    bool admit(u64 now)
    {
        u64& place = passed[oldest];
        if (place && now - place <= window)
            return false;
        place = now;
        oldest = u8((oldest + 1) % passed.size());
        return true;
    }
};

struct ControlData {
    Client clients[allClients];
    u32 swConfUsed;
    std::atomic<u32> tracingMode;
    std::atomic<u32> traceActive; // 1 if any client is on
    union {
        pthread_mutex_t monParamsLock; // guards everything that isn't atomic
        u8 lockRoom[56];
    };
    Throttle throttle;
    u32 maxPacketDumpSize;
};
static_assert(offsetof(ControlData, traceActive) == 3068 && offsetof(ControlData, throttle) == 3128 &&
              offsetof(ControlData, maxPacketDumpSize) == 3224);

inline constexpr char controlDataName[] = "AATRACE_SHM_CTRL_DATA";
// Never unmapped, because threads send messages until the process ends.
inline constinit std::atomic<ControlData*> controlData{nullptr};

} // namespace aaTrace
