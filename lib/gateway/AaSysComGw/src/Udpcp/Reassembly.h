// The receiving half, for one socket: it puts messages together, delivers each once and acknowledges.
//
// An acknowledgement is a promise, so a fragment is stored first, and the last one is acknowledged only when
// the client has the message. Anybody can send here: unfinished messages lie on the heap, not in the pool,
// and they and the senders are limited in number; what was not heard of for longest goes first.
#pragma once
#include "AaSysComGwUtils.h"
#include "Client.h"
#include "Packet.h"
#include <bitset>
#include <list>
#include <map>

namespace AaSysComGw::Udpcp {

// The ids that a sender has had delivered since its sync. The latest may be repeated at any time, as its
// acknowledgement may have been lost; those before it come again only when the network doubles or delays.
class DeliveredIds {
public:
    bool contains(u16 id) const { return id == latest_ || (distance(id) < window && behind_[distance(id)]); }
    void add(u16 id);
    void forgetAllButLatest() { behind_.reset(); }

private:
    static constexpr u32 window = 1024;

    u16 distance(u16 id) const { return u16(highest_ - id); } // ids wrap around

    u16 latest_ = syncId, highest_ = syncId;
    std::bitset<window> behind_; // by their distance
};

class Reassembly {
public:
    Reassembly(int socket, Client& client, u32 discardTimeoutMs);

    void handleDataPacket(const Header& header, const sockaddr_storage& from, std::span<u8> data, u64 now);
    // The result is when to call it again.
    std::optional<u64> discardOverdue(u64 now);

private:
    static constexpr size_t mostSenders = 4096, mostUnfinished = 256, mostUnfinishedOfSender = 4;

    using Fragments = std::bitset<mostFragments>;
    struct Sender;
    struct Unfinished {
        Sender& sender;
        Header first; // to arrive
        u32 fragmentSize;
        std::unique_ptr<u8[]> data;
        Fragments stored;
        Fragments promised; // stored, now or in an attempt that was given up
        u64 deadline = 0;
    };
    using Item = std::list<Unfinished>::iterator;
    struct Abandoned {
        Header first;
        Fragments promised;
    };
    struct Sender {
        Common::Endpoint endpoint;
        DeliveredIds delivered;
        u64 deliveredAt = 0;
        std::vector<Item> unfinished; // oldest first
        Abandoned abandoned;          // the latest
    };

    Sender& findOrAddSender(const Common::Endpoint& endpoint);
    void handleSync(Sender& sender, const sockaddr_storage& from);
    bool isAlreadyReceived(Sender& sender, u16 id, u64 now) const;
    // True: the fragment is to be acknowledged.
    bool store(Sender& sender, const Header& header, const sockaddr_storage& from, std::span<u8> data,
               u64 now);
    Item findOrAddItem(Sender& sender, const Header& header, u32 fragmentSize);
    static bool belongsTo(const Unfinished& item, const Header& header, u32 fragmentSize,
                          const sockaddr_storage& from);
    bool deliver(Sender& sender, const Header& first, const sockaddr_storage& from, std::span<u8> data,
                 u64 now);
    void acknowledge(const Header& header, const sockaddr_storage& to) const;
    void abandon(Item item);
    void release(Item item);

    const int socket_;
    Client& client_;
    const u64 discardTimeout_;
    std::list<Sender> senders_; // the one heard last at the back
    std::map<Common::Endpoint, std::list<Sender>::iterator> byEndpoint_;
    std::list<Unfinished> unfinished_; // by deadline
};

} // namespace AaSysComGw::Udpcp
