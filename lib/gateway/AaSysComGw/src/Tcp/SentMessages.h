// Remembers the headers of the messages that a connection's socket took last. When the connection is lost,
// the kernel knows how many bytes the peer has not acknowledged; the messages of those bytes get drop
// records.
#pragma once
#include "AaSysComMsg.h"
#include "Common/OutgoingQueue.h"
#include <linux/sockios.h>
#include <memory>
#include <sys/ioctl.h>

namespace AaSysComGw::Tcp {

class SentMessages {
public:
    void add(const Common::OutgoingMessage& message)
    {
        if (!ring_)
            ring_ = std::make_unique_for_overwrite<Sent[]>(most);
        Sent& sent = at(count_++);
        std::memcpy(sent.header, message.message.get(), sizeof sent.header);
        sent.size = u32(message.data.size());
    }
    void clear() { count_ = 0; }

    // Call before the socket is closed. It may also have taken a part of the next message, whose size is
    // begun. Returns the number of drop records.
    u32 recordUnacknowledged(int socket, size_t begun) const
    {
        int unacknowledged = 0;
        if (ioctl(socket, SIOCOUTQ, &unacknowledged) != 0)
            return 0;
        size_t first = count_;
        const size_t oldest = count_ - std::min(count_, most);
        for (i64 rest = i64(unacknowledged) - i64(begun); rest > 0 && first > oldest;)
            rest -= at(--first).size;
        for (size_t i = first; i < count_; ++i)
            Common::recordDrop(at(i).header);
        return u32(count_ - first);
    }

private:
    static constexpr size_t most = 1000; // the drop history usually keeps no more

    struct Sent {
        alignas(u32) u8 header[aaSysComHeaderSize];
        u32 size;
    };
    Sent& at(size_t index) const { return ring_[index % most]; }

    std::unique_ptr<Sent[]> ring_;
    size_t count_ = 0;
};

} // namespace AaSysComGw::Tcp
