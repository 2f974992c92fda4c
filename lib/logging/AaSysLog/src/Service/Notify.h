#pragma once
#include "AaBase.h"

struct CSyslogService;

// Before a domain's prints are taken out: the message that asks for its startup log may still be on its way.
void aaSyslogOpenStartupLog(CSyslogService& service, u32 domain);

// Given to every write to the device set: a startup log that has its size closes itself and is compressed.
void aaSyslogDeviceNotify(void* service, const char* deviceName, u32 domain, u32 closedItself);
