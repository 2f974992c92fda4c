#pragma once
#include "AaNodeLock.h"

// If a former program of this process still holds the lock, marks its thread as ended. After exec(), the
// process keeps its id and start time, so the lock would seem to be held until the new program ends. Call at
// program start, before the lock is used.
void aaDisownNodeLock(AaNodeLockHolder& holder);
