#include "Transmitter.h"
#include "AaClock.h"
#include "AaSysComInternal.h"
#include "AaWire.h"
#include "UdpcpPrint.h"
#include <thread>

namespace AaSysComGw::Udpcp {

namespace {

bool isValid(const Request& request, int socketFamily)
{
    const Endpoint peer(request.peer);
    if (peer.family != socketFamily)
        txPrint.err("message is not valid, invalid family %d", peer.family);
    else if (!peer.port)
        txPrint.err("message is not valid, target port == 0");
    else if (request.data.size() > UDPCP_MAX_DATA_LENGTH)
        txPrint.err("message is not valid, message size too long %d max possible %d",
                    int(request.data.size()), UDPCP_MAX_DATA_LENGTH);
    else
        return true;
    txPrint.err("message is not valid, discarding");
    return false;
}

bool shouldLogLoss(const Request& request, std::source_location line = std::source_location::current())
{
    return !request.buffer.get_deleter().isSysComMessage || aaSysComShouldLogLoss(request.buffer.get(), line);
}

void giveUp(Request request, Client& client)
{
    count(&UDPCP_Statistics::messagesUndelivered);
    client.reportUndelivered(request);
    txPrint.dbg("Undelivered: ID=0x%X length=%d", aaLoadBig<u32>(request.buffer.get()),
                int(request.data.size()));
    discard(std::move(request));
}

} // namespace

void discard(Request request)
{
    constexpr u32 undelivered = 11;
    constexpr i32 noMinorCode = 0xFFFF;
    AaSysComMsgDropHistoryAddMsg(request.buffer.get(), AASYSCOM_GW_CPID, EAaSysComMsgDropHistoryError_Udpcp,
                                 undelivered, noMinorCode);
}

void Transmitter::send(Request request, int family, Client& client)
{
    if (!isValid(request, family))
        return discard(std::move(request));
    request.flags = withChecksum(request.flags) | (parameters_.ackMode ? Flag::singleAck : 0);
    const auto [place, isNew] =
        queues_.try_emplace({request.socket, request.peer}, request.socket, request.peer, client);
    if (isNew)
        count(&UDPCP_Statistics::txNodeQueuesCreated);
    Queue& queue = place->second;
    queue.waiting.push_back(std::move(request));
    sendNext(queue);
}

void Transmitter::sendNext(Queue& queue)
{
    while (!queue.deadline && !queue.waiting.empty()) {
        Header& flight = queue.flight;
        if (flight.messageId == syncId) {
            flight = {.flags = withChecksum(Flag::data)};
        } else {
            const Request& request = queue.waiting.front();
            flight.flags = request.flags;
            flight.dataLength = u16(request.data.size());
            flight.fragmentAmount =
                u8(std::max((flight.dataLength + fragmentSize(queue) - 1) / fragmentSize(queue), 1u));
        }
        queue.acknowledged.reset();
        queue.resends = 0;
        count(&UDPCP_Statistics::messagesSent);
        sendFragments(queue);
        if (flight.has(Flag::noAck))
            finishFlight(queue);
        else
            startTimer(queue);
    }
}

// Sends the fragments that are not acknowledged.
void Transmitter::sendFragments(const Queue& queue) const
{
    std::span<const u8> rest = queue.waiting.front().data.first(queue.flight.dataLength);
    u32 sent = 0;
    for (Header header = queue.flight; header.fragmentNumber < header.fragmentAmount;
         ++header.fragmentNumber) {
        const auto fragment = rest.first(std::min<size_t>(rest.size(), fragmentSize(queue)));
        rest = rest.subspan(fragment.size());
        if (queue.acknowledged[header.fragmentNumber])
            continue;
        sendPacket(queue.socket, queue.peer, header, fragment);
        if (parameters_.sendDelay && parameters_.burstSize && ++sent % parameters_.burstSize == 0) {
            txPrint.dbg("Loadbalancing delay between fragment sends for %u ms", parameters_.sendDelay);
            std::this_thread::sleep_for(std::chrono::milliseconds(parameters_.sendDelay));
        }
    }
}

void Transmitter::finishFlight(Queue& queue)
{
    u16& id = queue.flight.messageId;
    if (id == syncId)
        subscribers_.notify(queue.socket, queue.peer, EAaSysComGwRouteStatus_Up);
    else
        queue.waiting.pop_front();
    if (++id == syncId)
        ++id;
}

void Transmitter::handleAck(const Ack& ack)
{
    const auto found = queues_.find({ack.socket, ack.peer});
    if (found == queues_.end())
        return txPrint.wrn(
            "received ack from node which we do not have a queue IP <QOXMCU_65>0x%x</QOXMCU_65> port %d",
            aaLoadBig<u32>(ack.peer.address.data()), ack.peer.port);
    Queue& queue = found->second;
    const Header& flight = queue.flight;
    if (ack.messageId != flight.messageId) {
        txPrint.dbg("Received ack with ID %d, current queue msgID %d -> discarding delayed ack",
                    ack.messageId, flight.messageId);
        return;
    }
    if (!queue.deadline) {
        txPrint.dbg(
            "Ack for ID %d received, but the TX queue is empty msgID for queue %d -> discarding delayed ack",
            ack.messageId, flight.messageId);
        return;
    }
    // Only a new acknowledgement extends the time. Otherwise, a peer could block the queue forever.
    if (ack.fragmentNumber >= flight.fragmentAmount || queue.acknowledged[ack.fragmentNumber])
        return;
    queue.acknowledged.set(ack.fragmentNumber);
    stopTimer(queue);
    if (!flight.has(Flag::singleAck) && queue.acknowledged.count() < flight.fragmentAmount) {
        if (txPrint.isOn()) [[unlikely]]
            txPrint.dbg("resetting resend timer for node IP <QOXMCU_65>%s</QOXMCU_65> port %d",
                        EndpointText(queue.peer).host, ack.peer.port);
        return startTimer(queue);
    }
    if (txPrint.isOn()) [[unlikely]]
        txPrint.dbg("resend timer canceled for node IP <QOXMCU_65>%s</QOXMCU_65> port %d",
                    EndpointText(queue.peer).host, ack.peer.port);
    txPrint.dbg("removing msg (ID %d) from queue, ack(s) received successfully", flight.messageId);
    finishFlight(queue);
    sendNext(queue);
}

std::optional<u64> Transmitter::nextDeadline() const
{
    return deadlines_.empty() ? std::nullopt : std::optional(deadlines_.begin()->first);
}

void Transmitter::resendOverdue()
{
    for (const u64 now = aaNow(); nextDeadline().value_or(now) < now;) {
        Queue& queue = *deadlines_.begin()->second;
        if (txPrint.isOn()) [[unlikely]]
            txPrint.dbg("Received resend timer for node <QOXMCU_65>%s</QOXMCU_65> messageID %d",
                        EndpointText(queue.peer).host, queue.flight.messageId);
        stopTimer(queue);
        if (queue.resends < parameters_.resendRetries)
            resend(queue);
        else
            flush(queue);
    }
}

void Transmitter::resend(Queue& queue)
{
    count(&UDPCP_Statistics::resends);
    sendFragments(queue);
    ++queue.resends;
    const EndpointText peer(queue.peer);
    if (shouldLogLoss(queue.waiting.front()))
        txPrint.wrn(
            "Resending message seqNum=%d length=%d receiver (<QOXMCU_65>%s</QOXMCU_65>:%d) resentNbr=%d",
            queue.flight.messageId, queue.flight.dataLength, peer.host, peer.port, queue.resends);
    startTimer(queue);
}

void Transmitter::flush(Queue& queue)
{
    const bool wasSync = queue.flight.messageId == syncId;
    const bool shouldLog = shouldLogLoss(queue.waiting.front());
    const EndpointText peer(queue.peer);
    if (shouldLog)
        txPrint.wrn("Flushing %d messages from nodes queue, peer IP <QOXMCU_65>%s</QOXMCU_65> port %d is not "
                    "responding",
                    int(queue.unanswered + wasSync), peer.host, peer.port);
    if (wasSync) {
        count(&UDPCP_Statistics::messagesUndelivered);
        if (shouldLog)
            txPrint.wrn("Peer IP <QOXMCU_65>%s</QOXMCU_65> port %d did not respond to the sync message",
                        peer.host, peer.port);
    }
    giveUpWaiting(queue, queue.unanswered);
    queue.flight.messageId = syncId;
    subscribers_.notify(queue.socket, queue.peer,
                        wasSync ? EAaSysComGwRouteStatus_SetupFailed : EAaSysComGwRouteStatus_Lost);
    sendNext(queue);
}

void Transmitter::giveUpWaiting(Queue& queue, size_t count)
{
    for (; count > 0; --count, queue.waiting.pop_front())
        giveUp(std::move(queue.waiting.front()), queue.client);
}

void Transmitter::forgetSocket(int socket)
{
    for (auto at = queues_.lower_bound({socket, {}}); at != queues_.end() && at->second.socket == socket;
         at = queues_.erase(at)) {
        stopTimer(at->second);
        giveUpWaiting(at->second, at->second.waiting.size());
    }
}

void Transmitter::startTimer(Queue& queue)
{
    if (txPrint.isOn()) [[unlikely]]
        txPrint.dbg("creating resend timer for node IP <QOXMCU_65>%s</QOXMCU_65> port %d timeout value %d ms",
                    EndpointText(queue.peer).host, Endpoint(queue.peer).port, parameters_.resendTimeout);
    queue.unanswered = queue.waiting.size();
    queue.deadline = aaNow() + parameters_.resendTimeout * aaMillisecond;
    deadlines_.emplace(queue.deadline, &queue);
}

void Transmitter::stopTimer(Queue& queue)
{
    deadlines_.erase({std::exchange(queue.deadline, 0), &queue});
}

} // namespace AaSysComGw::Udpcp
