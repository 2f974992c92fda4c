#pragma once
#include "BaseSocket.h"

namespace AaSysComLink {

// A UNIX-domain socket of sequenced packets: one message is one record.
class UDSSocket : public BaseSocket {
public:
    using BaseSocket::BaseSocket;

    i32 create() override;
    i32 bind(const char* path) const override; // replaces any file of that name
    std::shared_ptr<SocketInterface> accept() const override;
    SocketType getSocketType() const override { return SocketType::Uds; }

    i32 createRaw() override { notSupported(); }
    i32 bind(u16, u16) const override { notSupported(); }
    i64 sendto(const void*, u64, u16, u16) const override { notSupported(); }
    void getsockname(u16&, u16&) const override { notSupported(); }
};

} // namespace AaSysComLink
