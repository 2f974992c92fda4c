// The calls that any EU of the node makes: a request to the internal control EU, and its answer.
#include "AaAssert.h"
#include "AaSysComInternal.h"
#include "AaSysComLightLogger.h"
#include "AaSysComLinkInternal.h"
#include <chrono>

namespace {

constexpr u32 requestFeature = 0x3f0021;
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

// The answer, or NULL.
template <class Payload>
void* ask(const char* function, u16 id, const Payload& payload)
{
    void* request = AaSysComMsgCreate(id, sizeof payload,
                                      AaSysComSicadGet(AASYSCOM_INTERNAL_CONTROL_CPID, AASYSCOM_NODE_LOCAL));
    if (!request)
        return nullptr;
    std::memcpy(aaMsg::payload(request), &payload, sizeof payload);
    AA_ASSERT(AaSysComMsgQueueCreate());
    const u16 cpid = AaSysComEuUserRegister(0);
    if (!cpid) {
        AaSysLogPrintE(EAaSysLogSeverityLevel_Err, requestFeature, "%s: Cpid registration failed", function);
        AaSysComMsgDestroy(&request);
        return nullptr;
    }
    const u16 ownNid = AaSysComGetOwnNid();
    AaSysComMsgSendS(&request, AaSysComSicadGet(cpid, ownNid ? ownNid : u16(AASYSCOM_NODE_LOCAL)));
    void* response = receiveOnly(u16(id + 1));
    if (!response)
        AaSysLogPrintE(EAaSysLogSeverityLevel_Wrn, requestFeature, "%s: Message receive timed out", function);
    AaSysComUserDeregister(cpid);
    return response;
}

} // namespace

void AaSysComLinkHopAdded(u32 linkId, TAaSysComSicad destination, u32 isBind)
{
    void* response =
        ask(__func__, AASYSCOM_LINK_HOP_ADDED_REQ_MSG, SAaSysComLinkHopAddedReq{linkId, destination, isBind});
    if (response)
        AaSysComMsgDestroy(&response);
}

void AaSysComLinkHopRemoved(u32 nodeId, u32 linkId)
{
    void* response =
        ask(__func__, AASYSCOM_LINK_HOP_REMOVED_REQ_MSG, SAaSysComLinkHopRemovedReq{nodeId, linkId});
    if (response)
        AaSysComMsgDestroy(&response);
}

u32 AaSysComLinkSendSocketStatsRequest(TAaSysComNid nodeId, SAaPEXOSysComSocketStats* stats)
{
    void* response = ask(__func__, AASYSCOM_LINK_SOCKET_STATS_REQ_MSG, nodeId);
    if (!response)
        return 0;
    SAaSysComLinkSocketStatsResp answer{};
    if (aaMsg::payloadSize(response) >= sizeof answer)
        std::memcpy(&answer, aaMsg::payload(response), sizeof answer);
    AaSysComMsgDestroy(&response);
    if (answer.found && stats)
        *stats = answer.stats;
    return answer.found;
}
