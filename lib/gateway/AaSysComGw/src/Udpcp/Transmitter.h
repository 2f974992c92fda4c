// The sending part, in the task. There is a queue for each pair of socket and peer, because a peer
// distinguishes its senders by their socket. A queue begins with a sync and has one message in flight.
// Fragments without acknowledgement are sent again. After the last resend, all messages are dropped that
// waited then. Later ones are tried again, because the peer may have come back and asked for them.
#pragma once
#include "Client.h"
#include "LinkSubscribers.h"
#include "Packet.h"
#include <bitset>
#include <deque>

namespace AaSysComGw::Udpcp {

struct Ack {
    int socket;
    Common::Endpoint peer;
    u16 messageId;
    u8 fragmentNumber;
};

// Frees the request, with a drop record.
void discard(Request request);

class Transmitter {
public:
    Transmitter(const UDPCP_StartParameters& parameters, const LinkSubscribers& subscribers)
        : parameters_(parameters), subscribers_(subscribers)
    {
    }

    // family and client are those of the request's socket.
    void send(Request request, int family, Client& client);
    void handleAck(const Ack& ack);
    void resendOverdue();
    std::optional<u64> nextDeadline() const;
    // Reports all messages that wait for this socket as undelivered.
    void forgetSocket(int socket);

private:
    struct Queue {
        int socket;
        sockaddr_storage peer;
        Client& client;
        std::deque<Request> waiting; // the first one is in flight, unless the sync is
        // The header of the message in flight. If there is none, only the id counts: that of the next
        // message. syncId means that the peer is not synchronized.
        Header flight;
        std::bitset<mostFragments> acknowledged;
        u32 resends = 0;
        u64 deadline = 0;      // 0: nothing is in flight
        size_t unanswered = 0; // messages that waited when it was last sent
    };

    u16 withChecksum(u16 flags) const { return flags | (parameters_.crcInUse ? Flag::checksum : 0); }
    u32 fragmentSize(const Queue& queue) const { return parameters_.mtu - overheadOf(queue.peer.ss_family); }
    void sendNext(Queue& queue);
    void sendFragments(const Queue& queue) const;
    void finishFlight(Queue& queue);
    void resend(Queue& queue);
    void flush(Queue& queue);
    void giveUpWaiting(Queue& queue, size_t count);
    void startTimer(Queue& queue);
    void stopTimer(Queue& queue);

    const UDPCP_StartParameters& parameters_;
    const LinkSubscribers& subscribers_;
    std::map<Link, Queue> queues_;
    std::set<std::pair<u64, Queue*>> deadlines_;
};

} // namespace AaSysComGw::Udpcp
