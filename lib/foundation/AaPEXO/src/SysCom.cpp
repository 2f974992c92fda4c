// Requests to the kernel's SysCom service: packed records in host byte order. Unused fields are zero.
#include "AaSysCom.h"
#include "Status.h"
#include <cerrno>
#include <cstring>
#include <sys/socket.h>

namespace {

constexpr size_t longName = 20, shortName = 10; // with the NUL
constexpr u32 addressSize = 16;                 // of a kernel SysCom socket address

class Request {
public:
    Request(u16 type, u16 length)
    {
        put(0, type);
        put(2, length);
    }
    template <class T>
    Request& put(size_t offset, T value)
    {
        std::memcpy(bytes_ + offset, &value, sizeof value);
        return *this;
    }
    Request& name(size_t offset, const char* text)
    {
        std::memcpy(bytes_ + offset, text, std::strlen(text));
        return *this;
    }
    Request& address(const sockaddr* address, i32 length)
    {
        if (address)
            std::memcpy(bytes_ + 56, address, size_t(length));
        return *this;
    }
    EAaPEXORet send() const { return converted(pexo_syscom_service_exchange_basic(bytes_)); }

private:
    alignas(8) u8 bytes_[56 + 128] = {};
};

bool fits(const char* name, size_t size)
{
    return strnlen(name, size) < size;
}
bool addressFits(i32 length)
{
    return length >= 0 && length <= 128;
}

} // namespace

EAaPEXORet AaPEXO_syscom_gw_add(u32 socketType, u32 socketProtocol, u32 noSysComHeader, const char* name,
                                const sockaddr* localAddress, i32 addressLength)
{
    if (!name || (!localAddress && addressLength > 0))
        return converted(-EINVAL);
    if (!addressFits(addressLength))
        return converted(-EMSGSIZE);
    if (!fits(name, shortName))
        return converted(-EINVAL);
    return Request(17, u16(56 + addressLength))
        .name(16, name)
        .put<u32>(26, 0xFFFFFFFF)
        .put<u32>(30, addressLength >= 2 ? localAddress->sa_family : 0)
        .put(34, socketType)
        .put(38, socketProtocol)
        .put(42, noSysComHeader)
        .put<u16>(54, 1)
        .address(localAddress, addressLength)
        .send();
}

EAaPEXORet AaPEXO_syscom_gw_del(const char* name, u32 first, u32 second)
{
    if (!name || !fits(name, longName))
        return converted(-EINVAL);
    return Request(16, 48).name(16, name).put<u32>(36, (first ? 2 : 0) | (second ? 1 : 0)).send();
}

EAaPEXORet AaPEXO_syscom_route_add_gw(u16 remoteNid, u8 validBits, u16 localNid, u16 value16,
                                      const char* gatewayName, u32 value32)
{
    if (!gatewayName || !fits(gatewayName, longName))
        return converted(-EINVAL);
    return Request(4, 55)
        .put(16, localNid)
        .put(18, remoteNid)
        .put(20, value16)
        .put(22, validBits)
        .put(23, value32)
        .name(27, gatewayName)
        .send();
}

EAaPEXORet AaPEXO_syscom_route_del_with_mask(u16 remoteNid, u8 validBits)
{
    return Request(1, 27).put(16, remoteNid).put(18, validBits).send();
}

EAaPEXORet AaPEXO_syscom_gw_listen(const char* name, u32 maxPendingConnections)
{
    if (!name || !fits(name, longName))
        return converted(-EINVAL);
    return Request(20, 48).name(16, name).put(36, maxPendingConnections).send();
}

EAaPEXORet AaPEXO_syscom_gw_connect(const char* name, const char* childName, const sockaddr* peerAddress,
                                    i32 addressLength, u32 nonBlocking)
{
    if (!name || !childName || (!peerAddress && addressLength > 0))
        return converted(-EINVAL);
    if (!addressFits(addressLength))
        return converted(-EMSGSIZE);
    if (!fits(name, shortName) || !fits(childName, longName))
        return converted(-EINVAL);
    return Request(21, u16(56 + addressLength))
        .name(16, name)
        .name(26, childName)
        .put(46, nonBlocking)
        .put<u32>(50, 5000)
        .put<u16>(54, 1)
        .address(peerAddress, addressLength)
        .send();
}

EAaPEXORet AaPEXO_syscom_gw_rename(const char* oldName, const char* newName)
{
    if (!oldName || !newName || !fits(oldName, longName) || !fits(newName, longName))
        return converted(-EINVAL);
    return Request(18, 64).name(16, oldName).name(36, newName).send();
}

EAaPEXORet AaPEXO_syscom_gw_set_header(const char* name, u32 localSicad, u32 remoteSicad, u16 messageId)
{
    if (!name || !fits(name, longName))
        return converted(-EINVAL);
    return Request(22, 60)
        .name(16, name)
        .put(38, messageId)
        .put<u16>(40, AaSysComSicadGetNid(localSicad))
        .put<u16>(42, AaSysComSicadGetCpid(localSicad))
        .put<u16>(44, AaSysComSicadGetNid(remoteSicad))
        .put<u16>(46, AaSysComSicadGetCpid(remoteSicad))
        .send();
}

EAaPEXORet AaPEXO_syscom_route_add_srio(const void* address, const char* device, u32 destination)
{
    return device ? converted(pexo_syscom_route_add_rio(address, addressSize, device, destination))
                  : EAaPEXORet_InvalidArgument;
}

EAaPEXORet AaPEXO_syscom_route_add_local(const void* address, u32, u32 flags)
{
    return converted(pexo_syscom_route_add_local2(address, addressSize, flags));
}

EAaPEXORet AaPEXO_syscom_route_del(const void* address, u32, u32 flags)
{
    return converted(pexo_syscom_route_delete(address, addressSize, flags));
}
