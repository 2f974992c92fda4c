// The functions of the feature ring buffers that the print calls use.
#pragma once
#include "AaBase.h"
#include <atomic>
#include <cstdarg>

extern std::atomic<u32> aaFeatureBufferCount; // of this process

inline bool aaFeatureBuffersInUse()
{
    return aaFeatureBufferCount.load(std::memory_order_relaxed) != 0;
}
void AaSysLogAddPrintToFeatureRingBuffer(u32 severity, u32 featureId, const char* format, va_list arguments);
// Moves a buffer into the log, calls switchOver, which must not print, and removes the buffer. Threads that
// print for this feature meanwhile wait for the end. Returns false if there is no such buffer.
bool aaFeatureBufferReplaceByLog(u32 featureId, void (*switchOver)());
