// The processes to which the node's master sends public tags. Only its tag thread uses these functions.
#pragma once
#include "AaBase.h"

// Sends all public tags to the subscriber, unless it has them, and then a message that these were all.
void aaTagSubscribe(u32 address);
void aaTagUnsubscribe(u32 address);

// Forward a notification to all subscribers, also to its sender.
void aaTagForwardSet(void* message, const char* tagName);
void aaTagForwardDelete(void* message, const char* tagName);

// Sends missed tags to subscribers that read again. Returns the microseconds until the next call.
u32 aaTagSendMissed();
