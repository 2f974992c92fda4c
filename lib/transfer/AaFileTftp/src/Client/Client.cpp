/*
 * Runs a client's download or upload from the request to the result code. Both entry points open a
 * Connection and let negotiate repeat the request until there is an answer, which also settles
 * transfer.blockSize. A download then passes blocks through Receiver to a callback that writes the
 * file, while an upload hands over to sendFile. Both end in conclude, which copies the
 * connection's error into the transfer and maps the outcome to a public code.
 */
#include "Client.h"
#include "Blocks.h"

namespace tftp {
namespace {

// Sends the request until the server answers, and sets the block size.
Outcome negotiate(const char* function, Connection& connection, ClientTransfer& transfer, Opcode request)
{
    const bool isDownload = request == Opcode::Rrq;
    Outcome outcome;
    // Counts repeats, not requests: if resends() is 2, up to 3 requests go out. Only a Timeout
    // leads to another round.
    u32 resends = 0;
    do {
        // Connection::send has already retried for its whole time budget, so a failure here ends
        // the negotiation and uses no resend.
        if (!connection.sendRequest(request, transfer.remoteName, transfer.blockSize))
            return print.fail(Outcome::Timeout, "%s(): Sending the %s failed.", function,
                              isDownload ? "RRQ" : "WRQ");
        if (isDownload)
            TFTP_TRACE("%s(): waiting for OACK or first data block from %s (resendCount=%d)", function,
                       connection.peer().text().c_str(), int(resends));
        else
            print.dbg("%s(): waiting for OACK or ACK0 (resendCount=%d)", function, int(resends));
        outcome = connection.awaitFirstAnswer(isDownload ? Opcode::Data : Opcode::Ack, transfer.blockSize);
    } while (outcome == Outcome::Timeout && resends++ < connection.resends());
    if (outcome != Outcome::Ok)
        return outcome;
    if (connection.packet().opcode() == Opcode::OAck) {
        print.dbg("%s(): server accepted blocksize negotiation for size %u", function, transfer.blockSize);
    } else if (transfer.blockSize != defaultBlockSize) {
        print.dbg("%s(): server doesn't accept blocksize negotiation for size %u, therefore default block "
                  "size %u is used!",
                  function, transfer.blockSize, defaultBlockSize);
        // A plain DATA or ACK answer means that the server has ignored the block size option. The
        // new value is stored in the transfer because the block loops read it after this call.
        transfer.blockSize = defaultBlockSize;
    }
    return outcome;
}

bool isOneOf(Error error, std::initializer_list<Error> errors)
{
    return std::ranges::find(errors, error) != errors.end();
}

// Which code an error gets depends on the direction: FileNotFound from the peer becomes ReadError
// in a download and WriteError in an upload.
EAaFileTftpRet conclude(const char* function, const Connection& connection, ClientTransfer& transfer,
                        Outcome outcome, bool isDownload)
{
    connection.traceExit(function, outcome);
    const Error error = transfer.error = connection.error();
    transfer.errorText = connection.errorText();
    switch (outcome) {
    case Outcome::Ok:
        return EAaFileTftpRet_NoError;
    case Outcome::Timeout:
        return EAaFileTftpRet_Timeout;
    case Outcome::LocalError:
        // The local file is at fault here, so the direction does not matter.
        return isOneOf(error, {Error::DiskFull, Error::AccessViolation}) ? EAaFileTftpRet_WriteError
               : error == Error::FileNotFound                            ? EAaFileTftpRet_ReadError
                                                                         : EAaFileTftpRet_UndefinedError;
    default:
        break;
    }
    const bool isRefusal = isOneOf(error, {Error::FileNotFound, Error::AccessViolation, Error::NoSuchUser});
    if (!isDownload)
        return isRefusal || isOneOf(error, {Error::DiskFull, Error::FileAlreadyExists})
                   ? EAaFileTftpRet_WriteError
                   : EAaFileTftpRet_UndefinedError;
    print.err("%s(): RFC1350 error code is %d, message is \"%s\"", function, int(error),
              transfer.errorText.c_str());
    return isRefusal ? EAaFileTftpRet_ReadError : EAaFileTftpRet_UndefinedError;
}

// This path skips conclude, so transfer.error and transfer.errorText keep the values they came
// with.
EAaFileTftpRet withoutSocket(const char* function)
{
    return print.fail(EAaFileTftpRet_UndefinedError, "%s(): Creating a socket failed.", function);
}

} // namespace

EAaFileTftpRet aaFileTftpGet(ClientTransfer& transfer)
{
    static constexpr char function[] = "aaFileTftpClientReceiveFile";
    Connection connection({}, transfer.server, transfer.timing);
    if (!connection)
        return withoutSocket(__func__);
    // Declared before the file, so that it is destroyed after it and still held while the file
    // goes away.
    AaFileWriteLock lock;
    AaTransferFile file; // opened when there is data, so that an earlier failure destroys no old file
    bool isBegun = false;
    Outcome outcome = negotiate(function, connection, transfer, Opcode::Rrq);
    if (outcome == Outcome::Ok) {
        const bool hasFirstBlock = connection.packet().opcode() == Opcode::Data;
        // After an OACK the server waits for ACK 0 before it sends block 1. If block 1 itself was
        // the answer, it is already in the connection and run is told so.
        if (!hasFirstBlock) {
            TFTP_TRACE("%s(): send ACK on OACK to %s", function, connection.peer().text().c_str());
            connection.sendAck(0);
        }
        const auto store = [&](std::span<const u8> data, bool isLast) -> std::optional<Error> {
            // The lock comes before the opening, because mode "w" truncates the file. isBegun is
            // set only when both have worked.
            if (!isBegun && !((lock = aaTransferLock(transfer.localPath)) &&
                              (file = AaTransferFile(transfer.localPath, "w"))))
                return Error::AccessViolation;
            isBegun = true;
            return !file.write(data) || (isLast && file.close()) ? std::optional(Error::DiskFull)
                                                                 : std::nullopt;
        };
        outcome = Receiver{function, connection, transfer.blockSize, false, store}.run(hasFirstBlock);
    }
    // Without isBegun the path may still hold an old file or one that somebody else has locked, so
    // it is left alone. Otherwise the partial file is removed, still under the lock.
    if (outcome != Outcome::Ok && isBegun) {
        file.close();
        AaFileRemove(transfer.localPath);
    }
    return conclude(function, connection, transfer, outcome, true);
}

EAaFileTftpRet aaFileTftpPut(ClientTransfer& transfer)
{
    static constexpr char function[] = "aaFileTftpClientSendFile";
    Connection connection({}, transfer.server, transfer.timing);
    if (!connection)
        return withoutSocket(__func__);
    Outcome outcome = negotiate(__func__, connection, transfer, Opcode::Wrq);
    if (outcome == Outcome::Ok)
        outcome = sendFile(function, connection, transfer.localPath, transfer.blockSize);
    return conclude(function, connection, transfer, outcome, false);
}

} // namespace tftp
