// Prints of the transport. None of them stands under a lock.
#pragma once
#include "AaLightPrint.h"
#include "AaSysComLightLogger.h"

namespace AaRtos {

constexpr AaLightPrint print{aaRadKey("AaRTOSApi")};

void printLine(u32 mode, const char* format, ...) AA_PRINTF(2, 3); // 0 log, 1 shell

// Debug lines on the way of a message stand behind this: one load while they are switched off.
extern const SFlagCacheInfo* debugFlag;
inline bool debugging()
{
    return debugFlag != nullptr &&
           __builtin_expect(__atomic_load_n(&debugFlag->state, __ATOMIC_RELAXED) & 2, 0);
}
} // namespace AaRtos
