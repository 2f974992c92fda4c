// Mode mallocToFile: one line in a file for each allocation and each free.
#pragma once
#include "Trace/Records.h"
#include <optional>

namespace aamemadapter {

// These three are called under the tag lock. The name holds from the next opening on.
void setHeapLogName(const char* path);
void openHeapLog();
void closeHeapLog();

// A free has no size.
void logHeapEvent(Block block, std::optional<size_t> size);

} // namespace aamemadapter
