// The server's ongoing transfers, by the address and port of the client. The control task uses them to
// recognise repeated requests and to stop downloads. An entry exists while its transfer's task holds it. Only
// the control task uses the table, so it needs no lock.
#pragma once
#include "Packet.h"
#include <atomic>
#include <vector>

namespace tftp {

struct Transfer {
    Opcode request;
    Address client;
    std::string fileName;
    Address local; // the address that received the request; the task uses another port
    u32 blockSize = defaultBlockSize;

    std::atomic<u16> taskPort = 0; // set by a send task, after taskEu
    std::atomic<u32> taskEu = 0;
    std::atomic<bool> isCancelled = false;
    std::atomic<bool> isOver = false; // the client may send its next request, although the task still runs

    const char* kind() const { return request == Opcode::Rrq ? "Get" : "Put"; }
    // May be called several times for a transfer.
    void release()
    {
        if (!isOver.exchange(true))
            TFTP_TRACE("%s(): release ongoing TFTP transfer for %s (file %s) in lookup table",
                       "AaFileTftpLookupReleaseTransfer", client.text().c_str(), fileName.c_str());
    }
};

class Table {
public:
    // Returns NULL if the client has no transfer.
    std::shared_ptr<Transfer> find(Address client);
    // Adds a transfer. If the table is full, the transfer still runs, but find() does not return it. Returns
    // false if there are too many of these, because the daemon needs its threads and descriptors elsewhere.
    // One host may have only half of them, because a silent client keeps its task for minutes.
    bool add(const std::shared_ptr<Transfer>& transfer);

private:
    using Transfers = std::vector<std::weak_ptr<Transfer>>;
    static void dropEnded(Transfers& transfers);

    u32 size_ = 0; // read at the first request
    Transfers tracked_, untracked_;
};

} // namespace tftp
