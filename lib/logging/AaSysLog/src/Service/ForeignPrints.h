// Lines that other nodes have made. The service lock is held.
#pragma once
#include "Service.h"

// goesOn false: not to where this node sends its own lines.
void aaSyslogWriteForeignLines(CSyslogService& service, const char* data, u32 length, bool goesOn = true);
// The same for a packet that must not be larger than this node's.
void aaSyslogHandlePrintDump(CSyslogService& service, const char* data, u32 length, u32 sender,
                             const char* caller);
