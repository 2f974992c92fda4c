// Routes of the IP gateway and the kernel gateway.
#include "AaConfigTag.h"
#include "AaDescriptor.h"
#include "AaSysComAsk.h"
#include "AaSysComGw.h"
#include "AaSysComGwUtils.h"
#include "AaSysComMsg.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Definitions.h"
#include "Print.h"
#include "Triggers.h"
#include <sys/socket.h>

namespace AaRouteCfg {

namespace {

constexpr u32 patienceUs = 5'000'000;

struct Tail { // SCTP uses only the first word
    AaSysComGwRegTcpParameters tcp{EAaSysComGwTcpType_Server, offsetof(SAaSysComMsgHeader, length),
                                   sizeof(u16)};
    AaSysComGwRegTcpSupervisionParameters keepAlive{};
};
static_assert(sizeof(Tail) == 32);

struct Route {
    AaSysComGwRegReqExt request;
    Tail tail;
    TAaSysComCpid gwCpid;
};

// "10.0.0.1:4100" or "[fd00::1]:4100". Any other text gives an endpoint that the gateway refuses.
SAaSysComGwIpAddressExt aaSysComRouteCfg_parseIpPort(const std::string& text)
{
    SAaSysComGwIpAddressExt endpoint{};
    const bool isIPv6 = text.find('[') != text.npos && text.find(']') != text.npos;
    const size_t colon = text.rfind(':');
    if (isIPv6 && !AaSysComGwIsIPv6Enabled()) {
        print.wrn("%s: IPv6 not enabled", __func__);
    } else if (colon != text.npos) {
        std::string address = text.substr(0, colon);
        address.erase(0, address.find_first_not_of(" ["));
        address.erase(address.find_last_not_of(" ]") + 1);
        aaCopyText(endpoint.address, address.c_str());
        endpoint.port = numberOf(text.substr(colon + 1));
        endpoint.ipVersion = isIPv6 ? EAaSysComGwIpVer_IPv6 : EAaSysComGwIpVer_IPv4;
    }
    print.in(__func__).dbg("%s : %u [%u]", endpoint.address, endpoint.port, u32(endpoint.ipVersion));
    return endpoint;
}

Route routeOf(Element element)
{
    Route route{{element.number("lsic"), element.number("rsic"),
                 aaSysComRouteCfg_parseIpPort(*element.attribute("lip")),
                 aaSysComRouteCfg_parseIpPort(*element.attribute("rip")),
                 EAaSysComGwProtocol(element.number("proto")),
                 ERetainMsgHeader(element.number("retain", ERetainMsgHeader_Yes)), element.number("msgid"),
                 element.number("rel", 1)},
                {},
                u16(element.number("gwCpid", AASYSCOM_GW_CPID))};
    AaSysComGwRegTcpParameters& tcp = route.tail.tcp;
    if (route.request.protocol == EAaSysComGwProtocol_TCP) {
        tcp = {EAaSysComGwTcpType(element.number("type", tcp.routeType)),
               element.number("szpos", tcp.msgSizePos), element.number("szlen", tcp.msgSizeLen),
               element.number("szform")};
        route.tail.keepAlive = {element.number("keepalive"), element.number("keepidle"),
                                element.number("keepintvl")};
        route.request.protocolDataLen = sizeof route.tail;
    } else if (route.request.protocol == EAaSysComGwProtocol_SCTP) {
        route.request.protocolDataLen = sizeof tcp.routeType;
    }
    return route;
}

// Waits until the gateway exists. The files are read while the node starts, and the kernel gateway starts
// late. The time limit only begins when the node has started.
void awaitGateway(TAaSysComCpid cpid)
{
    constexpr u32 pauseMs = 10;
    for (u32 waitedMs = 0; !AaSysComUserQueryEuid(cpid) && waitedMs < patienceUs / 1000;) {
        AaSysTimeSleep(pauseMs, EAaSysTimeScale_Milliseconds);
        if (AaConfigTagIsSet(aaTagQoxOnline))
            waitedMs += pauseMs;
    }
}

// Returns the gateway's answer. The route id is 0 on failure.
AaSysComGwRegRespExt aaSysComRouteCfg_registerRouteExt(const Route& route)
{
    awaitGateway(route.gwCpid);
    const u32 tailSize = route.request.protocolDataLen;
    AaMessage request = AaMessage::create(AASYSCOM_GW_REG_EXT_REQ_MSG, sizeof route.request + tailSize,
                                          aaSysComAddress(route.gwCpid, AASYSCOM_NODE_LOCAL));
    if (!request) {
        print.wrn("%s: route req msg creation failed", __func__);
        return {};
    }
    aaStore(request.payload(), route.request);
    std::memcpy(request.payload() + offsetof(AaSysComGwRegReqExt, protocolData), &route.tail, tailSize);
    const AaMessage reply = aaAsk(std::move(request), patienceUs);
    if (!reply)
        print.wrn("%s: route reply not received", __func__);
    return reply.as<AaSysComGwRegRespExt>();
}

// Returns true if the board does not have this valid address yet. Both gateways log every request that fails
// for this reason, but this check logs nothing.
bool isMissing(const SAaSysComGwIpAddressExt& local)
{
    using namespace AaSysComGw::Common;
    sockaddr_storage address{};
    if (Utils::convertIpAddressToBinary(local.ipVersion, local.address, 0, &address))
        return false;
    if (address.ss_family == AF_INET6 && !Utils::getIp6AddrScopeId(reinterpret_cast<sockaddr_in6*>(&address)))
        return true;
    const AaDescriptor probe(socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return bind(probe.get(), asSockaddr(address), lengthOf(address)) != 0;
}

// True if another process still uses the route's port. The two gateways report this with different statuses.
bool isPortTaken(const AaSysComGwRegRespExt& answer)
{
    return answer.status == EAaSysComGwStatus_SocketError ||
           answer.status == EAaSysComGwStatus_TransportError;
}

u32 AaSysComRouteCfgSocketThread(void* argument)
{
    constexpr u32 firstPause = 2, longestPause = 600; // seconds
    const auto& route = *static_cast<const Route*>(argument);
    AaSysComGwRegRespExt answer;
    u32 pause = firstPause;
    do {
        AaSysTimeSleep(pause, EAaSysTimeScale_Seconds);
        pause = std::min(2 * pause, longestPause);
        while (isMissing(route.request.localIp))
            AaSysTimeSleep(firstPause, EAaSysTimeScale_Seconds);
        answer = aaSysComRouteCfg_registerRouteExt(route);
    } while (isPortTaken(answer));
    if (answer.routeId)
        print.inf("%s: Route to 0x%08X registered with ID %d", __func__, route.request.remoteSicad,
                  int(answer.routeId));
    return 0;
}

void tryAgain(const Route& route)
{
    constexpr u32 stackSize = 4096, priority = 12;
    TAaProEuId euId;
    if (const u32 result = AaSysComEuCreateAndStart(&euId, "RouteCfgSocket", AaSysComRouteCfgSocketThread,
                                                    stackSize, priority, &route, sizeof route))
        print.err("%s: RouteCfgSocket thread creation failed (result %d)", __func__, int(result));
}

} // namespace

void aaSysComRouteCfg_createRoute(Element element, u32 triggerId)
{
    constexpr u8 liteProcessor = 0x12;
    if (element.lacks({"lsic", "rsic", "lip", "rip"}) || i32(element.number("proto")) <= 0)
        return;
    const Route route = routeOf(element);
    if (route.request.protocol == EAaSysComGwProtocol_UDPCP &&
        u8(aaSysComNid(route.request.remoteSicad)) == liteProcessor)
        print.wrn("Possibly invalid protocol UDPCP via SysComLite: remote SIC = 0x%08X",
                  route.request.remoteSicad);
    const auto registration = [route, name = element.text(), function = __func__] {
        const bool isEarly = isMissing(route.request.localIp); // the address may come during the request
        const AaSysComGwRegRespExt answer = aaSysComRouteCfg_registerRouteExt(route);
        if (answer.routeId)
            return print.inf("%s: Route '%s' registered with ID %d", function, name.c_str(),
                             int(answer.routeId));
        print.wrn("%s: Unable to register Route '%s'", function, name.c_str());
        if (isEarly || isPortTaken(answer))
            tryAgain(route);
    };
    if (triggerId)
        holdBack(triggerId, Kind::Route, registration);
    else
        registration();
}

} // namespace AaRouteCfg
