#include "Reassembly.h"
#include "AaClock.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "UdpcpPrint.h"

namespace AaSysComGw::Udpcp {

void DeliveredIds::add(u16 id)
{
    if (behind_.none() || distance(id) >= window)
        behind_ <<= u16(id - std::exchange(highest_, id));
    behind_.set(distance(id));
    latest_ = id;
}

Reassembly::Reassembly(int socket, Client& client, u32 discardTimeoutMs)
    : socket_(socket), client_(client), discardTimeout_(discardTimeoutMs * aaMillisecond)
{
}

void Reassembly::handleDataPacket(const Header& header, const sockaddr_storage& from, std::span<u8> data,
                                  u64 now)
{
    if (!isValidData(header, u32(data.size()), from))
        return;
    if (header.isFragmented() && header.isLast() && !byEndpoint_.contains(from)) {
        count(&UDPCP_Statistics::invalidPackets);
        return rxPrint(refusal(Err), "DROPPED - no queue found for %s",
                       describeFragment(header, from).c_str());
    }
    Sender& sender = findOrAddSender(from);
    if (header.messageId == syncId) {
        handleSync(sender, from);
        return acknowledge(header, from);
    }
    if (isAlreadyReceived(sender, header.messageId, now)) {
        rxPrint.dbg("Message ID [%d] is allready received, discarding datagram !!!", header.messageId);
        Header repeated = header;
        repeated.flags |= Flag::duplicate;
        return acknowledge(repeated, from);
    }
    rxPrint.dbg("Received DATA packet messageID[%d] fragment number[%d]", header.messageId,
                header.fragmentNumber);
    if (header.isFragmented() ? store(sender, header, from, data, now)
                              : deliver(sender, header, from, data, now))
        acknowledge(header, from);
}

Reassembly::Sender& Reassembly::findOrAddSender(const Endpoint& endpoint)
{
    if (const auto known = byEndpoint_.find(endpoint); known != byEndpoint_.end()) {
        senders_.splice(senders_.end(), senders_, known->second);
        return senders_.back();
    }
    rxPrint.dbg("RX queue does not exist for the sender");
    if (senders_.size() == mostSenders) {
        rxPrint(refusal(Wrn),
                "More than %zu senders on socket %d, forgetting the one that was silent longest", mostSenders,
                socket_);
        for (Sender& oldest = senders_.front(); !oldest.unfinished.empty();)
            release(oldest.unfinished.front());
        byEndpoint_.erase(senders_.front().endpoint);
        senders_.pop_front();
    }
    count(&UDPCP_Statistics::rxNodeQueuesCreated);
    byEndpoint_[endpoint] = senders_.insert(senders_.end(), Sender{endpoint});
    return senders_.back();
}

void Reassembly::handleSync(Sender& sender, const sockaddr_storage& from)
{
    rxPrint.dbg("Received SYNC message from IP <QOXMCU_65>%s</QOXMCU_65> port %d", EndpointText(from).host,
                sender.endpoint.port);
    sender.delivered = {};
    while (!sender.unfinished.empty()) // other messages will have the same ids
        abandon(sender.unfinished.front());
}

bool Reassembly::isAlreadyReceived(Sender& sender, u16 id, u64 now) const
{
    if (now - sender.deliveredAt > discardTimeout_) // a tool may start again without a sync
        sender.delivered.forgetAllButLatest();
    return sender.delivered.contains(id);
}

bool Reassembly::store(Sender& sender, const Header& header, const sockaddr_storage& from, std::span<u8> data,
                       u64 now)
{
    const u32 fragmentSize = fragmentSizeOf(header, u32(data.size()));
    const Item item = findOrAddItem(sender, header, fragmentSize);
    if (!belongsTo(*item, header, fragmentSize, from))
        return false;
    if (std::exchange(item->deadline, now + discardTimeout_))
        rxPrint.dbg("Resetting discard timer for messageID %d", header.messageId);
    else
        rxPrint.dbg("Created discard timer for messageID %d", header.messageId);
    unfinished_.splice(unfinished_.end(), unfinished_, item);

    const u32 number = header.fragmentNumber;
    if (!item->stored[number]) {
        std::ranges::copy(data, &item->data[number * fragmentSize]);
        item->stored.set(number);
        item->promised.set(number);
    }
    if (item->stored.count() < header.fragmentAmount) {
        rxPrint.dbg("messageID[%d] is still incomplete", header.messageId);
        // The sender does not repeat fragments that an abandoned attempt has acknowledged. So don't
        // acknowledge the last missing one, or the sender would not notice the loss.
        return !header.has(Flag::singleAck) && item->promised.count() < header.fragmentAmount;
    }
    if (!deliver(sender, item->first, from, {item->data.get(), header.dataLength}, now)) {
        item->stored.reset(number); // tried again when it is sent again
        item->promised.reset(number);
        return false;
    }
    if (header.has(Flag::singleAck) && !header.isLast())
        rxPrint.inf("message ID %d fragments received in out of order", header.messageId);
    rxPrint.dbg("Discard timer for messageID %d CANCELED", header.messageId);
    release(item);
    return true;
}

Reassembly::Item Reassembly::findOrAddItem(Sender& sender, const Header& header, u32 fragmentSize)
{
    for (const Item item : sender.unfinished)
        if (item->first.messageId == header.messageId)
            return item;
    const Header& before = sender.abandoned.first;
    const bool isSecondAttempt = before.messageId == header.messageId &&
                                 before.dataLength == header.dataLength &&
                                 before.fragmentAmount == header.fragmentAmount;
    const Fragments promised = isSecondAttempt ? std::exchange(sender.abandoned, {}).promised : Fragments{};
    if (!sender.unfinished.empty())
        rxPrint(refusal(Wrn), "There is a previous message in the RX queue");
    if (sender.unfinished.size() == mostUnfinishedOfSender) {
        abandon(sender.unfinished.front());
    } else if (unfinished_.size() == mostUnfinished) {
        rxPrint(refusal(Wrn), "More than %zu unfinished messages on socket %d, discarding the oldest",
                mostUnfinished, socket_);
        abandon(unfinished_.begin());
    }
    unfinished_.push_back({sender,
                           header,
                           fragmentSize,
                           std::make_unique_for_overwrite<u8[]>(header.dataLength),
                           {},
                           promised});
    return sender.unfinished.emplace_back(std::prev(unfinished_.end()));
}

bool Reassembly::belongsTo(const Unfinished& item, const Header& header, u32 fragmentSize,
                           const sockaddr_storage& from)
{
    if (item.first.dataLength != header.dataLength)
        rxPrint(refusal(Err), "DROPPED: packet data length's changed, %s - was %u, is %u",
                describeFragment(header, from).c_str(), item.first.dataLength, header.dataLength);
    else if (item.fragmentSize != fragmentSize) // length and size determine the amount
        rxPrint(refusal(Err),
                "fragment size missmatch between msg [id=0x%x] fragments (first one %d this %d)",
                header.messageId, item.fragmentSize, fragmentSize);
    else
        return true;
    return false;
}

bool Reassembly::deliver(Sender& sender, const Header& first, const sockaddr_storage& from,
                         std::span<u8> data, u64 now)
{
    constexpr u32 stampPoint = 8;
    if (!aaSysComPoolHasRoomFor(data.data(), data.size(), AASYSCOM_GW_CPID))
        return false;
    rxPrint.dbg("messageID[%d] completed (size=%d), sending to recipient[%d]", first.messageId,
                first.dataLength, client_.euId);
    if (aaSysComIsAdmissible(data.data(), data.size()))
        AaSysComSetPmTimestamp(data.data(), stampPoint);
    if (!client_.deliver({socket_, from, first.flags, data})) {
        rxPrint.err("Message item allocation failed");
        return false;
    }
    count(&UDPCP_Statistics::messagesDelivered);
    sender.delivered.add(first.messageId);
    sender.deliveredAt = now;
    if (sender.abandoned.first.messageId == first.messageId)
        sender.abandoned = {};
    return true;
}

void Reassembly::acknowledge(const Header& header, const sockaddr_storage& to) const
{
    if (header.has(Flag::noAck))
        return;
    rxPrint.dbg("ACK is required for fragment (ID=%d FA=%d FN=%d SingleAckMode=%s)", header.messageId,
                header.fragmentAmount, header.fragmentNumber, header.has(Flag::singleAck) ? "TRUE" : "FALSE");
    sendPacket(socket_, to, header.ack());
}

std::optional<u64> Reassembly::discardOverdue(u64 now)
{
    while (!unfinished_.empty()) {
        if (const u64 deadline = unfinished_.front().deadline; deadline > now)
            return deadline;
        rxPrint.wrn("Received Discarding Timer for seqNum[%d]", unfinished_.front().first.messageId);
        count(&UDPCP_Statistics::discardTimerExpiries);
        abandon(unfinished_.begin());
    }
    return std::nullopt;
}

void Reassembly::abandon(Item item)
{
    item->sender.abandoned = {item->first, item->promised};
    release(item);
}

void Reassembly::release(Item item)
{
    std::erase(item->sender.unfinished, item);
    unfinished_.erase(item);
}

} // namespace AaSysComGw::Udpcp
