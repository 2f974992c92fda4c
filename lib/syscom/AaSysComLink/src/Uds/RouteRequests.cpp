// Functions with which any EU of the node adds and removes routes, and the tag that enables them.
#include "AaConfigTag.h"
#include "AaSysComAsk.h"
#include "AaSysComMsg.h"
#include "Print.h"
#include "UDSRouter.h"
#include <atomic>

using namespace AaSysComLink;
using namespace AaSysComLink::Routing;

namespace {

enum class Switch { Unknown, Off, On };
std::atomic<Switch> udsRouting{Switch::Unknown};

void udsRoutingTagListener(const char* name, const void* value, u32 length)
{
    if (!name || length != sizeof(u32) || std::strcmp(name, AASYSCOM_CONFIG_TAG_SOCKETLINK_UDS_ROUTING) != 0)
        return udsPrint.in(__func__).wrn("Unexpected tag or value %s length=%u", name ? name : "", length);
    const bool isOn = aaLoad<u32>(value) != 0;
    udsRouting = isOn ? Switch::On : Switch::Off;
    udsPrint.in(__func__).inf("UDS routing is %s", isOn ? "enabled" : "disabled");
}

bool isUDSRoutingEnabled()
{
    if (const Switch known = udsRouting; known != Switch::Unknown)
        return known == Switch::On;
    // Don't store the value: applications have no observer that would notice a change.
    u32 value = 0;
    if (const EAaConfigRet status = AaConfigTagGetU32(AASYSCOM_CONFIG_TAG_SOCKETLINK_UDS_ROUTING, &value))
        udsPrint.in(__func__).wrn("Failed to get config tag, status=%i", int(status));
    return value != 0;
}

void warn(const char* function, const char* text)
{
    udsPrint.in(function).wrn("%s", text);
}

bool mayAsk(const char* function)
{
    const bool isEnabled = isUDSRoutingEnabled();
    if (!isEnabled)
        warn(function,
             "UDS routing not enable - set AASYSCOM_CONFIG_TAG_SOCKETLINK_UDS_ROUTING tag before calling "
             "this function.");
    return isEnabled;
}

template <class Response, class Request>
std::optional<Response> ask(const char* function, TAaSysComMsgId id, const Request& payload)
{
    constexpr u32 patienceUs = 5'000'000;
    AaMessage request =
        AaMessage::with(id, payload, aaSysComAddress(AASYSCOM_INTERNAL_CONTROL_CPID, AASYSCOM_NODE_LOCAL));
    const AaAsker asker;
    if (!request)
        warn(function, "Failed to create SysCom message.");
    else if (!asker)
        warn(function, "Cpid registration failed.");
    else if (const AaMessage response = asker.ask(std::move(request), patienceUs); !response)
        warn(function, "Message receive timed out.");
    else if (response.size() < sizeof(Response))
        warn(function, "Failed to get response message payload.");
    else
        return response.as<Response>();
    return {};
}

} // namespace

bool aaSysComUdsRoutingEnabled()
{
    return isUDSRoutingEnabled();
}

void aaSysComUdsWatchRoutingTag()
{
    if (const EAaConfigRet status =
            AaConfigTagRegister(AASYSCOM_CONFIG_TAG_SOCKETLINK_UDS_ROUTING, udsRoutingTagListener))
        udsPrint.in(__func__).wrn("Cannot register tag listener, status=%u", u32(status));
    else
        udsPrint.in(__func__).dbg("Tag listener registered");
}

u32 AaSysComUdsLinkAddRoute(const SAaSysComUdsLinkRouteRegReq* route, EAaSysComUdsLinkStatus* status)
{
    EAaSysComUdsLinkStatus unwanted;
    EAaSysComUdsLinkStatus& outcome = status ? *status : unwanted;
    outcome = EAaSysComUdsLinkStatus_NoAnswer;
    if (!mayAsk(__func__))
        return 0;
    if (!Utils::checkUdsRouteRegParam(route)) {
        udsPrint.in(__func__).wrn("Input parameters are not correct.");
        outcome = EAaSysComUdsLinkStatus_InvalidParam;
        return 0;
    }
    const auto response =
        ask<SAaSysComUdsLinkRouteRegResp>(__func__, AASYSCOM_UDS_LINK_ROUTE_REG_REQ_MSG, *route);
    if (!response)
        return 0;
    outcome = EAaSysComUdsLinkStatus(response->status);
    if (outcome != EAaSysComUdsLinkStatus_Ok || !response->routeId) {
        udsPrint.in(__func__).wrn("UDS route towards 0x%08x(%u) via 0x%08x not added, id=%u, status=%u",
                                  route->remoteSicAddr, route->remoteSicValidBits, route->peerSicAddr, 0u,
                                  response->status);
        return 0;
    }
    udsPrint.in(__func__).inf("UDS route towards 0x%08x(%u) via 0x%08x added, id=%u, status=%u",
                              route->remoteSicAddr, route->remoteSicValidBits, route->peerSicAddr,
                              response->routeId, response->status);
    return response->routeId;
}

EAaSysComUdsLinkStatus AaSysComUdsLinkRemoveRoute(u32 routeId)
{
    if (!mayAsk(__func__))
        return EAaSysComUdsLinkStatus_Failed;
    if (!Utils::checkUdsRouteDeregParam(routeId)) {
        udsPrint.in(__func__).wrn("Input parameter is not correct.");
        return EAaSysComUdsLinkStatus_Failed;
    }
    const auto response =
        ask<SAaSysComUdsLinkRouteDeregResp>(__func__, AASYSCOM_UDS_LINK_ROUTE_DEREG_REQ_MSG, routeId);
    if (!response)
        return EAaSysComUdsLinkStatus_Failed;
    if (response->status == EAaSysComUdsLinkStatus_Ok)
        udsPrint.in(__func__).inf("UDS route id=%u removed", response->routeId);
    else
        udsPrint.in(__func__).wrn("UDS route id=%u not removed, status=%d", response->routeId,
                                  int(response->status));
    return EAaSysComUdsLinkStatus(response->status);
}
