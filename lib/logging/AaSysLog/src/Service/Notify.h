#pragma once
#include "AaBase.h"

struct CSyslogService;

// Call before taking out a domain's prints: the message that asks for its startup log may still be on its
// way.
void aaSyslogOpenStartupLog(CSyslogService& service, u32 domain);

// The callback of every write to the device set. When a startup log has its full size and closes itself, it
// is compressed.
void aaSyslogDeviceNotify(void* service, const char* deviceName, u32 domain, u32 closedItself);
