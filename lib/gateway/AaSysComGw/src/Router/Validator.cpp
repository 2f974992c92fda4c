/*
 * Decides whether a new route may stand beside the existing ones. isConflict runs the inherited
 * check first and then looks for socket clashes with each stored route. isConflictAddr overrides a
 * hook of the base class and compares the SICs of two routes. The rules are predicates that write
 * their own warning when they match, so the order of the tests also decides which conflict is
 * logged.
 */
#include "Validator.h"
#include "Print.h"

namespace AaSysComGw {

namespace {

using Common::Utils;
using Route = CAaSysComGwRouteEntry;

bool isConflictRsic(const Route& entry, u32 id)
{
    // The caller has already found equal masked remote SICs. Only the new entry's header setting
    // counts here, not that of the existing route.
    if (!entry.keepsHeader())
        return false;
    print.in(__func__).wrn(
        "RSIC conflict detected with %#x route id, rsic=%#x. User shall not add route entry, that retains "
        "syscom header, with the same RSIC.",
        id, entry.maskedRemoteSic());
    return true;
}

bool isConflictLsicAndRsic(const Route& entry, const Route& existing, u32 id)
{
    // Entries without header may share a remote SIC as long as their local SICs differ.
    if (entry.localSicad != existing.localSicad)
        return false;
    print.in(__func__).wrn(
        "LSIC and RSIC conflict detected with %#x route id, lsic=%#x rsic=%#x. User shall not add route "
        "entry, that does not retain syscom header, with the same LSIC and RSIC.",
        id, entry.localSicad, entry.maskedRemoteSic());
    return true;
}

bool isConflictUdpUdpcp(const Route& entry, const Route& existing)
{
    // One common endpoint is enough: a UDP entry with the remote endpoint of a UDPCP route is
    // refused even if the local endpoints differ.
    if (entry.protocol == existing.protocol || !Utils::compareSocketType(entry.protocol, existing.protocol) ||
        !(Utils::compareIpAndPort(&entry.localIp, &existing.localIp) ||
          Utils::compareIpAndPort(&entry.remoteIp, &existing.remoteIp)))
        return false;
    print.in(__func__).wrn(
        "UDP vs. UDPCP conflict detected with %d route. User shall not add route entry with the same "
        "LIP:LPORT or RIP:RPORT with UDP and UDPCP protocols.",
        int(existing.routeId));
    return true;
}

// Routes on one local endpoint share its socket, which can connect to only one peer.
bool isConflictTcpClient(const Route& entry, const Route& existing)
{
    const auto isClient = [](const Route& route) {
        return route.tcpParameters().route.routeType == EAaSysComGwTcpType_Client;
    };
    // Two clients with the same local and the same remote endpoint pass, because the shared socket
    // then leads to the one peer that both want.
    if (!isClient(entry) || !isClient(existing) ||
        !Utils::compareIpAndPort(&entry.localIp, &existing.localIp) ||
        Utils::compareIpAndPort(&entry.remoteIp, &existing.remoteIp))
        return false;
    print.in(__func__).wrn(
        "TCP client conflict detected with %#x route. User shall not add TCP client route entry with the "
        "same LIP:LPORT and another RIP:RPORT.",
        existing.routeId);
    return true;
}

} // namespace

EAaSysComGwStatus Validator::isConflict(const Route& entry, u32& routeId) const
{
    // Relies on Ok being zero: any other status ends the check here.
    if (const EAaSysComGwStatus status = RouteEntryValidator::isConflict(entry, routeId))
        return status;
    // The two rules in this loop leave routeId alone; only their warnings name the existing route.
    for (const auto& [id, existing] : routes_) {
        if (isConflictUdpUdpcp(entry, *existing))
            return EAaSysComGwStatus_SocketInUse;
        if (isConflictTcpClient(entry, *existing))
            return EAaSysComGwStatus_RouteConflict;
    }
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Validator::isConflictAddr(const Route& entry, const Route& existing, u32 existingId) const
{
    // The SICs are compared first, since the predicates after && log as soon as they match.
    return entry.maskedRemoteSic() == existing.maskedRemoteSic() &&
                   (isConflictRsic(entry, existingId) || isConflictLsicAndRsic(entry, existing, existingId))
               ? EAaSysComGwStatus_RouteConflict
               : EAaSysComGwStatus_Ok;
}

} // namespace AaSysComGw
