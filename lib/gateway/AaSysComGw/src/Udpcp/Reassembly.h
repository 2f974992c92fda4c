// The receiving part, for one socket. It combines fragments, delivers each message once and acknowledges.
//
// A fragment is stored before it is acknowledged, and the last one is acknowledged only when the client has
// the message. Any host can send data here. So incomplete messages are on the heap, not in the pool, and
// their number and that of senders is limited; the one that is idle for longest is removed first.
#pragma once
#include "AaSysComGwUtils.h"
#include "Client.h"
#include "Packet.h"
#include <bitset>
#include <list>
#include <map>

namespace AaSysComGw::Udpcp {

// The ids of a sender's messages that were delivered since its sync. The latest may be repeated at any time,
// because its acknowledgement may be lost; earlier ones only if the network duplicates or delays packets.
class DeliveredIds {
public:
    bool contains(u16 id) const { return id == latest_ || (distance(id) < window && behind_[distance(id)]); }
    void add(u16 id);
    void forgetAllButLatest() { behind_.reset(); }

private:
    static constexpr u32 window = 1024;

    u16 distance(u16 id) const { return u16(highest_ - id); } // ids start again after the highest one

    u16 latest_ = syncId, highest_ = syncId;
    std::bitset<window> behind_; // by their distance
};

class Reassembly {
public:
    Reassembly(int socket, Client& client, u32 discardTimeoutMs);

    void handleDataPacket(const Header& header, const sockaddr_storage& from, std::span<u8> data, u64 now);
    // Returns when to call this again.
    std::optional<u64> discardOverdue(u64 now);

private:
    static constexpr size_t mostSenders = 4096, mostUnfinished = 256, mostUnfinishedOfSender = 4;

    using Fragments = std::bitset<mostFragments>;
    struct Sender;
    struct Unfinished {
        Sender& sender;
        Header first; // of the first fragment that arrived
        u32 fragmentSize;
        std::unique_ptr<u8[]> data;
        Fragments stored;
        Fragments promised; // acknowledged, now or in an abandoned attempt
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
    // True: acknowledge the fragment.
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
    std::list<Sender> senders_; // the latest active one is last
    std::map<Common::Endpoint, std::list<Sender>::iterator> byEndpoint_;
    std::list<Unfinished> unfinished_; // by deadline
};

} // namespace AaSysComGw::Udpcp
