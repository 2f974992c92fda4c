// Functions for any EU of the node: they send a request to the internal control EU and wait for the answer.
#include "AaSysComInternal.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComAsk.h"
#include "Print.h"

namespace {

constexpr AaFeaturePrint requestPrint{0x3F0021}; // two R&D parameters are called "AaSysComLink"
constexpr u32 patienceUs = 5'000'000;

template <class Payload>
AaMessage ask(const char* function, u16 id, const Payload& payload)
{
    const AaAsker asker;
    if (!asker) {
        requestPrint.err("%s: Cpid registration failed", function);
        return {};
    }
    const u32 control = aaSysComAddress(AASYSCOM_INTERNAL_CONTROL_CPID, AASYSCOM_NODE_LOCAL);
    AaMessage answer = asker.ask(AaMessage::with(id, payload, control), patienceUs);
    if (!answer)
        requestPrint.wrn("%s: Message receive timed out", function);
    return answer;
}

} // namespace

void AaSysComLinkHopAdded(u32 linkId, TAaSysComSicad destination, u32 isBind)
{
    ask(__func__, AASYSCOM_LINK_HOP_ADDED_REQ_MSG, SAaSysComLinkHopAddedReq{linkId, destination, isBind});
}

void AaSysComLinkHopRemoved(u32 nodeId, u32 linkId)
{
    ask(__func__, AASYSCOM_LINK_HOP_REMOVED_REQ_MSG, SAaSysComLinkHopRemovedReq{nodeId, linkId});
}

u32 AaSysComLinkSendSocketStatsRequest(TAaSysComNid nodeId, SAaPEXOSysComSocketStats* stats)
{
    const auto answer =
        ask(__func__, AASYSCOM_LINK_SOCKET_STATS_REQ_MSG, nodeId).as<SAaSysComLinkSocketStatsResp>();
    if (answer.found && stats)
        *stats = answer.stats;
    return answer.found;
}
