#include "Storage.h"
#include "AaSysComGw.h"
#include "AaSysComMsg.h"
#include "Print.h"

namespace AaSysComKernelGw {

void Gateway::print() const
{
    AaSysComKernelGw::print.in(__func__).inf(
        "Gateway %s: protocol=%d noSysComHeader=%d usageCount=%u outCount=%u incCount=%u.", name.c_str(),
        int(protocol), noSysComHeader, u32(routeIds.size()), outgoingConnectCount, incomingConnectCount);
}

TAaSysComNid RouteEntry::remoteNid() const
{
    return aaSysComNid(remoteSicad);
}

AaSysComGwRegTcpParameters RouteEntry::tcpParameters() const
{
    const auto parameters = AaSysComCommon::readTcpParameters(protocolData);
    return isTcp() && parameters ? parameters->route : AaSysComGwRegTcpParameters{};
}

bool RouteEntry::isAllowed(const Endpoint& peer) const
{
    const Endpoint remote(remoteIp);
    return tcpParameters().clientValidation == EClientValidation_IpOnly
               ? remote.withoutPort() == peer.withoutPort()
               : remote == peer;
}

void RouteEntry::print() const
{
    const AaSysComGw::Common::EndpointText local(localIp), remote(remoteIp);
    AaSysComKernelGw::print.in(__func__).inf(
        localIp.ss_family == AF_INET6 ? "%s: LSic/LIP=0x%08x/[<QOXMCU_65>%s</QOXMCU_65>]:%hu "
                                        "RSic/RIP=0x%08x/%u/[<QOXMCU_65>%s</QOXMCU_65>]:%hu %s/%s/0x%x."
                                      : "%s: LSic/LIP=0x%08x/<QOXMCU_65>%s</QOXMCU_65>:%hu "
                                        "RSic/RIP=0x%08x/%u/<QOXMCU_65>%s</QOXMCU_65>:%hu %s/%s/0x%x.",
        gateway->name.c_str(), localSicad, local.host, local.port, remoteSicad, remoteNidValidBits(),
        remote.host, remote.port, DecodeProtocol(protocol), keepsHeader() ? "YES" : "NO", msgId);
}

std::vector<RouteEntry*> Storage::entriesOf(const std::string& parentName) const
{
    for (const auto& [key, gateway] : gateways)
        if (gateway->name == parentName)
            return entriesOf(*gateway);
    return {};
}

std::vector<RouteEntry*> Storage::entriesOf(const Gateway& gateway) const
{
    std::vector<RouteEntry*> entries;
    for (const u32 id : gateway.routeIds)
        entries.push_back(routeEntries.at(id).get());
    return entries;
}

std::vector<RouteEntry*> Storage::sharersWith(const RouteEntry& entry) const
{
    std::vector<RouteEntry*> entries = entriesOf(*entry.gateway);
    std::erase_if(entries, [&](const RouteEntry* other) {
        return Endpoint(other->remoteIp) != Endpoint(entry.remoteIp);
    });
    return entries;
}

} // namespace AaSysComKernelGw
