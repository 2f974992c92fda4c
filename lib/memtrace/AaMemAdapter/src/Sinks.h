#pragma once
#include "AaMemAdapter.h"

namespace aamemadapter {

using Sink = SAaMemAdapterDumpConfig;

Sink logSink(); // ready without open()
Sink fileSink(const char* path, bool append);

// Writes the load addresses of the libraries, at the start of a dump. Backtraces are useless without them.
void AaMemAdapter_Helpers_DumpDynLibInfo(Sink& sink);
bool AaMemAdapter_Helpers_IsDynLibMapped(const char* fileName);

} // namespace aamemadapter
