// Prints of the transport. None of them stands under a lock.
#pragma once
#include "AaSysComLightLogger.h"
#include "AaSysLog.h"

namespace AaRtos {

constexpr u32 FeatureId = 0x1007D;

void logInf(const char* format, ...) AA_PRINTF(1, 2);
void logWrn(const char* format, ...) AA_PRINTF(1, 2);
void logErr(const char* format, ...) AA_PRINTF(1, 2);

// Debug lines on the way of a message are guarded by this: one load while they are switched off.
extern const SFlagCacheInfo* debugFlag;
inline bool debugging()
{
    return debugFlag != nullptr &&
           __builtin_expect(__atomic_load_n(&debugFlag->state, __ATOMIC_RELAXED) & 2, 0);
}
#define AA_RTOS_DEBUG(...)                                                                                   \
    (debugging() ? LightLoggerLogDebug(FeatureId, __func__, nullptr, __VA_ARGS__) : void())

} // namespace AaRtos
