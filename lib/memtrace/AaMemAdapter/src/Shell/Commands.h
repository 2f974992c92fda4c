#pragma once
#include "AaShellLines.h"
#include "Settings.h"
#include "Sinks.h"

namespace aamemadapter {

constexpr i32 commandDone = 0, commandFailed = -1;
inline constinit const AaShellLines shellLine{print};

i32 AaMemAdapterShellMemaCommand(i32 argc, char** argv);
i32 AaMemAdapterShellMtraceCommand(i32 argc, char** argv);

// The destinations of "mema -d". They print failures in the shell.
Sink shellSink();
Sink zipSink(const char* path);
Sink gzipSink(const char* path);

} // namespace aamemadapter
