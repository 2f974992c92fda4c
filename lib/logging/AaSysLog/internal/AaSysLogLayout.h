// Layouts that lie in shared memory, in the runtime files and in messages. Host byte order.
#pragma once
#include "AaSysLog.h"

struct SAaSysLogTime { // UTC
    u16 year;
    u8 month, day, hour, minute;
    u16 second;
    u32 microsecond;
};
static_assert(sizeof(SAaSysLogTime) == 12);
