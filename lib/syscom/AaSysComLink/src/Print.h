#pragma once
#include "AaFeaturePrint.h"
#include "AaSysComLightLogger.h"

namespace AaSysComLink {

constexpr AaFeaturePrint print{aaRadKey("AaSysComSocketLinkHandler")};
constexpr u32 bindToOwnNode = aaRadKey("SysComSocketBindOwnNid");
constexpr u32 rxBufferSizeParameter = aaRadKey("AaSysComSocketLinkRxBufferSize");

// Notes a message that the kernel did not take, tells the error subscribers and destroys it.
void dropUnsent(void** message, i32 error);

} // namespace AaSysComLink
