// One transfer's socket and its peer: sending with patience, and waiting for the packet that is due.
//
// Whatever does not come from the peer is answered with an ERROR and does not touch the transfer. The peer is
// an address and a port; only a client, until its first answer, takes any port of the server for it. Block
// numbers wrap, so "older" means up to half their range behind.
#pragma once
#include "AaDescriptor.h"
#include "Packet.h"
#include <vector>

namespace tftp {

class Connection {
public:
    // False, with a print, when there is no socket.
    Connection(Address local, Address peer, Timing timing);
    explicit operator bool() const { return bool(socket_); }
    const Address& peer() const { return peer_; }
    u16 ownPort() const;
    u32 resends() const { return timing_.resends; }

    bool sendRequest(Opcode opcode, const char* fileName, u32 blockSize) const;
    bool sendOAck(u32 blockSize) const;
    // The packet has room for its header before the data.
    bool sendData(std::span<u8> packet, u16 block) const;
    void sendAck(u16 block) const;
    // Tells the peer, and notes the error as the transfer's.
    Outcome abort(Error error, Outcome outcome = Outcome::LocalError);

    // A client's first wait: for an OACK of this size, or else for DATA 1 (plain is Data) or ACK 0 (Ack).
    Outcome awaitFirstAnswer(Opcode plain, u32 blockSize);
    Outcome awaitData(u16 block, u32 blockSize);
    Outcome awaitAck(u16 block);
    // What the last wait has accepted.
    Packet packet() const { return {std::span(buffer_).first(received_)}; }

    // The ERROR that has ended the transfer, and its text if it was the peer's.
    Error error() const { return error_; }
    const std::string& errorText() const { return errorText_; }
    void traceExit(const char* function, Outcome outcome) const;

private:
    bool send(const void* packet, size_t size, Address receiver, u32 budgetMs) const;
    void sendError(Address receiver, Error error) const;
    void beginWait();
    void prolongWait();
    Outcome receive(u32 blockSize);
    Outcome awaitPacket(u32 blockSize, bool fromAnyPort = false);
    Outcome judgeOAck(const char* function, Opcode plain, u32 blockSize);
    bool repeatsOAck() const { return isOAckFresh_ && packet().opcode() == Opcode::OAck; }
    Outcome refuseOpcode(const char* function);

    AaDescriptor socket_;
    Address local_, peer_, sender_;
    Timing timing_;
    u64 deadline_ = 0;       // of the current wait
    u64 lastDeadline_ = 0;   // however often it is prolonged
    std::vector<u8> buffer_; // one byte more than a block may have, to notice those that have more
    size_t received_ = 0;
    bool isOAckFresh_ = false; // the server may not have heard our answer to it yet
    Error error_ = Error::Undefined;
    std::string errorText_;
};

} // namespace tftp
