// The calling thread's EU id without a call, for code that runs on every message.
#pragma once
#include "AaPro.h"

extern constinit thread_local u32 aaOwnEuId; // 0 until first asked for

inline TAaProEuId aaEuCurrent()
{
    const u32 id = aaOwnEuId;
    return __builtin_expect(id != 0, 1) ? id : AaProEuCurrent();
}

// The process took another name: names told from now on are read anew.
void aaEeNameChanged();
