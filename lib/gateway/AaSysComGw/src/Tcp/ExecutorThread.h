// An EU "syscom_tcp_N". Each connection always stays with one executor, which connects, reads, writes and
// closes it without a lock. Under load, one system call sends or reads many messages. An executor never waits
// for another thread.
#pragma once
#include "PeerData.h"
#include "Print.h"
#include "Transport/Transport.h"

namespace AaSysComGw::Tcp {

using Common::patience;

enum ExecutorAction {
    ExecutorAction_Connect,
    ExecutorAction_Accept,
    ExecutorAction_Send,
    ExecutorAction_Receive,
    ExecutorAction_Close
};

struct ExecutorControlMsg {
    ExecutorAction action;
    Peer peer;
    Common::OutgoingMessage outgoing;
    std::optional<std::promise<void>> done;
};

class ExecutorThread final : public Common::PeerThread<PeerData, ExecutorControlMsg> {
public:
    ExecutorThread(Receiver& receiver, Subscribers& subscribers)
        : receiver_(receiver), subscribers_(subscribers)
    {
    }

    // For any thread.
    void adopt(Peer peer);
    void send(Peer peer, Common::OutgoingMessage outgoing);
    // Reads the connection's input, to notice its end, and sends probes to the peer.
    std::future<void> catchUp(Peer peer);
    std::future<void> close(Peer peer);

private:
    // ExecutorThread.cpp: orders, events and timers
    std::future<void> ask(ExecutorAction action, Peer peer);
    void obey(ExecutorControlMsg& order) override;
    void handleSocketEvent(u32 events, const Peer& peer) override;
    int finishRound() override;
    void handleTimer(const Peer& peer) override;
    void awaitNext(const Peer& peer);
    bool setUpEvents(const Peer& peer, u32 events);

    // ExecutorConnection.cpp: connecting and closing
    void handleConnect(const Peer& peer);
    void handleConnectStatus(const Peer& peer);
    void handleConnected(const Peer& peer);
    void askForLife(PeerData& peer);
    void controlSilence(const Peer& peer);
    void handleShutdownOnSocket(const Peer& peer, EAaSysComGwRouteStatus status);
    void handleRefresh(const Peer& peer);
    void handleClose(const Peer& peer);

    // ExecutorData.cpp: messages
    void handleAddData(const Peer& peer, Common::OutgoingMessage outgoing);
    void controlTtl(PeerData& peer);
    void handleSend(PeerData& peer);
    bool handleReceive(const Peer& peer);
    bool reassembledMsgsFromBuffer(const Peer& peer);

    Receiver& receiver_;
    Subscribers& subscribers_;
    std::vector<Peer> toSend_; // peers whose queues were empty before this round
};

} // namespace AaSysComGw::Tcp
