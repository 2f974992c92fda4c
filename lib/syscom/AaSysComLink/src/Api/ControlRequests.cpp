// The calls that any EU of the node makes: a request to the internal control EU, and its answer.
#include "AaSysComInternal.h"
#include "AaSysComLightLogger.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComOwnAddress.h"
#include "Print.h"
#include <chrono>

namespace {

constexpr AaFeaturePrint requestPrint{0x3F0021}; // "AaSysComLink" of the second domain
constexpr std::chrono::microseconds patience(5'000'000);

// Other messages pass a filter too, so the answer is known by its id.
void* receiveOnly(u16 id)
{
    using Clock = std::chrono::steady_clock;
    const u16 filter[] = {1, id};
    const auto end = Clock::now() + patience;
    for (auto left = patience; left.count() > 0;
         left = std::chrono::duration_cast<std::chrono::microseconds>(end - Clock::now())) {
        void* message = AaSysComMsgReceiveSelective(u32(left.count()), filter);
        if (message && aaMsg::id(message) == id)
            return message;
        if (message)
            AaSysComMsgDestroy(&message);
    }
    return nullptr;
}

// Asks and waits for the answer, whose payload goes to answer. False when none came, or a shorter one.
template <class Payload>
bool ask(const char* function, u16 id, const Payload& payload, void* answer = nullptr, u32 answerSize = 0)
{
    void* request = AaSysComMsgCreate(id, sizeof payload,
                                      AaSysComSicadGet(AASYSCOM_INTERNAL_CONTROL_CPID, AASYSCOM_NODE_LOCAL));
    if (!request)
        return false;
    std::memcpy(aaMsg::payload(request), &payload, sizeof payload);
    const AaSysComOwnAddress own;
    if (!own) {
        requestPrint.err("%s: Cpid registration failed", function);
        AaSysComMsgDestroy(&request);
        return false;
    }
    AaSysComMsgSendS(&request, own.sicad());
    void* response = receiveOnly(u16(id + 1));
    const bool isWhole = response && aaMsg::payloadSize(response) >= answerSize;
    if (isWhole && answerSize)
        std::memcpy(answer, aaMsg::payload(response), answerSize);
    if (response)
        AaSysComMsgDestroy(&response);
    else
        requestPrint.wrn("%s: Message receive timed out", function);
    return isWhole;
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
    SAaSysComLinkSocketStatsResp answer;
    if (!ask(__func__, AASYSCOM_LINK_SOCKET_STATS_REQ_MSG, nodeId, &answer, sizeof answer))
        return 0;
    if (answer.found && stats)
        *stats = answer.stats;
    return answer.found;
}
