// Prints of the file service, in all of its folders.
#pragma once
#include "AaConfigRad.h"
#include "AaResultPrint.h"
#include "AaFile.h"
#include <cerrno>
#include <cstring>

constexpr AaResultPrint print{{aaRadKey("AaFile")}};

constexpr const char* outcome(bool good)
{
    return good ? "SUCCESS" : "FAILED";
}
constexpr const char* truth(bool value)
{
    return value ? "GLO_TRUE" : "GLO_FALSE";
}
constexpr const char* verdict(bool value)
{
    return value ? "TRUE" : "FALSE";
}
constexpr const char* shown(const char* text)
{
    return text ? text : "(null)";
}
constexpr bool isEmpty(const char* text)
{
    return !text || !*text;
}

// The current errno and its text, for a print.
struct Failure {
    int error = errno;
    const char* reason = strerror(error);
};

// Prints the caller's call stack while the file service's debug prints are on.
inline void traceCallstack(const char* function)
{
    if (AaConfigRadGetValue(print.featureId))
        AaFilePrintCallstack(Dbg, print.featureId, function);
}

// Prints the end of a public call and returns its result, 0 or -1.
inline i32 conclude(const char* function, bool good)
{
    traceCallstack(function);
    print.dbg("%s() [EXIT]: %s", function, outcome(good));
    return good ? 0 : -1;
}
