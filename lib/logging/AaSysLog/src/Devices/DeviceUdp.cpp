#include "PlainDevices.h"
#include "Receivers/Receivers.h"
#include "SelfPrint.h"
#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <sys/socket.h>
#include <unistd.h>

namespace aaSysLog::devices {

namespace {

sockaddr_in6 socketAddress(const IpAddr& address, u32 port)
{
    sockaddr_in6 result{};
    result.sin6_family = AF_INET6;
    result.sin6_port = htons(u16(port));
    memcpy(&result.sin6_addr, address.getAddr().data(), sizeof result.sin6_addr);
    return result;
}

// True if the packets would go to the node's own receiver, which prints them again, forever.
bool leadsBack(const sockaddr_in6& destination)
{
    if (destination.sin6_port != htons(aaSyslogDumpPort))
        return false;
    const AaDescriptor probe(socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in6 source{};
    socklen_t size = sizeof source;
    return connect(probe.get(), reinterpret_cast<const sockaddr*>(&destination), sizeof destination) == 0 &&
           getsockname(probe.get(), reinterpret_cast<sockaddr*>(&source), &size) == 0 &&
           memcmp(&source.sin6_addr, &destination.sin6_addr, sizeof source.sin6_addr) == 0;
}

} // namespace

DeviceUdp::DeviceUdp(Unnamed, const IpAddr& address, u32 port, const IpAddr& bindAddress, u32 dscp)
    : Device(everyDomain), address_(address), port_(port), destination_(socketAddress(address, port))
{
    if (!open(bindAddress, dscp))
        socket_.reset();
}

DeviceUdp::DeviceUdp(const IpAddr& address, u32 port, const IpAddr& bindAddress, u32 dscp)
    : DeviceUdp(Unnamed{}, address, port, bindAddress, dscp)
{
    setName("DeviceUdp",
            "name=UDP variant=%u type=%u domain=%u Address=<QOXMCU_65>%s</QOXMCU_65> port=%u Bind "
            "address=<QOXMCU_65>%s</QOXMCU_65>, dscp=%d",
            EVariant_Udp, 1, getLogDomain(), address.getString().c_str(), port,
            bindAddress.getString().c_str(), dscp);
}

bool DeviceUdp::open(const IpAddr& bindAddress, u32 dscp)
{
    constexpr char name[] = "DeviceUdp";
    if (leadsBack(destination_)) {
        selfPrint(Wrn,
                  "%s(): OUT FAILED udp address set to AaSysLog address=<QOXMCU_65>%s</QOXMCU_65>, port=%u",
                  name, address_.getString().c_str(), port_);
        return false;
    }
    // This socket can send to IPv4 and IPv6 addresses.
    socket_.reset(socket(AF_INET6, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_UDP));
    if (!socket_) {
        selfPrint(Wrn, "%s(): FAILED to create socket errno: %s", name, strerror(errno));
        return false;
    }
    int on = 1;
    if (setsockopt(socket_.get(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on) != 0) {
        selfPrint(Wrn, "%s: setsockopt SO_BROADCAST on SOL_SOCKET FAILED errno: %s", name, strerror(errno));
        return false;
    }
    if (dscp != 0)
        setTrafficClass(dscp);
    if (bindAddress.getAddrType() != address_.getAddrType())
        return true;
    // The board may get the address later. This option also applies to IPv4 addresses.
    setsockopt(socket_.get(), IPPROTO_IPV6, IPV6_FREEBIND, &on, sizeof on);
    sockaddr_in6 own = socketAddress(bindAddress, 0);
    if (bind(socket_.get(), reinterpret_cast<sockaddr*>(&own), sizeof own) == 0)
        return true;
    selfPrint(Wrn, "%s(): bind FAILED address=<QOXMCU_65>%s</QOXMCU_65>, port=%u, errno: %s", name,
              bindAddress.getString().c_str(), port_, strerror(errno));
    return false;
}

void DeviceUdp::setTrafficClass(u32 dscp)
{
    int value = dscp == 255 ? 0 : int(dscp * 4);
    bool isIpv4 = address_.getAddrType() == IpAddr::IPv4;
    if (setsockopt(socket_.get(), isIpv4 ? IPPROTO_IP : IPPROTO_IPV6, isIpv4 ? IP_TOS : IPV6_TCLASS, &value,
                   sizeof value) == 0)
        return;
    selfPrint(Wrn,
              "%s: setsockopt %s FAILED address=<QOXMCU_65>%s</QOXMCU_65>, port=%u, errno: %s, _dscp:%d, "
              "%s:0x%X",
              "DeviceUdp", isIpv4 ? "IPPROTO_IP IP_TOS" : "IPPROTO_IPV6 IPV6_TCLASS",
              address_.getString().c_str(), port_, strerror(errno), dscp, isIpv4 ? "ipTOS" : "IPV6_TCLASS",
              value);
}

bool DeviceUdp::leadsToReceiverOf(const sockaddr_in6& node) const
{
    return port_ == aaSyslogDumpPort &&
           memcmp(&destination_.sin6_addr, &node.sin6_addr, sizeof node.sin6_addr) == 0;
}

// A packet that the network does not take is lost.
EWriteResult DeviceUdp::write(const char* data, u32 length)
{
    sendto(socket_.get(), data, length, 0, reinterpret_cast<sockaddr*>(&destination_), sizeof destination_);
    return EWriteResult_Ok;
}

} // namespace aaSysLog::devices
