// What the listener EU needs of the file service.
#pragma once
#include "AaBase.h"
#include <atomic>

extern std::atomic<bool> aaFileMasterEe; // in the CE process

// The value of the R&D parameter that switches single stream operations to their traced forms: two bits each,
// 0 plain, 1 traced. 0, or 34 when a field is out of range; those before it are applied.
u32 AaFileStdio_ChangeNotif(u32 traceConfig);
