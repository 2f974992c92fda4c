#pragma once
#include "AaConfigRad.h"
#include "AaFeaturePrint.h"
#include "AaFile.h"

constexpr AaFeaturePrint print{aaRadKey("AaFile")};

constexpr const char* outcome(bool good)
{
    return good ? "SUCCESS" : "FAILED";
}
constexpr const char* truth(bool value)
{
    return value ? "GLO_TRUE" : "GLO_FALSE";
}

// The caller's call stack, while the file service's debug prints are on.
inline void traceCallstack(const char* function)
{
    if (AaConfigRadGetValue(print.featureId))
        AaFilePrintCallstack(Dbg, print.featureId, function);
}
