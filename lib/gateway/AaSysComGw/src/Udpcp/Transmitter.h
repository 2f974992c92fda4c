// The sending half, in the task: a queue for each socket and peer, because that is the pair by which a peer
// tells its senders apart. A queue begins with a sync and has one message in flight; what is not acknowledged
// in time is sent again, and after the last resend the whole queue is given up.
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

// Frees it, with a drop record.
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
    // What waits for it is undelivered.
    void forgetSocket(int socket);

private:
    struct Queue {
        int socket;
        sockaddr_storage peer;
        Client& client;
        std::deque<Request> waiting; // the first is in flight, unless the sync is
        Header flight;               // of what is in flight, or else the next id; syncId: not synchronized
        std::bitset<mostFragments> acknowledged;
        u32 resends = 0;
        u64 deadline = 0; // 0: nothing is in flight
    };

    u16 withChecksum(u16 flags) const { return flags | (parameters_.crcInUse ? Flag::checksum : 0); }
    u32 fragmentSize(const Queue& queue) const { return parameters_.mtu - overheadOf(queue.peer.ss_family); }
    void sendNext(Queue& queue);
    void sendFragments(const Queue& queue) const;
    void finishFlight(Queue& queue);
    void resend(Queue& queue);
    void flush(Queue& queue);
    void giveUpWaiting(Queue& queue);
    void startTimer(Queue& queue);
    void stopTimer(Queue& queue);

    const UDPCP_StartParameters& parameters_;
    const LinkSubscribers& subscribers_;
    std::map<Link, Queue> queues_;
    std::set<std::pair<u64, Queue*>> deadlines_;
};

} // namespace AaSysComGw::Udpcp
