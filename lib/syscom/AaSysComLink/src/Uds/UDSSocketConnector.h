// Brings up the connection to one peer, as often as it is asked to. Both ends find the socket's path from the
// folder of a tag and their two node ids; one listens there, the other connects.
#pragma once
#include "AaSysComLink.h"
#include "Sockets/SocketInterface.h"
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <string>

namespace AaSysComLink {

class UDSSocketConnector {
public:
    using Socket = std::shared_ptr<SocketInterface>;

    UDSSocketConnector(TAaSysComNid peerNid, bool isServer) : peerNid_(peerNid), isServer_(isServer) {}

    // Tries until the connection stands; NULL once it is aborted.
    Socket establishConnection();
    // From any thread, for good. It also wakes whoever waits on the last connection.
    void abort();
    bool pause(); // between two tries; false once it is aborted

private:
    std::string prepareSockAddr() const;
    Socket establishConnectionServerSide(const std::string& path);
    Socket establishConnectionClientSide(const std::string& path);
    bool watch(const Socket& socket);

    const TAaSysComNid peerNid_;
    const bool isServer_;
    std::mutex mutex_;
    std::condition_variable aborted_;
    std::atomic<bool> running_{true};
    std::weak_ptr<SocketInterface> watched_; // what abort() has to shut down
};

} // namespace AaSysComLink
