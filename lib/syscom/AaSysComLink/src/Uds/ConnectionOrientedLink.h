// The UNIX-socket link. Each peer has a socket, and an EU that connects and reads this socket. Another EU
// owns the link's CPIDs and writes to all sockets. Messages for a full socket wait in the peer's backlog and
// are tried again every millisecond, so a slow peer does not delay the others.
//
// Each new connection has a new socket object, so no thread sends on a descriptor that another one has
// closed. The locks only protect pointers; don't send or wait while holding one.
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

    // For the sending EU. Sends the message, or keeps it in the backlog. Returns false if the peer was never
    // connected. Throws SocketSendException on failure.
    bool send(AaMessage& message);
    bool sendWaiting(); // false if messages still wait

private:
    void runThread();
    void setSocket(UDSSocketConnector::Socket socket);
    UDSSocketConnector::Socket getSocket(); // NULL if it was never connected

    const TAaSysComSicad address_;
    UDSSocketConnector connector_;
    std::mutex lock_; // protects the next two
    UDSSocketConnector::Socket socket_;
    bool wasConnected_ = false;
    helpers::ThreadRT eu_;

    Backlog backlog_; // only used by the sending EU
};

// Exists until the process ends.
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

    std::mutex socketsLock_; // protects peers_
    std::map<TAaSysComSicad, std::shared_ptr<UDSPeer>> peers_;
    std::set<std::shared_ptr<UDSPeer>> behind_; // peers with a backlog; only used by the sending EU
    helpers::ThreadRT senderThread_;
};

} // namespace AaSysComLink
