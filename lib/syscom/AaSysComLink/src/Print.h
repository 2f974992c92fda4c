#pragma once
#include "AaLightPrint.h"

namespace AaSysComLink {

constexpr AaLightPrint print{aaRadKey("AaSysComSocketLinkHandler")};
constexpr AaLightPrint udsPrint{aaRadKey("AaSysComUDSLinkHandler")};
constexpr u32 bindToOwnNode = aaRadKey("SysComSocketBindOwnNid");
constexpr u32 rxBufferSizeParameter = aaRadKey("AaSysComSocketLinkRxBufferSize");

// True for a receiver whose messages a link must not send.
bool wouldComeBack(u32 receiver);
// Notes a message that the kernel did not take, tells the error subscribers and destroys it.
void dropUnsent(void** message, i32 error);

} // namespace AaSysComLink
