// The socket of one transfer. It sends packets, repeatedly if necessary, and waits for the expected one.
//
// Packets of other senders are answered with an ERROR and don't affect the transfer. The peer is identified
// by address and port. Only until the first answer, a client accepts any port of the server. Block numbers
// wrap around. So a block is older if it is at most half their range behind.
#pragma once
#include "AaDescriptor.h"
#include "Packet.h"
#include <vector>

namespace tftp {

class Connection {
public:
    // If there is no socket, an error is printed, and the connection is false.
    Connection(Address local, Address peer, Timing timing);
    explicit operator bool() const { return bool(socket_); }
    const Address& peer() const { return peer_; }
    u16 ownPort() const;
    u32 resends() const { return timing_.resends; }

    bool sendRequest(Opcode opcode, const char* fileName, u32 blockSize) const;
    bool sendOAck(u32 blockSize) const;
    // The packet has room for the header before its data.
    bool sendData(std::span<u8> packet, u16 block) const;
    void sendAck(u16 block) const;
    // Sends the error to the peer, and sets error().
    Outcome abort(Error error, Outcome outcome = Outcome::LocalError);

    // The first wait of a client. Besides an OACK for this block size, it accepts DATA 1 if plain is Data,
    // and ACK 0 if plain is Ack.
    Outcome awaitFirstAnswer(Opcode plain, u32 blockSize);
    Outcome awaitData(u16 block, u32 blockSize);
    Outcome awaitAck(u16 block);
    // The packet that the last wait has accepted.
    Packet packet() const { return {std::span(buffer_).first(received_)}; }

    // The error that has ended the transfer, and its text if the peer has sent it.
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
    u64 lastDeadline_ = 0;   // the latest time to which deadline_ can be prolonged
    std::vector<u8> buffer_; // one byte longer than a packet may be, to recognise longer ones
    size_t received_ = 0;
    bool isOAckFresh_ = false; // the server may not have received the answer to its OACK
    Error error_ = Error::Undefined;
    std::string errorText_;
};

} // namespace tftp
