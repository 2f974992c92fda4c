/*
 * Runs each transfer in a task with its own connection, while the control task goes on.
 * startTask() hands over a reference on the heap, which the task owns until its end. A download
 * publishes its port for cancellation, offers the block size if necessary and sends the file. An
 * upload opens its file, answers the request and stores the blocks that Receiver passes to it. The
 * table entry can be released before the task ends, so that the client may send its next request.
 */
#include "Tasks.h"
#include "Blocks.h"
#include "Upload.h"

namespace tftp {
namespace {

// Each task gets its own reference to the transfer as its argument.
using Hold = std::shared_ptr<Transfer>;

Connection connect(const Transfer& transfer)
{
    static constexpr u32 defaultSeconds = 255;
    return {transfer.local, transfer.client,
            Timing::split(aaTransferSetting("qox.service.aafile.tftp.server.timeout", defaultSeconds))};
}

Outcome offerBlockSize(Connection& connection, u32 blockSize)
{
    Outcome outcome;
    u32 resends = 0;
    // Only a timeout repeats the OACK. With 3 resends it is sent up to 4 times, as the first one
    // doesn't count.
    do {
        connection.sendOAck(blockSize);
        outcome = connection.awaitAck(0);
    } while (outcome == Outcome::Timeout && resends++ < connection.resends());
    return outcome;
}

void serveDownload(Connection& connection, const Transfer& transfer)
{
    static constexpr char function[] = "aaFileTftpServerSendFile";
    // The default size needs no OACK, because the first DATA packet already answers the request.
    if (transfer.blockSize != defaultBlockSize &&
        offerBlockSize(connection, transfer.blockSize) != Outcome::Ok)
        return;
    const auto mayGoOn = [&](bool isLast) {
        if (transfer.isCancelled) {
            print.inf("%s(): cancel task for %s within sending loop!", function,
                      transfer.client.text().c_str());
            return false;
        }
        if (isLast) { // the task should end before the control task reads the client's next request
            AaProEuSetPri(AaProEuCurrent(), controlPriority);
            TFTP_TRACE(
                "%s(): increased prio of sending loop task for %s to %d before sending last data packet!",
                function, transfer.client.text().c_str(), int(controlPriority));
        }
        return true;
    };
    connection.traceExit(
        function, sendFile(function, connection, transfer.fileName.c_str(), transfer.blockSize, mayGoOn));
}

u32 aaFileTftpServerSendFileTask(void* argument)
{
    AaTransferFile::servesPeers = true;
    static std::atomic<u32> aaFileTftpServerSendFileTaskID;
    // Takes ownership first, so that every return gives the reference back. It also outlives the
    // connection, which is declared later.
    const std::unique_ptr<Hold> hold(static_cast<Hold*>(argument));
    Transfer& transfer = **hold;
    const u32 number = ++aaFileTftpServerSendFileTaskID;
    TFTP_TRACE("%s(): #%u STARTED for %s", __func__, number, transfer.client.text().c_str());
    if (Connection connection = connect(transfer)) {
        // taskEu must be set before taskPort, because the control task takes a port other than 0
        // as a sign that both are valid. isCancelled is read only afterwards, so a cancellation
        // that found no port yet is noticed here.
        transfer.taskEu = AaProEuCurrent();
        transfer.taskPort = connection.ownPort();
        TFTP_TRACE(
            "%s(): set sending task port %d and EU Id %u for ongoing TFTP transfer for %s (file %s) in "
            "lookup table",
            "AaFileTftpLookupSetPortAndEuId", transfer.taskPort.load(), transfer.taskEu.load(),
            transfer.client.text().c_str(), transfer.fileName.c_str());
        if (transfer.isCancelled)
            print.inf("%s(): cancel task for %s directly!", __func__, transfer.client.text().c_str());
        else
            serveDownload(connection, transfer);
        transfer.release();
    }
    TFTP_TRACE("%s(): #%u FINISHED for %s", __func__, number, transfer.client.text().c_str());
    return 0;
}

u32 aaFileTftpReceiveFileTask(void* argument)
{
    AaTransferFile::servesPeers = true;
    static constexpr char function[] = "aaFileTftpServerReceiveFile";
    const std::unique_ptr<Hold> hold(static_cast<Hold*>(argument));
    Transfer& transfer = **hold;
    Connection connection = connect(transfer);
    if (!connection)
        return 0;
    Upload upload(transfer.fileName);
    // The file is opened before the first answer, so that a failure is reported instead of an ACK
    // 0 or an OACK. release() precedes the ERROR, since the client may send a new request from the
    // same port as soon as it gets it.
    if (const std::optional error = upload.open()) {
        transfer.release();
        connection.abort(*error);
        return 0;
    }
    if (transfer.blockSize == defaultBlockSize)
        connection.sendAck(0);
    else
        connection.sendOAck(transfer.blockSize);
    const auto store = [&](std::span<const u8> data, bool isLast) {
        const std::optional error = upload.store(data, isLast);
        // After the last block or an error, the client's next request must not be taken for one
        // during this upload. So the entry ends before the result goes back to Receiver.
        if (error || isLast)
            transfer.release();
        return error;
    };
    connection.traceExit(function, Receiver{function, connection, transfer.blockSize, true, store}.run());
    transfer.release();
    return 0;
}

} // namespace

void startTask(const std::shared_ptr<Transfer>& transfer)
{
    static constexpr u32 stackSize = 2048;
    const bool sends = transfer->request == Opcode::Rrq;
    // Until the task exists, this pointer owns the reference and deletes it on failure. After a
    // success, the task owns it and may already have deleted it, so the pointer is only given up
    // then, not used.
    auto hold = std::make_unique<Hold>(transfer);
    TAaProEuId eu;
    if (!AaProEuCreateAndStart(&eu, sends ? "AaFileTftpServerSendFileTask" : "AaFileTftpReceiveTask",
                               sends ? aaFileTftpServerSendFileTask : aaFileTftpReceiveFileTask, stackSize,
                               taskPriority, hold.get(), 0))
        hold.release();
    else if (sends)
        print.err("%s(): creation of dynamic TFTP send task failed!", "AaFileTftpCreateSendTask");
    else
        print.err("%s(): Task creation failed!", "AaFileTftpCreateReceiveFileTask");
}

} // namespace tftp
