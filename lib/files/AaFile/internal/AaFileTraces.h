// Traces of single stream operations: for the listener EU that switches them, and for the log.
#pragma once
#include "AaFile.h"
#include <atomic>

extern std::atomic<bool> aaFileMasterEe; // in the CE process

// The value of the R&D parameter that switches single stream operations to their traced forms: two bits each,
// 0 plain, 1 traced. 0, or 34 when a field is out of range; those before it are applied.
u32 AaFileStdio_ChangeNotif(u32 traceConfig);
// For a stream that takes the log: the traces of its writes would be what it writes next, and so on for ever.
void aaFileLeaveUntraced(SAaFileStream* stream);
