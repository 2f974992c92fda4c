#pragma once
#include "AaMemAdapter.h"

namespace aamemadapter {

using Sink = SAaMemAdapterDumpConfig;

Sink logSink(); // ready without open()
Sink fileSink(const char* path, bool append);

// Writes the load addresses of the libraries, at the start of a dump. Backtraces are useless without them.
void dumpDynLibInfo(Sink& sink);
bool isLibraryMapped(const char* fileName);

} // namespace aamemadapter
