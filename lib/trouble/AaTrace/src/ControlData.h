// The node's trace configuration in shared memory: the controller writes it, the monitors of all processes
// read it and count in it. No change takes more than one store that matters, so a holder of the lock that
// dies leaves nothing to repair.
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
    u32 address; // who configured it; 0: free
};
static_assert(sizeof(Client) == 612 && offsetof(Client, sequence) == 604);

// At most ten indications in a window, on the whole node.
struct Throttle {
    std::array<u64, 10> passed; // ticks
    u8 oldest;
    u64 window; // ticks; 0: no limit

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
    std::atomic<u32> traceActive; // some client is on
    union {
        pthread_mutex_t monParamsLock; // of all that is not atomic
        u8 lockRoom[56];
    };
    Throttle throttle;
    u32 maxPacketDumpSize;
};
static_assert(offsetof(ControlData, traceActive) == 3068 && offsetof(ControlData, throttle) == 3128 &&
              offsetof(ControlData, maxPacketDumpSize) == 3224);

inline constexpr char controlDataName[] = "AATRACE_SHM_CTRL_DATA";
// Never unmapped: threads send until the process is gone.
inline constinit std::atomic<ControlData*> controlData{nullptr};

} // namespace aaTrace
