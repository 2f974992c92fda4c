// Error reports that name the place of the call. code is 0x10000 + n, as AaError.h has it.
#pragma once
#include "AaError.h"
#include <string_view>

constexpr const char* aaFileName(const char* path)
{
    return path + (std::string_view(path).rfind('/') + 1);
}

// Leaves the caller running.
inline void aaReport(i32 code, const char* text, const char* file = aaFileName(__builtin_FILE()),
                     i32 line = __builtin_LINE())
{
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, code, nullptr, 0, text, file, line);
}

// Ends the process.
[[noreturn]] inline void aaFail(i32 code, const char* text, const char* file = aaFileName(__builtin_FILE()),
                                i32 line = __builtin_LINE())
{
    AaErrorFatalExceptionRaise(code, nullptr, 0, text, file, line);
}
