// The exported functions for sockets and addresses.
#include "Task.h"
#include "Udp/Datagrams.h"
#include "UdpcpPrint.h"
#include <arpa/inet.h>
#include <net/if.h>

namespace AaSysComGw::Udpcp {

namespace {

std::atomic<i32> packetsPriority{defaultParameters.packetsPriority};

bool isValidFamily(u32 family)
{
    if (family == AF_INET || family == AF_INET6)
        return true;
    print.err("UDPCP_interface: Invalid family!");
    return false;
}

bool setBuffer(int socket, int option, const char* name)
{
    constexpr int wanted = 61440, step = 1000, least = 8000;
    int size = wanted;
    if (!setLargestBuffer(socket, option, size, step, least)) {
        print.err("UDPCP_interface: %s buffer size setting failed", name);
        return false;
    }
    print.dbg("UDPCP_interface: %s buffer size set to %d!", name, size);
    return true;
}

bool setPriority(int socket)
{
    constexpr u32 highest = 7;
    const i32 priority = packetsPriority;
    if (priority == defaultParameters.packetsPriority)
        return true;
    if (u32(priority) > highest) {
        print.wrn("Invalid packets priority %u for %d socket", priority, socket);
        return true;
    }
    if (setsockopt(socket, SOL_SOCKET, SO_PRIORITY, &priority, sizeof priority) != 0) {
        print.err("UDPCP_interface: Setting packets priority %u for %d socket failed", priority, socket);
        return false;
    }
    print.dbg("UDPCP_interface: socket %d option SO_PRIORITY set to %u", socket, priority);
    return true;
}

bool bindTo(int socket, sockaddr* address)
{
    socklen_t length = address->sa_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
    if (bind(socket, address, length) != 0)
        print.err("UDPCP_interface: Bind failed, errno %d, %s", errno, strerror(errno));
    else if (getsockname(socket, address, &length) != 0)
        print.err("Failed to get the current address on socket, errno=%d (%s)", errno, strerror(errno));
    else
        return true;
    return false;
}

bool convert(const char* text, u16 port, sockaddr_in& out)
{
    out = {AF_INET, htons(port)};
    return inet_pton(AF_INET, text, &out.sin_addr) == 1;
}

bool convert(const char* text, u16 port, sockaddr_in6& out)
{
    out = {AF_INET6, htons(port)};
    const char* end = strchrnul(text, '%');
    if (*end)
        out.sin6_scope_id = if_nametoindex(end + 1);
    return inet_pton(AF_INET6, std::string(text, end).c_str(), &out.sin6_addr) == 1;
}

} // namespace

void setPacketsPriority(i32 priority)
{
    packetsPriority = priority;
}

sockaddr_storage toStorage(const sockaddr* address)
{
    sockaddr_storage storage{};
    if (address)
        std::memcpy(&storage, address,
                    address->sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in));
    return storage;
}

} // namespace AaSysComGw::Udpcp

using namespace AaSysComGw::Udpcp;

int UDPCP_createAndBindSocket(sockaddr* address)
{
    if (!address) {
        print.err("UDPCP_interface: address parameter is NULL");
        return -1;
    }
    if (!isValidFamily(address->sa_family))
        return -1;
    AaDescriptor sd(socket(address->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!sd) {
        print.err("UDPCP_interface: Socket creation failed!");
        return -1;
    }
    const bool isReady = setBuffer(sd.get(), SO_RCVBUF, "Receive") &&
                         setBuffer(sd.get(), SO_SNDBUF, "Send") && setPriority(sd.get()) &&
                         bindTo(sd.get(), address);
    return isReady ? sd.release() : -1;
}

u32 UDPCP_convertAscAddressToBin(const char* text, u32 family, sockaddr* out, u16 port)
{
    if (!text || !out || !isValidFamily(family))
        return false;
    if (!strchr(text, family == AF_INET ? '.' : ':'))
        print.err("UDPCP_interface: Address to be converted is not in valid format!");
    else if (family == AF_INET ? !convert(text, port, *reinterpret_cast<sockaddr_in*>(out))
                               : !convert(text, port, *reinterpret_cast<sockaddr_in6*>(out)))
        print.err("UDPCP_interface: Could not convert ASCII formatted address to binary!");
    else
        return true;
    return false;
}

u32 UDPCP_convertBinAddressToAsc(const sockaddr* address, u16* family, char* text, u32 textLength, u16* port)
{
    if (!address || !family || !text || !textLength || !port || !isValidFamily(address->sa_family))
        return false;
    const Endpoint endpoint(toStorage(address));
    *port = endpoint.port;
    if (!inet_ntop(endpoint.family, endpoint.address.data(), text, textLength)) {
        print.err("UDPCP_interface: Address conversion to ASCII format failed!");
        return false;
    }
    *family = endpoint.family;
    return true;
}
