#pragma once
#include "AaNodeLock.h"

// Marks a lock held by a former program of this process as held by nobody alive. After exec(), the process
// keeps its id and start time, so such a lock would seem to be held until the new program ends. Call at
// program start, before the lock is used.
void aaDisownNodeLock(AaNodeLockHolder& holder);
