// Prints of the transport. None of them stands under a lock.
#pragma once
#include "AaFeaturePrint.h"
#include "AaSysComLightLogger.h"

namespace AaRtos {

constexpr AaFeaturePrint print{aaRadKey("AaRTOSApi")};

// Debug lines on the way of a message are guarded by this: one load while they are switched off.
extern const SFlagCacheInfo* debugFlag;
inline bool debugging()
{
    return debugFlag != nullptr &&
           __builtin_expect(__atomic_load_n(&debugFlag->state, __ATOMIC_RELAXED) & 2, 0);
}
#define AA_RTOS_DEBUG(...)                                                                                   \
    (debugging() ? LightLoggerLogDebug(print.featureId, __func__, nullptr, __VA_ARGS__) : void())

} // namespace AaRtos
