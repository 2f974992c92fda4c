/*
 * Holds what the adapter's files share: the feature print, the wrapper library's name, the keys of
 * R&D parameters and the tracing modes with their printed names.
 */
#pragma once
#include "AaConfigRad.h"
#include "AaFeaturePrint.h"
#include "AaMemAdapter.h"
#include "AaTagNames.h"
#include <utility>

namespace aamemadapter {

constexpr AaFeaturePrint print{aaRadKey("AaMemAdapter")};

constexpr char wrapperLibrary[] = "libAaMemOsWrapper.so";
constexpr u32 tracingEnableKey = aaRadKey("AaMemAdapterHeapTracingEnable");
constexpr u32 quarantineLengthKey = aaRadKey("AaMemAdapterQuarantineListLength");
constexpr u32 radUndecided = 0xFFFFFFFF;

enum class Mode : u32 { AaMem = 0, Malloc = 1, MallocToFile = 2, Off };

constexpr const char* nameOf(Mode mode)
{
    // Every mode but the two malloc ones gives "aamem".
    return mode == Mode::Malloc ? "malloc" : mode == Mode::MallocToFile ? "mallocToFile" : "aamem";
}

} // namespace aamemadapter
