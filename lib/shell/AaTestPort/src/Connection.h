// One established TCP connection of a server or a client, with three EUs:
//
//     outgoing handler   owns the CPID; writes what is sent there into the outgoing buffer
//     reader             the same for what other nodes send to that address through the kernel's sockets
//     socket handler     reads the TCP socket, and alone writes to it: it drains the buffer
//
// Writers never wait for the peer: what finds no room is lost, whole. Nobody polls by the clock. Anybody may
// call end(); the owner sees that at endEvent() and calls close(), which awaits the three before anything is
// freed.
#pragma once
#include "Statistics.h"
#include <atomic>
#include <memory>
#include <vector>

namespace testPort {
class Connection {
public:
    // All in which the two kinds differ.
    struct Setup {
        bool ofServer;
        std::string name;
        TAaSysComCpid cpid;
        TAaProEuId phantom; // gets the CPID afterwards
        TAaProEuPriority rxPriority, txPriority;
        u32 apiBufferSize; // 0: as configured
        std::function<bool(std::span<const u8>)> receive;
        std::function<bool(AaMessage&)> transmit; // writes to one piece from reserve()
        std::function<void()> reset;
    };
    struct Figures {
        u32 bufferSize = 0, lostMessages = 0;
        Extremes sent, received;
    };

    Connection(Setup setup, AaDescriptor socket);
    bool start(); // after a failure too the connection has to be closed
    void end();
    int endEvent() const { return endEvent_.get(); }
    void close();

    bool peerHasLeft() const;
    Figures figures() const;
    // In the outgoing buffer of the connection whose transmit function calls it; NULL without room.
    static u8* reserve(u32 size);

private:
    class SocketHandler;

    u32 bufferSize() const;
    void handleOutgoing();
    AaDescriptor openKernelSocket() const;
    void readKernelSocket();
    void write(AaMessage& message);

    const Setup setup_;
    const AaFeaturePrint print_;
    const std::string label_; // begins its prints
    AaDescriptor socket_, kernelSocket_;
    const Event endEvent_, dataEvent_;
    std::atomic<bool> ending_{false}, closing_{false};
    TAaProEuId outgoingHandler_ = 0, reader_ = 0, socketHandler_ = 0;
    TAaSysComCpid privateCpid_ = 0; // of the outgoing handler: the other can be taken from it

    mutable std::mutex mutex_;     // for the rest
    std::unique_ptr<u8[]> buffer_; // a CBipBuffer
    bool awaitsData_ = false;      // the socket handler wants dataEvent_
    Figures figures_;
};
} // namespace testPort
