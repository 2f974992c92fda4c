// A shared object whose memory comes with its first use. When shared memory is full a store into it ends the
// process, so its owner gets the memory behind a range before he writes there. CreateShmObj gets all at once.
#pragma once
#include "AaBase.h"
#include <cstddef>

i32 aaCreateSparseShmObj(const char* name, size_t size); // the caller's descriptor, or -1
