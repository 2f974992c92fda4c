#pragma once
#include "AaSysComLightLogger.h"

namespace AaSysComLink {

constexpr u32 kernelLinkFeature = 0x3f0020; // an R&D parameter, as the next two
constexpr u32 bindToOwnNode = 0x3f001f;
constexpr u32 rxBufferSizeParameter = 0x3f0022;
constexpr auto Inf = EAaSysLogSeverityLevel_Inf;
constexpr auto Wrn = EAaSysLogSeverityLevel_Wrn;
constexpr auto Err = EAaSysLogSeverityLevel_Err;

// Notes a message that the kernel did not take, tells the error subscribers and destroys it.
void dropUnsent(void** message, i32 error);

} // namespace AaSysComLink
