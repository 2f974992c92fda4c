/*
 * Decides whether a route may be added, and prints the reason if not. isConflictInEntry() judges a
 * route by itself, while isConflictAlreadyExists() and isConflictOnEndpoints() compare it with one
 * existing route, whose id goes into the print. The small checks return true for a conflict, and
 * the public functions turn this into a status or pass it on. Nothing is stored between calls.
 */
#include "AaSysComGwValidator.h"
#include "Print.h"

// Prints and yields true, so it can stand last in a && chain: it runs only if the conditions
// before it hold. As a macro it lets __func__ name the check that refused.
#define REFUSE(...) (print.in(__func__).wrn(__VA_ARGS__), true)

namespace AaSysComCommon::RouteRules {

namespace {

using AaSysComGw::Common::Utils;

constexpr AaLightPrint print{aaRadKey("PrintAaSysComCommon")};

// The remote port always counts; only the local one can be ignored.
bool haveSameEndpoints(const RouteFields& a, const RouteFields& b, bool ignoreLocalPort = false)
{
    const auto isSameLocalIp = ignoreLocalPort ? Utils::compareIp : Utils::compareIpAndPort;
    return a.protocol == b.protocol && isSameLocalIp(&a.localIp, &b.localIp) &&
           Utils::compareIpAndPort(&a.remoteIp, &b.remoteIp);
}

// A field with all bits set is a wildcard: 0x1234FFFF and 0x12FF0034 have one, 0x12340034 has
// none.
bool hasWildcard(TAaSysComSicad sicad)
{
    return std::ranges::any_of(std::array{0x0000FFFFu, 0x00FF0000u, 0xFF000000u},
                               [=](u32 field) { return (sicad & field) == field; });
}

// Without the header, the route itself has to name both SICs in full. The remote one is judged by
// its number of valid bits, the local one by its fields.
bool isConflictUnspecifiedSic(const RouteFields& route)
{
    return !route.keepsHeader() && (route.remoteSicValidBits != sicBits || hasWildcard(route.localSicad)) &&
           REFUSE("Unspecified SIC without retaining syscom header, LSIC=%#x RSIC=%#x/%u. User shall provide "
                  "specific LSIC and RSIC on route entry that does not keep SIC header - wildcards are not "
                  "allowed, all bits must be valid.",
                  route.localSicad, route.remoteSicad, route.remoteSicValidBits);
}

bool isConflictTcpMsgSize(const AaSysComGwRegTcpParameters& tcp, bool keepsHeader)
{
    // A route that keeps the header must describe exactly the size field of that header, because
    // all three values are compared.
    const bool isHeaderField = tcp.msgSizePos == headerSizePos && tcp.msgSizeLen == headerSizeLen &&
                               tcp.msgSizeFormat == msgSizeBigEndian;
    // Without the header, a size field of 1, 2 or 4 bytes is accepted, so a length of 3 is
    // refused. For a transparent route the length does not matter, but the format is still checked
    // below.
    const bool isReadable = tcp.msgSizePos == AASYSCOM_GW_TCP_TRANSPARENT || tcp.msgSizeLen == sizeof(u8) ||
                            tcp.msgSizeLen == sizeof(u16) || tcp.msgSizeLen == sizeof(u32);
    return (tcp.msgSizeFormat > msgSizeLittleEndian || !(keepsHeader ? isHeaderField : isReadable)) &&
           REFUSE(
               "TCP message size conflict, msgSizePos=%u, msgSizeLen=%d msgSizeFormat=%d. User shall not add "
               "TCP route entry that retains SIC header without specifying message size position (%u), "
               "length (%d) and endianness (%d).",
               tcp.msgSizePos, int(tcp.msgSizeLen), int(tcp.msgSizeFormat), headerSizePos, int(headerSizeLen),
               int(msgSizeBigEndian));
}

bool isConflictTcpUnspecifiedRouteType(const AaSysComGwRegTcpParameters& tcp)
{
    return !isServerRouteType(tcp.routeType) && tcp.routeType != EAaSysComGwTcpType_Client &&
           REFUSE("TCP route type conflict, routeType=%d. User shall define TCP route type (client, server, "
                  "serverFirstConnected).",
                  int(tcp.routeType));
}

bool isConflictTcpUnspecifiedClientValidation(const AaSysComGwRegTcpParameters& tcp)
{
    // Compares by number, so a new enumerator above EClientValidation_IpOnly is refused until this
    // line is changed.
    return tcp.clientValidation > EClientValidation_IpOnly &&
           REFUSE("TCP route type conflict, clientValidation=%d. User shall define TCP client validation (ip "
                  "and "
                  "port, ip only).",
                  int(tcp.clientValidation));
}

// Two routes may share both endpoints only if both keep the header. Two routes without it conflict
// too, although their options are equal.
bool isConflictRetainHeader(const RouteFields& a, const RouteFields& b, u32 id)
{
    return !(a.keepsHeader() && b.keepsHeader()) && haveSameEndpoints(a, b) &&
           REFUSE(
               "Retain header conflict detected with %#x route, retainHdrA=%d retainHdrB=%d. User shall not "
               "add route entry, with the same PROTOCOL, LIP:LPORT and RIP:RPORT,with conflicting SIC header "
               "option (Yes/No, No/Yes or No/No).",
               id, int(a.retainMsgHeader), int(b.retainMsgHeader));
}

// True if two server routes on one local endpoint both accept any port of the same remote address.
bool isConflictTcpDynamicPort(const AaSysComGwRegTcpParameters& a, const AaSysComGwRegTcpParameters& b,
                              u32 id)
{
    // The addresses are not compared here: isConflictOnEndpoints() calls this only after the local
    // endpoints and the remote IPs have matched.
    const auto takesAnyPort = [](const AaSysComGwRegTcpParameters& tcp) {
        return tcp.routeType == EAaSysComGwTcpType_Server && tcp.clientValidation == EClientValidation_IpOnly;
    };
    return takesAnyPort(a) && takesAnyPort(b) &&
           REFUSE(
               "TCP dynamic port conflict detected with %#x route. User shall not add TCP server route entry "
               "with the same LIP:LPORT, RIP and IP validation only.",
               id);
}

// One local endpoint is either a server or a client.
bool isConflictTcpRouteType(const AaSysComGwRegTcpParameters& a, const AaSysComGwRegTcpParameters& b, u32 id)
{
    return isServerRouteType(a.routeType) != isServerRouteType(b.routeType) &&
           REFUSE("TCP route type conflict detected with %#x route, tcpRouteTypeA=%d tcpRouteTypeB=%d. User "
                  "shall not add TCP route entry with the same LIP:LPORT and different route type. It is not "
                  "clear if local peer should act as client or server.",
                  id, int(a.routeType), int(b.routeType));
}

} // namespace

std::optional<TcpParameters> getTcpParams(const RouteFields& route)
{
    const auto parameters = readTcpParameters(route.protocolData);
    // The caller learns of the failure from the empty optional, so the true from REFUSE is
    // discarded.
    if (!parameters)
        (void)REFUSE("Invalid length of protocol data, len=%u.", u32(route.protocolData.size()));
    return parameters;
}

EAaSysComGwStatus isConflictInEntry(const RouteFields& route)
{
    // Applies to every protocol, so it comes before the return for routes that are not TCP.
    if (isConflictUnspecifiedSic(route))
        return EAaSysComGwStatus_InvalidParameter;
    if (route.protocol != EAaSysComGwProtocol_TCP)
        return EAaSysComGwStatus_Ok;
    const auto tcp = getTcpParams(route);
    // The test of tcp must stay first, since the others dereference it. The chain stops at the
    // first conflict, so only one reason is printed.
    if (!tcp || isConflictTcpMsgSize(tcp->route, route.keepsHeader()) ||
        isConflictTcpUnspecifiedRouteType(tcp->route) || isConflictTcpUnspecifiedClientValidation(tcp->route))
        return EAaSysComGwStatus_InvalidParameter;
    return EAaSysComGwStatus_Ok;
}

// A duplicate has the same SICs, protocol and endpoints. Local ports may differ only if both
// routes accept any local port; if just one does, the ports must still match.
bool isConflictAlreadyExists(const RouteFields& route, const RouteFields& existing, u32 existingId)
{
    return route.localSicad == existing.localSicad && route.maskedRemoteSic() == existing.maskedRemoteSic() &&
           haveSameEndpoints(route, existing, route.anyLocalPort && existing.anyLocalPort) &&
           REFUSE("Route already registered as %#x route id, protocol=%d lsic=%#x rsic=%#x.", existingId,
                  int(route.protocol), route.localSicad, existing.remoteSicad);
}

EAaSysComGwStatus isConflictOnEndpoints(const RouteFields& route, const RouteFields& existing, u32 existingId)
{
    // Concerns all protocols; the rules after it are for two TCP routes.
    if (isConflictRetainHeader(route, existing, existingId))
        return EAaSysComGwStatus_RouteConflict;
    if (route.protocol != EAaSysComGwProtocol_TCP || existing.protocol != EAaSysComGwProtocol_TCP)
        return EAaSysComGwStatus_Ok;
    const auto a = getTcpParams(route), b = getTcpParams(existing);
    // Unreadable data in either route gives InternalError here, not InvalidParameter as in
    // isConflictInEntry().
    if (!a || !b)
        return EAaSysComGwStatus_InternalError;
    // The two remaining rules are about sharing one local endpoint, so a different IP or port ends
    // the check.
    if (!Utils::compareIpAndPort(&route.localIp, &existing.localIp))
        return EAaSysComGwStatus_Ok;
    // The remote ports are left out on purpose: two servers that check only the IP conflict even
    // if their routes name ports 4000 and 5000.
    if (Utils::compareIp(&route.remoteIp, &existing.remoteIp) &&
        isConflictTcpDynamicPort(a->route, b->route, existingId))
        return EAaSysComGwStatus_RouteConflict;
    // Reached whatever the remote addresses are: a client and a server on one local endpoint
    // conflict even with different peers.
    return isConflictTcpRouteType(a->route, b->route, existingId) ? EAaSysComGwStatus_InvalidParameter
                                                                  : EAaSysComGwStatus_Ok;
}

} // namespace AaSysComCommon::RouteRules
