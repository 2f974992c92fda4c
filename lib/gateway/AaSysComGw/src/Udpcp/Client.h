// The user of a listening socket, and its requests to send.
#pragma once
#include "AaGuards.h"
#include "AaSysCom.h"
#include "IPC.h"
#include "UDPCP.h"
#include <memory>
#include <span>

namespace AaSysComGw::Udpcp {

struct Letter {
    int socket;
    sockaddr_storage peer;
    u16 flags;
    std::span<const u8> data;
};

class Client {
public:
    virtual ~Client() = default;

    // Called by the socket's receive EU. False: there was no buffer, and the message is not acknowledged.
    virtual bool deliver(const Letter& letter) = 0;
    // Called by the task.
    virtual void reportUndelivered(const Letter& letter) = 0;

    const TAaProEuId euId = AaProEuCurrent();
};

struct FreeBuffer {
    void operator()(void* buffer) const
    {
        const AaCancelGuard cancel;
        (isSysComMessage ? AaSysComMsgDestroy : IPC_msgBufFree)(&buffer);
    }
    bool isSysComMessage = false;
};
using Buffer = std::unique_ptr<void, FreeBuffer>; // of the pool, with any content

struct Request : Letter {
    Buffer buffer; // contains the data
};

} // namespace AaSysComGw::Udpcp
