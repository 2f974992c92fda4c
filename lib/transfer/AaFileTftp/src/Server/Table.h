// The server's ongoing transfers by their client's address and port: to know a repeated request from a new
// one, and to stop a download. The control task makes the entries; each lives as long as somebody holds it,
// which is its transfer's task. The table itself belongs to the control task, so it needs no lock.
#pragma once
#include "Packet.h"
#include <atomic>
#include <vector>

namespace tftp {

struct Transfer {
    Opcode request;
    Address client;
    std::string fileName;
    Address local; // where the request arrived; the task takes a port of its own there
    u32 blockSize = defaultBlockSize;

    std::atomic<u16> taskPort = 0; // set after taskEu, by a send task
    std::atomic<u32> taskEu = 0;
    std::atomic<bool> isCancelled = false;
    std::atomic<bool> isOver = false; // the client may come again before the task has ended

    const char* kind() const { return request == Opcode::Rrq ? "Get" : "Put"; }
    // Once for each transfer, however often its task finds it over.
    void release()
    {
        if (!isOver.exchange(true))
            TFTP_TRACE("%s(): release ongoing TFTP transfer for %s (file %s) in lookup table",
                       "AaFileTftpLookupReleaseTransfer", client.text().c_str(), fileName.c_str());
    }
};

class Table {
public:
    // NULL when the client has none.
    std::shared_ptr<Transfer> find(Address client);
    // A transfer beyond the table's size runs all the same, but is not found. False when there are so many of
    // those that their threads and descriptors would be missed elsewhere in the daemon, or when one host has
    // half of what they may be: a silent client keeps its place for minutes.
    bool add(const std::shared_ptr<Transfer>& transfer);

private:
    using Transfers = std::vector<std::weak_ptr<Transfer>>;
    static void dropEnded(Transfers& transfers);

    u32 size_ = 0; // read at the first request
    Transfers tracked_, untracked_;
};

} // namespace tftp
