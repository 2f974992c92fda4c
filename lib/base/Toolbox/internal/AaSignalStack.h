// A thread's crash leaves a report only if the thread lets fatal signals through and has its own stack for
// signal handlers; after a stack overflow, its normal stack has no room for them.
#pragma once

// Gives the calling thread such a stack and unblocks the fatal signals. The stack lasts until the thread
// ends. May be called repeatedly.
void aaSignalStackSet();
