#pragma once
#include "AaMessage.h"
#include "AaServiceShutdown.h"
#include "Storage.h"
#include <atomic>

// Sent by the daemon's stop to the service's EU.
#define AASTARTUPTIME_PREPARE_SHUTDOWN_REQ_MSG 0x159B

namespace AaStartupTime {

constexpr char quotaTag[] = "qox.service.aastartuptime.checkpoints.max.runtime.quota";

inline std::atomic<bool> isAvailable = false; // in this process
inline AaStopOrder prepareOrder, stopOrder;

inline TAaSysComSicad serviceAddress()
{
    return AaSysComSicadGet(AASTARTUPTIME_CPID, AaSysComGetOwnNid());
}

inline AaMessage inOrder(AaMessage message)
{
    if (message)
        AaSysComMsgSetDeliveryOrderBit(message.get());
    return message;
}

u32 AaStartupTimeServiceThread(void* quotaBytes); // points to a u64

// Returns a copy of the stored checkpoints, or nothing on failure.
std::optional<std::vector<Checkpoint>> fetchCheckpoints();

} // namespace AaStartupTime
