#pragma once
#include "AaMemAdapter.h"

namespace aamemadapter {

using Sink = SAaMemAdapterDumpConfig;

Sink logSink(); // needs no opening
Sink fileSink(const char* path, bool append);

// The section with which a dump begins: without the load addresses its backtraces mean nothing.
void dumpDynLibInfo(Sink& sink);
bool isLibraryMapped(const char* fileName);

} // namespace aamemadapter
