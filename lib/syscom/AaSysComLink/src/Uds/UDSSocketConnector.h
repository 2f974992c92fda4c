// Connects to one peer, and connects again when it is asked to. Both ends derive the socket's path from their
// node ids and a tag with the folder. One end listens there, the other connects.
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

    // Tries until the peer is connected. Returns NULL after abort().
    Socket establishConnection();
    // Ends all attempts and shuts down the last connection, which wakes its reader. For any thread.
    void abort();
    bool pause(); // waits between two attempts; false after abort()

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
