// Lines that other nodes have made. The service lock is held.
#pragma once
#include "Service.h"

// back: the output that leads to where the lines came from, if there is one. Two nodes that send each other their
// lines would do so with each line for ever.
void aaSyslogWriteForeignLines(CSyslogService& service, const char* data, u32 length,
                               const aaSysLog::devices::Device* back);
// The same for a packet that must not be larger than this node's.
void aaSyslogHandlePrintDump(CSyslogService& service, const char* data, u32 length, u32 sender,
                             const char* caller);
