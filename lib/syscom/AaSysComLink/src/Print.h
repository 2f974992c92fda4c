#pragma once
#include "AaFeaturePrint.h"
#include "AaSysComLightLogger.h"

// A light-logger line of the UNIX-socket link: Debug, Info or Warning.
#define UDS_LOG(level, ...)                                                                                  \
    LightLoggerLog##level(AaSysComLink::udsPrint.featureId, __func__, nullptr, __VA_ARGS__)

namespace AaSysComLink {

constexpr AaFeaturePrint print{aaRadKey("AaSysComSocketLinkHandler")};
constexpr AaFeaturePrint udsPrint{aaRadKey("AaSysComUDSLinkHandler")};
constexpr u32 bindToOwnNode = aaRadKey("SysComSocketBindOwnNid");
constexpr u32 rxBufferSizeParameter = aaRadKey("AaSysComSocketLinkRxBufferSize");

// True for a receiver whose messages a link must not send.
bool wouldComeBack(u32 receiver);
// Notes a message that the kernel did not take, tells the error subscribers and destroys it.
void dropUnsent(void** message, i32 error);

} // namespace AaSysComLink
