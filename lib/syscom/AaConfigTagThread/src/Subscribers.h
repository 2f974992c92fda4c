// The processes that the node's master tells about public tags. Touched by its tag thread alone.
#pragma once
#include "AaBase.h"

// Sends the subscriber all public tags, unless it knows them, and then the message that it has them all.
void aaTagSubscribe(u32 address);
void aaTagUnsubscribe(u32 address);

// Pass a notification on, also back to its sender.
void aaTagForwardSet(void* message, const char* tagName);
void aaTagForwardDelete(void* message, const char* tagName);

// Tells who reads again what it has missed. Gives the microseconds until it has to be called again.
u32 aaTagSendMissed();
