/*
 * Implements the socket operations for the SysCom family through the SysComNet functions instead
 * of the plain system calls. Nodes and cpids are put into an SSysComNetAddress, and each result
 * goes through adopt() or checked() of the base class, so errors arrive as the same exceptions.
 */
#include "SysComSocket.h"
#include "AaPEXO.h"
#include "SysComNet.h"

namespace AaSysComLink {

namespace {
SSysComNetAddress addressOf(u16 nid, u16 cpid)
{
    // The family number is asked for at run time, so the address cannot be a constant. The empty
    // braces clear the last member.
    return {u16(AaPEXO_syscom_af()), nid, cpid, {}};
}
const sockaddr* generic(const SSysComNetAddress& address)
{
    // The calls take the generic address type, as usual for sockets; the size passed along belongs
    // to the real type.
    return reinterpret_cast<const sockaddr*>(&address);
}
} // namespace

i32 SysComSocket::create()
{
    return adopt(SysComNetSocket(typeWithMode(SOCK_DGRAM)));
}

i32 SysComSocket::createRaw()
{
    return adopt(SysComNetSocket(typeWithMode(SOCK_RAW)));
}

i32 SysComSocket::bind(u16 nid, u16 cpid) const
{
    const SSysComNetAddress address = addressOf(nid, cpid);
    return checked<SocketBindException>(SysComNetBind(getHandle(), generic(address), sizeof address));
}

i64 SysComSocket::send(const void* buffer, u64 length, i32 flags) const
{
    // The flags go on unchanged; BaseSocket::send(), which this replaces, would add MSG_NOSIGNAL.
    return checked<SocketSendException>(SysComNetSend(getHandle(), buffer, length, flags));
}

i64 SysComSocket::sendto(const void* buffer, u64 length, u16 nid, u16 cpid) const
{
    const SSysComNetAddress address = addressOf(nid, cpid);
    return checked<SocketSendtoException>(
        SysComNetSendTo(getHandle(), buffer, length, 0, generic(address), sizeof address));
}

i32 SysComSocket::setsockopt(i32 level, i32 name, const void* value, u32 length) const
{
    return checked<SocketSetSockOptException>(SysComNetSetSockOpt(getHandle(), level, name, value, length));
}

i32 SysComSocket::getsockopt(i32 level, i32 name, void* value, u32* length) const
{
    return checked<SocketGetSockOptException>(SysComNetGetSockOpt(getHandle(), level, name, value, length));
}

void SysComSocket::getsockname(u16& nid, u16& cpid) const
{
    SSysComNetAddress address{};
    // Tells the call how much room the address has, and must therefore be set beforehand.
    socklen_t length = sizeof address;
    checked<SocketGetSockNameException>(
        SysComNetGetSockName(getHandle(), reinterpret_cast<sockaddr*>(&address), &length));
    // Reached only on success, so after an exception the caller's variables are unchanged.
    nid = address.nodeId;
    cpid = address.cpid;
}

} // namespace AaSysComLink
