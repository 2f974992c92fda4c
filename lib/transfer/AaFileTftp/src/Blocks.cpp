#include "Blocks.h"

namespace tftp {
namespace {

// A block with room for its header, so that it can be sent without a copy.
class Slot {
public:
    explicit Slot(u32 blockSize) : bytes_(headerSize + blockSize) {}

    // Reads the next block, and closes the file at its end.
    bool fetch(AaTransferFile& file)
    {
        size_ = headerSize + file.read(std::span(bytes_).subspan(headerSize));
        if (!isLast())
            return true;
        const bool isWhole = !file.hasFailed();
        file.close();
        return isWhole;
    }
    bool isLast() const { return size_ < bytes_.size(); }
    std::span<u8> packet() { return {bytes_.data(), size_}; }

private:
    std::vector<u8> bytes_;
    size_t size_ = 0;
};

// Waits for the ACK of a block that has been sent once.
Outcome awaitAckOrResend(const char* function, Connection& connection, Slot& slot, u16 block)
{
    for (u32 resends = 0;;) {
        const Outcome outcome = connection.awaitAck(block);
        if (outcome != Outcome::Timeout || resends == connection.resends())
            return outcome;
        ++resends;
        TFTP_TRACE("%s(): resend (%d) block %d to %s (after timeout)", function, int(resends), block,
                   connection.peer().text().c_str());
        if (!connection.sendData(slot.packet(), block))
            return connection.abort(Error::Undefined);
    }
}

Outcome awaitDataOrAckAgain(const Receiver& receiver, u16 block, bool ackAgain)
{
    Connection& connection = receiver.connection;
    for (u32 resends = 0;;) {
        TFTP_TRACE("%s(): waiting for data from %s (resendCount=%d)", receiver.function,
                   connection.peer().text().c_str(), int(resends));
        const Outcome outcome = connection.awaitData(block, receiver.blockSize);
        TFTP_TRACE("%s(): waiting for %s finished (AaFile TFTP internal error code: '%s' (%d))",
                   receiver.function, connection.peer().text().c_str(), nameOf(outcome), int(outcome));
        if (outcome != Outcome::Timeout || resends == connection.resends())
            return outcome;
        if (ackAgain)
            connection.sendAck(block - 1);
        ++resends;
        TFTP_TRACE("%s(): continue waiting for %s resendCount=%d", receiver.function,
                   connection.peer().text().c_str(), int(resends));
    }
}

} // namespace

Outcome sendFile(const char* function, Connection& connection, const char* path, u32 blockSize,
                 const std::function<bool(bool)>& mayGoOn)
{
    AaTransferFile file(path, "r");
    if (!file)
        return connection.abort(Error::FileNotFound);
    print.dbg("%s(): Sending file %s", function, path);
    Slot inHand(blockSize), ahead(blockSize);
    if (!inHand.fetch(file))
        return connection.abort(Error::Undefined);
    for (u16 block = 1;; ++block, std::swap(inHand, ahead)) {
        if (mayGoOn && !mayGoOn(inHand.isLast()))
            return Outcome::ControlTaskError;
        if (!connection.sendData(inHand.packet(), block) || (!inHand.isLast() && !ahead.fetch(file)))
            return connection.abort(Error::Undefined);
        const Outcome outcome = awaitAckOrResend(function, connection, inHand, block);
        if (outcome != Outcome::Ok || inHand.isLast())
            return outcome;
    }
}

Outcome Receiver::run(bool hasFirstBlock) const
{
    for (u64 count = 1;; ++count) {
        const u16 block = u16(count);
        if (count > 1 || !hasFirstBlock) // a server does not repeat its answer to the request
            if (const Outcome outcome = awaitDataOrAckAgain(*this, block, count > 1 || !isServer);
                outcome != Outcome::Ok)
                return outcome;
        const std::span data = connection.packet().data();
        const bool isLast = data.size() < blockSize;
        if (const std::optional error = store(data, isLast))
            return connection.abort(*error);
        TFTP_TRACE("%s(): send ACK for data block %d to %s", function, block,
                   connection.peer().text().c_str());
        connection.sendAck(block);
        if (isLast)
            return Outcome::Ok;
    }
}

} // namespace tftp
