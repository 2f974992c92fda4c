#pragma once
#include "AaLightPrint.h"

namespace AaSysComLink {

constexpr AaLightPrint print{aaRadKey("AaSysComSocketLinkHandler")};
constexpr AaLightPrint udsPrint{aaRadKey("AaSysComUDSLinkHandler")};
constexpr u32 bindToOwnNode = aaRadKey("SysComSocketBindOwnNid");
constexpr u32 rxBufferSizeParameter = aaRadKey("AaSysComSocketLinkRxBufferSize");

// True if a link must not send messages to this receiver, because they would come back.
bool wouldComeBack(u32 receiver);
// Records a message that the kernel did not accept, notifies the error subscribers and destroys the message.
void dropUnsent(void** message, i32 error);

} // namespace AaSysComLink
