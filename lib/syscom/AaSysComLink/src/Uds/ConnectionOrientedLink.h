// The UNIX-socket link. Each peer has one socket and one EU, which connects it, reads it and connects it
// again; one further EU owns the link's CPIDs and writes to all of them.
//
// A new connection is a new socket object, so a send never meets a descriptor that was closed under it. The
// locks guard pointers only: nobody sends or waits under them.
#pragma once
#include "AaMessage.h"
#include "AaThread.h"
#include "UDSSocketConnector.h"
#include <map>

namespace AaSysComLink {

class UDSPeer {
public:
    UDSPeer(TAaSysComSicad address, bool isServer);

    void stop(); // returns when its EU has ended
    // False while it has never been connected. Failures are thrown as SocketSendException.
    bool send(const AaMessage& message);
    bool wouldReturn(const AaMessage& message) const;

private:
    void runThread();
    void setSocket(UDSSocketConnector::Socket socket);

    const TAaSysComSicad address_;
    UDSSocketConnector connector_;
    std::mutex lock_; // on the next two
    UDSSocketConnector::Socket socket_;
    bool wasConnected_ = false;
    bool isStuck_ = false; // the sending EU's own
    helpers::ThreadRT eu_;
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
    helpers::ThreadRT senderThread_;
};

} // namespace AaSysComLink
