// Mode mallocToFile: one line in a file for each allocation and each free.
#pragma once
#include "Trace/Records.h"
#include <optional>

namespace aamemadapter {

// Call these three with the tag lock held. A new name is used from the next opening on.
void AaMemAdapter_TracePool_mallocToFile_SetDumpFileName(const char* path);
void AaMemAdapter_TracePool_mallocToFile_EntryHook();
void AaMemAdapter_TracePool_mallocToFile_ExitHook();

// For a free, size is empty.
void logHeapEvent(Block block, std::optional<size_t> size);

} // namespace aamemadapter
