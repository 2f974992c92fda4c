// Error reports that contain the place of the call. Operators and tools rely on their codes.
#pragma once
#include "AaError.h"
#include <string_view>

// Each value is written out, so adding or removing a code does not shift the others. New codes
// must stay inside the range of AaErrorCodeRange.h, from 0x10000 to below 0x1005F.
enum AaReportCode : i32 {
    aaCodeMemCorrupted = 0x10003,
    aaCodeMemAdapter = 0x10004,
    aaCodeMemInvalid = 0x10005,
    aaCodeBrokerMessage = 0x10008,
    aaCodeBrokerSync = 0x10009,
    aaCodeBrokerPublication = 0x1000A,
    aaCodeBrokerInvalid = 0x1000B,
    aaCodeProBadUse = 0x1000D,
    aaCodeProNoMemory = 0x1000E,
    aaCodeProNoAnswer = 0x10010,
    aaCodeProReportedExit = 0x10011,
    aaCodeProCriticalExit = 0x10012,
    aaCodeSemInvalid = 0x10015,
    aaCodeSemNotCreated = 0x10016,
    aaCodeSemRecursionLimit = 0x10017,
    aaCodeSemNotOwner = 0x10018,
    aaCodeFileStart = 0x1001D,
    aaCodeFileCompression = 0x1001F,
    aaCodeTrblNoMemory = 0x10020,
    aaCodeTime = 0x10023,
    aaCodeWcdmaTimerPool = 0x1002D,
    aaCodeServiceStart = 0x10031,
    aaCodeMemPoolLimit = 0x10035,
    aaCodeCountInvalid = 0x10036,
    aaCodeCountNoMemory = 0x10037,
    aaCodeDurationInvalid = 0x1003A,
    aaCodeHistogramNoMemory = 0x10043,
    aaCodeMessagePoolEmpty = 0x10046,
    aaCodeSysComInvalid = 0x10047,
    aaCodeSysComRegistration = 0x10048,
    aaCodeTrace = 0x1004A,
    aaCodeLaunch = 0x1004B,
    aaCodeMessagePoolCorrupted = 0x1004C,
    aaCodeSysComUnsupported = 0x1004D,
    aaCodeSysComInvalidEu = 0x1004E,
    aaCodeLock = 0x10052,
    aaCodeUnlock = 0x10053,
    aaCodeStartup = 0x10059,
    aaCodeTransport = 0x1005A,
    aaCodeShmCreate = 0x1005B,
    aaCodeShmMap = 0x1005C,
};

// Returns a pointer into path, not a copy. For "a/b.cpp" rfind gives 1, so the result starts at
// index 2, "b.cpp". Without a slash, rfind gives npos, and npos + 1 wraps to 0, which keeps the
// whole name.
constexpr const char* aaFileName(const char* path)
{
    return path + (std::string_view(path).rfind('/') + 1);
}

// Makes a report and returns.
inline void aaReport(i32 code, const char* text, const char* file = aaFileName(__builtin_FILE()),
                     i32 line = __builtin_LINE())
{
    // The defaults for file and line are evaluated where aaReport is called, so they name the
    // caller's place. A wrapper must pass them on, or the report shows the wrapper.
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, code, nullptr, 0, text, file, line);
}

// Makes a report and ends the process.
[[noreturn]] inline void aaFail(i32 code, const char* text, const char* file = aaFileName(__builtin_FILE()),
                                i32 line = __builtin_LINE())
{
    // Does not return, so no code is needed after a call.
    AaErrorFatalExceptionRaise(code, nullptr, 0, text, file, line);
}
