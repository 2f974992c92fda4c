// Lines from other nodes. Call these functions with the service lock held.
#pragma once
#include "Service.h"

// Writes lines to all devices except back, which is the output that leads to their sender, if there is one.
// Otherwise two nodes could send each other the same line forever.
void aaSyslogWriteForeignLines(CSyslogService& service, const char* data, u32 length,
                               const aaSysLog::devices::Device* back);
// The same for a packet, which must not be larger than this node's packets.
void aaSyslogHandlePrintDump(CSyslogService& service, const char* data, u32 length, u32 sender,
                             const char* caller);
