#include "Kernel.h"
#include "AaClock.h"
#include "AaSysTimer.h"
#include "Names.h"
#include "Print.h"
#include "Requests.h"

namespace AaSysComKernelGw {

using AaSysComGw::Common::asSockaddr;
using AaSysComGw::Common::lengthOf;

int socketTypeOf(EAaSysComGwProtocol protocol)
{
    return protocol == EAaSysComGwProtocol_UDP    ? SOCK_DGRAM
           : protocol == EAaSysComGwProtocol_TCP  ? SOCK_STREAM
           : protocol == EAaSysComGwProtocol_SCTP ? SOCK_SEQPACKET
                                                  : -1;
}

int socketProtocolOf(EAaSysComGwProtocol protocol)
{
    return protocol == EAaSysComGwProtocol_UDP    ? IPPROTO_UDP
           : protocol == EAaSysComGwProtocol_TCP  ? IPPROTO_TCP
           : protocol == EAaSysComGwProtocol_SCTP ? IPPROTO_SCTP
                                                  : -1;
}

EAaPEXORet addParent(const Gateway& gateway)
{
    return AaPEXO_syscom_gw_add(u32(socketTypeOf(gateway.protocol)), u32(socketProtocolOf(gateway.protocol)),
                                gateway.noSysComHeader, gateway.name.c_str(), asSockaddr(gateway.localIp),
                                i32(lengthOf(gateway.localIp)));
}

EAaPEXORet deleteParent(const Gateway& gateway)
{
    return AaPEXO_syscom_gw_del(gateway.name.c_str(), 1, 1);
}

void rejectChild(const std::string& name)
{
    AaPEXO_syscom_gw_del(name.c_str(), 0, 0);
}

void deleteChildIfUnused(const Storage& storage, const std::string& name)
{
    const auto usesIt = [&](const RouteEntry* entry) {
        return entry->childGwName == name || entry->connectingGwName == name;
    };
    if (!name.empty() && std::ranges::none_of(storage.entriesOf(parentNameOf(name)), usesIt))
        AaPEXO_syscom_gw_del(name.c_str(), 0, 1);
}

bool setHeader(const std::string& gatewayName, const RouteEntry& entry)
{
    if (!entry.noSysComHeader())
        return true;
    const EAaPEXORet result =
        AaPEXO_syscom_gw_set_header(gatewayName.c_str(), entry.localSicad, entry.remoteSicad, entry.msgId);
    if (result)
        print.in(__func__, &entry.localIp)
            .wrn("Failed to set header, result=%d errno=%d (%s) name=%s lsic=%#x rsic=%#x msgId=%#x.", result,
                 boardErrno(), strerror(boardErrno()), gatewayName.c_str(), entry.localSicad,
                 entry.remoteSicad, entry.msgId);
    return !result;
}

bool refreshKernelGw(const RouteEntry& entry)
{
    Gateway& gateway = *entry.gateway;
    const char* name = gateway.name.c_str();
    const auto log = print.in(__func__, &gateway.localIp);
    if (const EAaPEXORet result = deleteParent(gateway); !isGone(result)) {
        print.in(__func__).wrn("Failed to remove gateway, name=%s result=%d errno=%d (%s).", name, result,
                               boardErrno(), strerror(boardErrno()));
        return false;
    }
    const auto severity = severityOfFailure(std::exchange(gateway.isMissing, true));
    if (const EAaPEXORet result = addParent(gateway)) {
        log(severity, "Failed to add gateway, name=%s result=%d errno=%d (%s).", name, result, boardErrno(),
            strerror(boardErrno()));
        return false;
    }
    if (!setHeader(gateway.name, entry))
        return false;
    gateway.isMissing = false;
    log.dbg("Gateway refreshed, name=%s.", name);
    return true;
}

bool reAddKernelRoute(const RouteEntry& entry, const std::string& childGwName)
{
    constexpr u16 frag = 0xFF80;
    constexpr u32 flags = 3;
    const char* name = childGwName.c_str();
    const u16 nid = entry.remoteNid(), kernelNid = entry.kernelNid();
    const u8 bits = entry.remoteNidValidBits();
    if (!setHeader(childGwName, entry)) // the parent has the header of its first route
        return false;
    if (const EAaPEXORet result = AaPEXO_syscom_route_del_with_mask(kernelNid, bits); !result) {
        print.in(__func__).inf("Route removed, name=%s rnid=%#x/%u/%#x.", name, nid, bits, kernelNid);
    } else if (!isGone(result)) {
        print.in(__func__).wrn("Failed to remove route, result=%d  errno=%d (%s) name=%s rnid=%#x/%u/%#x.",
                               result, boardErrno(), strerror(boardErrno()), name, nid, bits, kernelNid);
        return false;
    }
    if (const EAaPEXORet result =
            AaPEXO_syscom_route_add_gw(kernelNid, bits, aaSysComNid(entry.localSicad), frag, name, flags)) {
        print.in(__func__).wrn("Failed to add route, result=%d errno=%d (%s) name=%s rnid=%#x/%u/%#x.",
                               result, boardErrno(), strerror(boardErrno()), name, nid, bits, kernelNid);
        return false;
    }
    print.in(__func__).inf("Route added, name=%s rnid=%#x/%u/%#x.", name, nid, bits, kernelNid);
    return true;
}

bool createReconnectTimer(RouteEntry& entry)
{
    AaMessage message = AaMessage::with(AASYSCOM_KERNELGW_RECONNECT_MSG, entry.id, controlThreadSicad);
    if (!message) {
        print.in(__func__).err(
            "Failed to create the reconnect message, controlThreadSicad=0x%x, payloadSize=%u, routeId=%#x!",
            controlThreadSicad, u32(sizeof entry.id), entry.id);
        return false;
    }
    AaSysComMsgSetSender(message.get(), AASYSCOM_ADDRESS_NONE);
    print.in(__func__).dbg("Reconnect message created for %#x route id.", entry.id);
    entry.reconnectArmedAt = aaNow();
    TAaSysTimerId timer;
    if (const EAaSysTimeRetVal result = AaSysTimermCreate(&timer, reconnectLatencyUs, 0, message.get())) {
        print.in(__func__).err("Failed to create the reconnect timer, result=%d, timerLatency=%u!", result,
                               reconnectLatencyUs);
        return false;
    }
    message.release();
    print.in(__func__).dbg("Reconnect message will be send after %u us.", reconnectLatencyUs);
    return entry.reconnectInProgress = true;
}

bool ensureReconnect(const Storage& storage, RouteEntry& entry)
{
    const auto isAtIt = [](const RouteEntry* sharer) {
        return sharer->reconnectInProgress || !sharer->connectingGwName.empty();
    };
    return !entry.shallConnect() || !entry.childGwName.empty() ||
           std::ranges::any_of(storage.sharersWith(entry), isAtIt) || createReconnectTimer(entry);
}

} // namespace AaSysComKernelGw
