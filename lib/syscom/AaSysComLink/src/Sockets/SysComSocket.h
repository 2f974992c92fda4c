/*
 * Declares the socket that addresses its peers by node and cpid. It replaces those calls of
 * BaseSocket that must go through SysComNet and inherits the rest, such as close() and receive().
 */
#pragma once
#include "BaseSocket.h"

namespace AaSysComLink {

// A datagram socket of the kernel's SysCom family.
class SysComSocket : public BaseSocket {
public:
    using BaseSocket::BaseSocket;

    i32 create() override;
    i32 createRaw() override;
    // Paths name only UNIX-domain sockets.
    i32 bind(const char*) const override { notSupported(); }
    i32 bind(u16 nid, u16 cpid) const override;
    // Datagram sockets have no connections to accept.
    std::shared_ptr<SocketInterface> accept() const override { notSupported(); }
    i64 send(const void* buffer, u64 length, i32 flags = 0) const override;
    i64 sendto(const void* buffer, u64 length, u16 nid, u16 cpid) const override;
    i32 setsockopt(i32 level, i32 name, const void* value, u32 length) const override;
    i32 getsockopt(i32 level, i32 name, void* value, u32* length) const override;
    void getsockname(u16& nid, u16& cpid) const override;
    // BaseSocket::receive() relies on this to let an empty datagram pass.
    SocketType getSocketType() const override { return SocketType::SysCom; }
};

} // namespace AaSysComLink
