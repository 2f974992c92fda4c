// Keeps the headers of the latest messages that were written to a connection's socket. When the connection is
// lost, the kernel knows how many bytes the peer has not acknowledged; the messages of those bytes get drop
// records.
#pragma once
#include "AaSysComMsg.h"
#include "Common/OutgoingQueue.h"
#include <linux/sockios.h>
#include <sys/ioctl.h>

namespace AaSysComGw::Tcp {

class SentMessages {
public:
    void add(const Common::OutgoingMessage& message)
    {
        if (sent_.size() == most)
            sent_.pop_front();
        Sent& sent = sent_.emplace_back();
        std::memcpy(sent.header, message.message.get(), sizeof sent.header);
        sent.size = u32(message.data.size());
    }
    void clear() { sent_.clear(); }

    // Call before the socket is closed. begun is the number of bytes that the socket has already taken from
    // the next message. Returns the number of drop records.
    u32 recordUnacknowledged(int socket, size_t begun) const
    {
        int unacknowledged = 0;
        if (ioctl(socket, SIOCOUTQ, &unacknowledged) != 0)
            return 0;
        auto first = sent_.end();
        for (i64 rest = i64(unacknowledged) - i64(begun); rest > 0 && first != sent_.begin();)
            rest -= (--first)->size;
        std::for_each(first, sent_.end(), [](const Sent& each) { Common::recordDrop(each.header); });
        return u32(sent_.end() - first);
    }

private:
    static constexpr size_t most = 1000; // the drop history usually keeps no more

    struct Sent {
        alignas(u32) u8 header[aaSysComHeaderSize];
        u32 size;
    };

    std::deque<Sent> sent_;
};

} // namespace AaSysComGw::Tcp
