// Prints of the transport. State.h lists the locks under which nothing may print.
#pragma once
#include "AaLightPrint.h"
#include "AaSysComLightLogger.h"

namespace AaRtos {

constexpr AaLightPrint print{aaRadKey("AaRTOSApi")};

void printLine(u32 mode, const char* format, ...) AA_PRINTF(2, 3); // 0 log, 1 shell

// Check this before a debug print in code that handles every message. It costs one load while the prints are
// off.
extern const SFlagCacheInfo* debugFlag;
inline bool debugging()
{
    return debugFlag != nullptr &&
           __builtin_expect(__atomic_load_n(&debugFlag->state, __ATOMIC_RELAXED) & 2, 0);
}
} // namespace AaRtos
