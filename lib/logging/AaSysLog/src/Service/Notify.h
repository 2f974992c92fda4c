#pragma once
#include "AaBase.h"

// Given to every write to the device set: a startup log that has its size closes itself and is compressed.
void aaSyslogDeviceNotify(void* service, const char* deviceName, u32 domain, u32 closedItself);
