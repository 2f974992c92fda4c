// Returns the calling thread's EU id without a function call, for code that runs for each message.
#pragma once
#include "AaPro.h"

extern constinit thread_local u32 aaOwnEuId; // 0 until it is first needed

inline TAaProEuId aaEuCurrent()
{
    const u32 id = aaOwnEuId;
    return __builtin_expect(id != 0, 1) ? id : AaProEuCurrent();
}

// Call after the process has changed its name: the cached name is read again.
void aaEeNameChanged();
