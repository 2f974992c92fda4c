// Wrong use of a statistics object: a report that leaves the caller running.
#pragma once
#include "AaError.h"

inline void complain(i32 code, const char* text, const char* file = __builtin_FILE(),
                     i32 line = __builtin_LINE())
{
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, code, nullptr, 0, text, file, line);
}
