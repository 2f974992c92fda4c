// No feature has a ring buffer until that part of the logging service is there.
#include "AaSysLog.h"
#include "FeatureBuffers.h"

#define WEAK __attribute__((weak))

WEAK std::atomic<u32> aaFeatureBufferCount{0};
WEAK void AaSysLogAddPrintToFeatureRingBuffer(u32, u32, const char*, va_list) {}
WEAK u32 AaSysLogRegisterRingBuffer(u32, u32, u32, TAaSysLogErrorCallback)
{
    return 2;
}
WEAK u32 AaSysLogRegisterRingBufferAndAddToSnapshot(u32, u32, u32, u32, u32, const char*)
{
    return 2;
}
WEAK void AaSysLogUnRegisterRingBuffer(u32) {}
WEAK u32 AaSysLogDumpRingBufferToFile(u32, const char*)
{
    return 1;
}
WEAK u32 AaSysLogDumpRingBufferToLog(u32)
{
    return 1;
}
