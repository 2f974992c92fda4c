// The route functions: each builds a request in the calling thread and waits for its reply.
#include "AaSysComAsk.h"
#include "Common/Requests.h"
#include "Print.h"

using namespace AaSysComKernelGw;

namespace {

// Sends a payload of size bytes: the given bytes, followed by zeros.
template <class Reply>
std::optional<Reply> ask(const char* function, const char* step, const char* verb, TAaSysComMsgId id,
                         std::span<const std::byte> bytes, u32 size)
{
    constexpr u32 patienceUs = 1'000'000;
    const AaAsker asker;
    if (!asker)
        return std::nullopt;
    AaMessage request = AaMessage::create(id, size, controlThreadSicad);
    if (!request) {
        print.wrn("%s(): Failed to create request, id=%#x, kernelGwSicAddr=%#x.", step, id,
                  controlThreadSicad);
        return std::nullopt;
    }
    std::memcpy(request.payload(), bytes.data(), bytes.size());
    const AaMessage answer = asker.ask(std::move(request), patienceUs);
    if (answer.size() < sizeof(Reply)) {
        print.wrn("%s(): Failed to receive %#x message in %u us.", "receiveResp", id + 1, patienceUs);
        return std::nullopt;
    }
    const auto reply = answer.as<Reply>();
    print(reply.status ? Wrn : Inf, "%s(): %s to %s route, id=%#x, status=%d.", function,
          reply.status ? "Failed" : "Succeed", verb, reply.routeId, int(reply.status));
    return reply;
}

template <class Reply, class Request>
u32 add(const char* function, const char* step, TAaSysComMsgId id, const Request& request)
{
    if (!isValidRegistration(request))
        return 0;
    // A longer tail is refused anyway. The limit only prevents an overflow in the sums below.
    const u32 tail = std::min(request.protocolDataLen, aaSysComMaxPayload);
    const std::span bytes(reinterpret_cast<const std::byte*>(&request),
                          offsetof(Request, protocolData) + tail);
    return ask<Reply>(function, step, "add", id, bytes, sizeof request + tail).value_or(Reply{}).routeId;
}

} // namespace

u32 AaSysComKernelGwAddRouteExt(const char* remoteAddress, u32 remotePort, TAaSysComSicad remoteSicad,
                                const char* localAddress, u32 localPort, TAaSysComSicad localSicad,
                                ERetainMsgHeader retain, TAaSysComMsgId msgId, EAaSysComGwReliability rel,
                                EAaSysComGwProtocol protocol, EAaSysComGwIpVer ipVersion)
{
    if (!localAddress || !remoteAddress) {
        print.wrn("%s(): IP is nullptr, local=%p, remote=%p.", "validateRouteAddExtParams",
                  static_cast<const void*>(localAddress), static_cast<const void*>(remoteAddress));
        return 0;
    }
    AaSysComGwRegReqExt request{
        localSicad, remoteSicad, {{}, localPort, ipVersion}, {{}, remotePort, ipVersion}, protocol, retain,
        msgId,      rel};
    aaCopyText(request.localIp.address, localAddress);
    aaCopyText(request.remoteIp.address, remoteAddress);
    return add<AaSysComGwRegRespExt>(__func__, "sendRouteAddExtReq", AASYSCOM_GW_REG_EXT_REQ_MSG, request);
}

u32 AaSysComKernelGwAddRouteLpm(const AaSysComGwRegReqLpm* request)
{
    if (request)
        return add<AaSysComGwRegRespLpm>(__func__, "sendRouteAddLpmReq", AASYSCOM_GW_REG_LPM_REQ_MSG,
                                         *request);
    print.wrn("%s(): Registration LPM request is nullptr.", "validateRouteAddLpmParams");
    return 0;
}

bool AaSysComKernelGwRemoveRoute(u32 routeId)
{
    if (!isValidRouteId(routeId))
        return false;
    const auto reply =
        ask<AaSysComGwDeRegReply>(__func__, "sendRouteUnregisterReq", "remove", AASYSCOM_GW_DEREG_REQ_MSG,
                                  std::as_bytes(std::span(&routeId, 1)), sizeof routeId);
    return reply && !reply->status;
}
