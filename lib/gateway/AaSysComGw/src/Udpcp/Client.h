// Who uses a listening socket, and what it gives to be sent.
#pragma once
#include "AaGuards.h"
#include "AaSysCom.h"
#include "AaSysComPoolRoom.h"
#include "IPC.h"
#include "UDPCP.h"
#include <atomic>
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

    // In the socket's receive EU. False: there was no buffer, and the message is not acknowledged.
    virtual bool deliver(const Letter& letter) = 0;
    // In the task.
    virtual void reportUndelivered(const Letter& letter) = 0;

    const TAaProEuId euId = AaProEuCurrent();
};

// All that waits for a peer, from the moment when it is given to the task.
class Backlog {
public:
    void add(u32 poolBytes);
    void remove(u32 poolBytes);
    // False: too much waits for it.
    bool mayGrow() const;

    enum Peer { New, Takes, Silent }; // the last: since messages were given up
    std::atomic<Peer> peer{New};

private:
    static inline std::atomic<u64> ofAllPeers_{0};
    std::atomic<u64> bytes_{0};
    std::atomic<u64> busySince_{0};
    std::atomic<i64> ahead_{0};       // what has waited since then
    std::atomic<bool> isSlow_{false}; // what had waited before took over a second
};

struct FreeBuffer {
    void operator()(void* buffer) const
    {
        const AaCancelGuard cancel;
        if (backlog)
            backlog->remove(aaSysComPoolBytes(buffer));
        if (isSysComMessage)
            IPC_restore(buffer); // until now it was the gateway's
        (isSysComMessage ? AaSysComMsgDestroy : IPC_msgBufFree)(&buffer);
    }
    bool isSysComMessage = false;
    std::shared_ptr<Backlog> backlog{}; // of which it is a part
};
using Buffer = std::unique_ptr<void, FreeBuffer>; // of the pool, with any content

struct Request : Letter {
    Buffer buffer; // in which the data lie
};

} // namespace AaSysComGw::Udpcp
