// One established TCP connection of a server or a client. It has three EUs:
//
//     outgoing handler   owns the CPID; writes the messages sent to it into the outgoing buffer
//     reader             does the same for messages that other nodes send through the kernel's sockets
//     socket handler     reads from the TCP socket, and sends the buffer through it
//
// Writers never wait for the peer: a message that doesn't fit the buffer is lost as a whole. Any thread may
// call end(). The owner sees that at endEvent() and calls close(), which waits for the three EUs before it
// frees anything.
#pragma once
#include "Statistics.h"
#include <atomic>
#include <memory>
#include <vector>

namespace testPort {
class Connection {
public:
    // Everything that differs between a server and a client.
    struct Setup {
        bool ofServer;
        std::string name;
        TAaSysComCpid cpid;
        TAaProEuId phantom; // gets the CPID after the connection
        TAaProEuPriority rxPriority, txPriority;
        u32 apiBufferSize; // 0: as configured
        std::function<bool(std::span<const u8>)> receive;
        std::function<bool(AaMessage&)> transmit; // writes a message to a piece from reserve()
        std::function<void()> reset;
    };
    struct Figures {
        u32 bufferSize = 0, lostMessages = 0;
        Extremes sent, received;
    };

    Connection(Setup setup, AaDescriptor socket);
    bool start(); // call close() even if it fails
    void end();
    int endEvent() const { return endEvent_.get(); }
    void close();

    bool peerHasLeft() const;
    Figures figures() const;
    // Reserves room in the buffer of the connection whose transmit function calls it. NULL: no room.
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
    const std::string label_; // at the start of its prints
    AaDescriptor socket_, kernelSocket_;
    const Event endEvent_, dataEvent_;
    std::atomic<bool> ending_{false}, closing_{false};
    TAaProEuId outgoingHandler_ = 0, reader_ = 0, socketHandler_ = 0;
    TAaSysComCpid privateCpid_ = 0; // the outgoing handler's own; setup_.cpid can be taken from it

    mutable std::mutex mutex_;     // guards the members below
    std::unique_ptr<u8[]> buffer_; // a CBipBuffer
    bool awaitsData_ = false;      // the socket handler waits for dataEvent_
    Figures figures_;
};
} // namespace testPort
