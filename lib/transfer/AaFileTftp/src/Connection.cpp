/*
 * Sends TFTP packets over a UDP socket and waits for the one that moves the transfer on.
 * awaitFirstAnswer, awaitData and awaitAck each start the clock with beginWait and then loop over
 * awaitPacket, which sorts out strangers, errors and close requests from what receive has read.
 * The last datagram stays available through packet(), with received_ and sender_, until the next
 * receive overwrites it. On a client, awaitFirstAnswer has to come before the other waits, because
 * it moves peer_ to the port that they insist on. Failures found on this side mostly go through
 * abort, which keeps the error and tells the peer.
 */
#include "Connection.h"
#include "AaClock.h"
#include "AaSysTime.h"
#include <poll.h>

namespace tftp {
namespace {

// Limits for repeating a failing sendto. Requests and OACKs get the long one; data, ACKs and
// errors to the peer get the short one.
constexpr u32 longBudgetMs = 30'000, shortBudgetMs = 3000;
constexpr char waiting[] = "aaFileTftpWaitPacket";

// Compares modulo 65536, so that the order survives the wrap of the block number: 65535 is older
// than 0, since the difference becomes -1, and 0 is not older than 65535, since it becomes 1.
bool isOlder(u16 block, u16 than)
{
    return i16(block - than) < 0;
}

bool tellFailure(const char* function, bool isSent)
{
    if (!isSent)
        print.dbg("%s(): aaFileTftpSendPacket() failed.", function);
    return isSent;
}

// Like poll, but continues after signals.
int awaitInput(int socket, u64 deadline)
{
    pollfd input{socket, POLLIN};
    // The inner min keeps the unsigned difference at 0 once the deadline has passed. The macro
    // evaluates its argument again after each signal, so every retry waits only for the time that
    // is left.
    const auto rest = [deadline] { return aaTimespec(deadline - std::min(deadline, aaNow())); };
    timespec time;
    return TEMP_FAILURE_RETRY(ppoll(&input, 1, &(time = rest()), nullptr));
}

} // namespace

Connection::Connection(Address local, Address peer, Timing timing)
    : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)), local_(local), peer_(peer), timing_(timing)
{
    static constexpr char function[] = "AaFileTftpConnectionCreateSocket";
    // With port 0, as the client passes it, the kernel chooses a free port.
    const sockaddr_in native = local.native();
    if (!socket_) {
        print.err("%s(): socket creation failed! (errno = %d: %m)", function, errno);
    } else if (bind(socket_.get(), reinterpret_cast<const sockaddr*>(&native), sizeof native)) {
        print.err("%s(): bind failed! (errno = %d: %m)", function, errno);
        // Callers test the connection itself, so an unbound socket must not be left in it.
        socket_.reset();
    } else {
        TFTP_TRACE("%s(): bind done with %s", function, local.text().c_str());
    }
}

// Returns 0 if the name cannot be read, because native starts zeroed.
u16 Connection::ownPort() const
{
    sockaddr_in native{};
    socklen_t size = sizeof native;
    if (getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&native), &size))
        print.wrn("%s(): could not get socket name! (errno = %d: %m)", __func__, errno);
    return Address::of(native).port;
}

// Tries again after 0.5 s, then after pauses that grow by one second. The last try is at the end of budgetMs.
bool Connection::send(const void* packet, size_t size, Address receiver, u32 budgetMs) const
{
    const sockaddr_in native = receiver.native();
    // With a budget of 3000 the tries come at 0, 0.5, 2 and 3 s. With 0 there is one try and no
    // pause. elapsed may run past the budget, but the check before the pause keeps the subtraction
    // from wrapping.
    for (u32 elapsed = 0, step = 500;; elapsed += step, step += 1000) {
        if (sendto(socket_.get(), packet, size, 0, reinterpret_cast<const sockaddr*>(&native),
                   sizeof native) >= 0)
            return true;
        print.dbg("%s(): sendto() failed! (errno = %d: %m)", "aaFileTftpSendPacket", errno);
        if (elapsed >= budgetMs)
            break;
        AaSysTimeSleep(std::min(step, budgetMs - elapsed), EAaSysTimeScale_Milliseconds);
    }
    return false;
}

bool Connection::sendRequest(Opcode opcode, const char* fileName, u32 blockSize) const
{
    const char* kind = opcode == Opcode::Rrq ? "RRQ" : "WRQ";
    TFTP_TRACE("AaFileTftpConnectionSend%s(): Sending %s for %s to %s", kind, kind, fileName,
               peer_.text().c_str());
    const std::string packet = makeRequest(opcode, fileName, blockSize);
    const bool isSent = send(packet.data(), packet.size(), peer_, longBudgetMs);
    if (!isSent)
        print.dbg("AaFileTftpConnectionSend%s(): Sending %s to %s failed", kind, kind, peer_.text().c_str());
    return isSent;
}

bool Connection::sendOAck(u32 blockSize) const
{
    static constexpr char function[] = "AaFileTftpConnectionSendOAck";
    TFTP_TRACE("%s(): Sending the OACK (for blksize %u) to %s", function, blockSize, peer_.text().c_str());
    const std::string packet = makeOAck(blockSize);
    const bool isSent = send(packet.data(), packet.size(), peer_, longBudgetMs);
    if (!isSent)
        print.dbg("%s(): Sending packet to %s failed", function, peer_.text().c_str());
    return isSent;
}

// The packet must start with room for the header, which is written in place before the whole span
// is sent.
bool Connection::sendData(std::span<u8> packet, u16 block) const
{
    static constexpr char function[] = "AaFileTftpConnectionSendData";
    TFTP_TRACE("%s(): Sending data block %d", function, block);
    fillDataHeader(packet.data(), block);
    return tellFailure(function, send(packet.data(), packet.size(), peer_, shortBudgetMs));
}

// A failure is only logged. If the peer repeats its block for want of the ACK, awaitData
// acknowledges it again.
void Connection::sendAck(u16 block) const
{
    static constexpr char function[] = "AaFileTftpConnectionSendAck";
    TFTP_TRACE("%s(): Sending ack for block %d", function, block);
    const std::string packet = makeAck(block);
    tellFailure(function, send(packet.data(), packet.size(), peer_, shortBudgetMs));
}

// For any address but the peer, there is only one try, so that an unreachable sender does not delay the
// transfer.
void Connection::sendError(Address receiver, Error error) const
{
    const std::string packet = makeError(error);
    tellFailure("AaFileTftpConnectionSendError",
                send(packet.data(), packet.size(), receiver, receiver == peer_ ? shortBudgetMs : 0));
}

// Callers return the result directly, so the error is recorded and the peer told in the same step
// that ends the wait.
Outcome Connection::abort(Error error, Outcome outcome)
{
    error_ = error;
    sendError(peer_, error);
    return outcome;
}

void Connection::beginWait()
{
    const u64 wait = u64(timing_.waitMs) * aaMillisecond;
    deadline_ = aaNow() + wait;
    // The limit for all extensions together. With a wait of 5 s, the first deadline is at 5 s and
    // the last at 11 s.
    lastDeadline_ = deadline_ + wait + aaSecond;
}

// Call this after a packet that does not advance the transfer.
void Connection::prolongWait()
{
    // In that example, a useless packet at 4 s moves the deadline to 9 s, and one at 8 s moves it
    // to 11 s, not 13 s.
    deadline_ = std::min(aaNow() + u64(timing_.waitMs) * aaMillisecond, lastDeadline_);
}

Outcome Connection::receive(u32 blockSize)
{
    // recvfrom cuts off what does not fit. The spare byte makes a packet that is too long show up
    // as such: with a block size of 1024, its data then counts at least 1025 bytes and awaitData
    // refuses it.
    buffer_.resize(std::max(controlPacketSize, headerSize + blockSize) + 1);
    sockaddr_in sender;
    socklen_t size = sizeof sender;
    ssize_t length;
    do { // after poll, the kernel may still drop a packet with a wrong checksum
        TFTP_TRACE("%s(): BEGIN poll() %s", waiting, peer_.text().c_str());
        // The deadline is checked here too, because during a flood there is always something to read.
        const int ready = aaNow() < lastDeadline_ ? awaitInput(socket_.get(), deadline_) : 0;
        if (ready == 0) {
            TFTP_TRACE("%s(): END poll() %s (timeout)", waiting, peer_.text().c_str());
            return Outcome::Timeout;
        }
        // MSG_DONTWAIT turns a dropped packet into EAGAIN and another poll, where a blocking read
        // could wait past the deadline.
        length = ready < 0 ? -1
                           : recvfrom(socket_.get(), buffer_.data(), buffer_.size(), MSG_DONTWAIT,
                                      reinterpret_cast<sockaddr*>(&sender), &size);
    } while (length < 0 && errno == EAGAIN);
    TFTP_TRACE("%s(): END poll() %s (received %d bytes)", waiting, peer_.text().c_str(), int(length));
    if (length < 0)
        return abort(Error::Undefined);
    received_ = size_t(length);
    sender_ = Address::of(sender);
    return Outcome::Ok;
}

// Waits for the peer's next packet. It has a complete header and is not an ERROR.
Outcome Connection::awaitPacket(u32 blockSize, bool fromAnyPort)
{
    // A close request counts only if it comes from this host, from whatever port. A socket bound
    // to all addresses expects it from loopback.
    const u32 ownHost = local_.host == INADDR_ANY ? INADDR_LOOPBACK : local_.host;
    for (;; prolongWait()) {
        if (const Outcome outcome = receive(blockSize); outcome != Outcome::Ok)
            return outcome;
        // The first answer may come from a new port, since a TFTP server picks one for each
        // transfer. After that, the port must match too.
        const bool isPeer = sender_.host == peer_.host && (fromAnyPort || sender_.port == peer_.port);
        // This has to come first, because the checks below read the header. A short packet from
        // the peer ends the wait, while one from a stranger is answered and skipped.
        if (received_ < headerSize) {
            sendError(sender_, Error::Undefined);
            if (isPeer)
                return Outcome::LocalCommError;
            continue;
        }
        if (sender_.host == ownHost && packet().isCloseRequest()) {
            TFTP_TRACE("%s(): received internal close request from %s", waiting, sender_.text().c_str());
            return Outcome::ControlTaskError;
        }
        const bool isError = packet().opcode() == Opcode::Error;
        TFTP_TRACE("%s(): received %spacket from %s%s", waiting, isError ? "error " : "",
                   sender_.text().c_str(), isPeer ? "" : " (unexpected sender)");
        if (isPeer && !isError)
            return Outcome::Ok;
        if (isPeer)
            break;
        // A stranger's ERROR gets no reply, so that two sides cannot go on answering each other's
        // errors.
        if (!isError)
            sendError(sender_, sender_.host == peer_.host ? Error::UnknownTransferID : Error::IllegalOp);
    }
    error_ = packet().error();
    // The text comes from the peer, so its length is limited before it is kept and logged.
    errorText_ = packet().errorText().substr(0, defaultBlockSize - 1);
    print.dbg("%s(): error code: '%s' (%d) and additional error message: '%s'", waiting, nameOf(error_),
              int(error_), errorText_.c_str());
    return Outcome::RemoteCommError;
}

// Also used for packets with the right opcode but too much data.
Outcome Connection::refuseOpcode(const char* function)
{
    print.dbg("%s(): Received illegal opCode %d", function, int(packet().opcode()));
    return abort(Error::IllegalOp, Outcome::LocalCommError);
}

// Only the exact size that was requested is accepted; even a smaller one ends the transfer.
Outcome Connection::judgeOAck(const char* function, Opcode plain, u32 blockSize)
{
    const u32 offered = packet().blockSize();
    if (offered == blockSize) {
        print.dbg("%s(): Received OACK for blksize %u", function, offered);
        // Stays set until awaitData or awaitAck gets a block number that is not older than the
        // expected one.
        isOAckFresh_ = true;
        return Outcome::Ok;
    }
    if (offered)
        print.wrn("%s(): Received OACK for different blksize! (got: %u, expected: %u)", function, offered,
                  blockSize);
    else
        print.wrn("%s(): Received OACK for not supported option!", function);
    // The peer sees Undefined only for a different size in a download. An upload, or an OACK
    // without a usable size, gives RejectOAck.
    return abort(offered && plain == Opcode::Data ? Error::Undefined : Error::RejectOAck,
                 Outcome::LocalCommError);
}

Outcome Connection::awaitFirstAnswer(Opcode plain, u32 blockSize)
{
    const bool isDownload = plain == Opcode::Data;
    const char* function =
        isDownload ? "AaFileTftpConnectionWaitOAckOrDataBlock1" : "AaFileTftpConnectionWaitOAckOrAck0";
    const u16 first = isDownload ? 1 : 0;
    beginWait();
    for (;; prolongWait()) {
        print.dbg("%s(): Waiting for OACK or %s", function, isDownload ? "data block 1" : "ACK 0 on WRQ");
        // The default size is enough here: a server that answers with data straight away has not
        // taken up the block size option.
        if (const Outcome outcome = awaitPacket(defaultBlockSize, true); outcome != Outcome::Ok)
            return outcome;
        // A wrong block number from a port other than the one addressed is taken for a stray
        // packet and waited out. From the addressed port itself it goes on to the checks below.
        if (packet().opcode() != plain || packet().block() == first || sender_ == peer_)
            break;
        sendError(sender_, Error::UnknownTransferID); // it belongs to another transfer
    }
    peer_ = sender_; // a refusal must also go to the port that has answered
    if (packet().opcode() == Opcode::OAck)
        return judgeOAck(function, plain, blockSize);
    if (packet().opcode() != plain || received_ > controlPacketSize)
        return refuseOpcode(function);
    print.dbg("%s(): Received %s %d", function, isDownload ? "data block" : "ACK for block",
              packet().block());
    // A block number above the first one cannot be caught up with, so it ends the transfer.
    return packet().block() <= first ? Outcome::Ok : abort(Error::Undefined, Outcome::LocalCommError);
}

// While block 5 is awaited, block 4 is acknowledged again and skipped, 5 is returned, and 6 ends
// the transfer because a block is missing.
Outcome Connection::awaitData(u16 block, u32 blockSize)
{
    static constexpr char function[] = "AaFileTftpConnectionWaitData";
    beginWait();
    for (;; prolongWait()) {
        TFTP_TRACE("%s(): Waiting for data block %d", function, block);
        if (const Outcome outcome = awaitPacket(blockSize); outcome != Outcome::Ok)
            return outcome;
        // A repeated OACK shows that the server has not got ACK 0, and without it no data would
        // come.
        if (repeatsOAck()) {
            sendAck(0);
            continue;
        }
        if (packet().opcode() != Opcode::Data || packet().data().size() > blockSize)
            return refuseOpcode(function);
        TFTP_TRACE("%s(): Received data block %d", function, packet().block());
        if (!isOlder(packet().block(), block))
            break;
        sendAck(packet().block());
    }
    // Data has arrived, so the server has seen ACK 0 and a later OACK is no longer a harmless
    // repeat.
    isOAckFresh_ = false;
    return packet().block() == block ? Outcome::Ok : abort(Error::Undefined, Outcome::LocalCommError);
}

Outcome Connection::awaitAck(u16 block)
{
    static constexpr char function[] = "AaFileTftpConnectionWaitAck";
    // The deadline is not prolonged here. A peer that has missed the block repeats its last answer, perhaps
    // more often than this side sends the block again.
    beginWait();
    for (;;) {
        TFTP_TRACE("%s(): Waiting ack for block %d", function, block);
        if (const Outcome outcome = awaitPacket(defaultBlockSize); outcome != Outcome::Ok)
            return outcome;
        // No ACK is due here: in an upload, data block 1 is the answer to the OACK, and it is sent
        // again after a timeout.
        if (repeatsOAck())
            continue;
        if (packet().opcode() != Opcode::Ack)
            return refuseOpcode(function);
        const u16 acknowledged = packet().block();
        TFTP_TRACE("%s(): Received ACK for block %d %s", function, acknowledged,
                   acknowledged ? "" : "(=> ACK on OACK)");
        // While ACK 5 is awaited, ACK 4 is dropped. ACK 6 leaves the loop and fails below, as that
        // block has not been sent yet.
        if (!isOlder(acknowledged, block))
            break;
        // An answer to a duplicate would double every packet from here on.
        TFTP_TRACE(
            "%s(): Received duplicate ACK on block %d while waiting for ACK on block %d! (will be ignored)",
            function, acknowledged, block);
    }
    isOAckFresh_ = false;
    return packet().block() == block ? Outcome::Ok : abort(Error::Undefined, Outcome::LocalCommError);
}

// Shows the protocol error next to the outcome, as an outcome such as Timeout can end a transfer
// without setting error_.
void Connection::traceExit(const char* function, Outcome outcome) const
{
    print.dbg("%s(): exit with TFTP error code: '%s' (%d) and internal TFTP error code: '%s' (%d)", function,
              nameOf(error_), int(error_), nameOf(outcome), int(outcome));
}

} // namespace tftp
