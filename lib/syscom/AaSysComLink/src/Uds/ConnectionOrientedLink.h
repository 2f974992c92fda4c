// The UNIX-socket link. Each peer has one socket and one EU, which connects it, reads it and connects it
// again; one further EU owns the link's CPIDs and writes to all of them. What a full socket does not take is
// kept with its peer, and tried again each millisecond, so that a slow peer holds up no other one.
//
// A new connection is a new socket object, so a send never meets a descriptor that was closed under it. The
// locks guard pointers only: nobody sends or waits under them.
#pragma once
#include "AaMessage.h"
#include "AaThread.h"
#include "Threads/Backlog.h"
#include "UDSSocketConnector.h"
#include <map>
#include <set>

namespace AaSysComLink {

class UDSPeer {
public:
    UDSPeer(TAaSysComSicad address, bool isServer);

    void stop(); // returns when its EU has ended
    bool wouldReturn(const AaMessage& message) const;

    // For the sending EU. Keeps a message that has to wait. False while it has never been connected; failures
    // are thrown as SocketSendException.
    bool send(AaMessage& message);
    bool sendWaiting(); // false while some have to wait on

private:
    void runThread();
    void setSocket(UDSSocketConnector::Socket socket);
    UDSSocketConnector::Socket getSocket(); // NULL while it has never been connected

    const TAaSysComSicad address_;
    UDSSocketConnector connector_;
    std::mutex lock_; // on the next two
    UDSSocketConnector::Socket socket_;
    bool wasConnected_ = false;
    helpers::ThreadRT eu_;

    Backlog backlog_; // the sending EU's own
};

// It lasts as long as the process.
class ConnectionOrientedLink {
public:
    ConnectionOrientedLink();

    void createSocket(const SAaSysComUdsLinkRouteRegReq& route); // connects in the background
    void deleteSocket(TAaSysComSicad peerSicAddr);

private:
    void runSender();
    void sendMessage(AaMessage& message);
    bool sendOnSocket(AaMessage& message);
    std::shared_ptr<UDSPeer> find(TAaSysComSicad peerSicAddr);

    std::mutex socketsLock_; // on peers_
    std::map<TAaSysComSicad, std::shared_ptr<UDSPeer>> peers_;
    std::set<std::shared_ptr<UDSPeer>> behind_; // with messages that wait; the sending EU's own
    helpers::ThreadRT senderThread_;
};

} // namespace AaSysComLink
