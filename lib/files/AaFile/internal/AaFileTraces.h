// Switches the traces of single stream operations on and off.
#pragma once
#include "AaFile.h"
#include <atomic>

extern std::atomic<bool> aaFileMasterEe; // true in the CE

// Applies the R&D parameter that switches the traces. It has two bits for each stream operation: 0 plain, 1
// traced. Returns 0. If there is another value, returns 34 and leaves this operation and all later ones
// unchanged.
u32 AaFileStdio_ChangeNotif(u32 traceConfig);
// Exempts a stream from traces. The log's own file needs this, because each trace would be written into it
// and cause the next one.
void aaFileLeaveUntraced(SAaFileStream* stream);
