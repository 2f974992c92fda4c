/*
 * Keeps weak references to the transfers in two lists, so that the table itself never prolongs the
 * life of one. Ended entries are dropped before a list is searched or its size is compared with a
 * limit. find() searches only tracked_, and add() does not look for duplicates, so the caller must
 * use find() first.
 */
#include "Table.h"

namespace tftp {

void Table::dropEnded(Transfers& transfers)
{
    std::erase_if(transfers, [](const auto& entry) {
        const std::shared_ptr transfer = entry.lock();
        return !transfer || transfer->isOver;
    });
}

std::shared_ptr<Transfer> Table::find(Address client)
{
    dropEnded(tracked_);
    // Each entry is locked again because its task may have ended since dropEnded(). The returned
    // pointer keeps the transfer alive for the caller.
    for (const auto& entry : tracked_)
        if (std::shared_ptr transfer = entry.lock(); transfer && transfer->client == client)
            return transfer;
    return nullptr;
}

bool Table::add(const std::shared_ptr<Transfer>& transfer)
{
    static constexpr char function[] = "AaFileTftpLookupTransfer";
    static constexpr u32 defaultSize = 16, mostUntracked = 128;
    if (!size_) {
        const u32 size = AaConfigRadGetValue(aaRadKey("AaFileTftpLookupTableSize"));
        size_ = size ? size : defaultSize;
        print.dbg("%s(): lookup table created and initialized for max. %d parallel TFTP transfers", function,
                  int(size_));
    }
    dropEnded(tracked_);
    if (tracked_.size() < size_) {
        TFTP_TRACE("%s(): no ongoing TFTP transfer for %s (file %s)", function,
                   transfer->client.text().c_str(), transfer->fileName.c_str());
        tracked_.push_back(transfer);
        return true;
    }
    print.dbg("%s(): limit of %d entries in lookup table reached.", function, int(size_));
    dropEnded(untracked_);
    const i64 ofSameHost = std::ranges::count_if(untracked_, [&](const auto& entry) {
        const std::shared_ptr other = entry.lock();
        return other && other->client.host == transfer->client.host;
    });
    // Each call adds at most one entry, so == is enough to keep the limits. With the default size
    // of 16, the two lists hold at most 144 transfers, and 64 untracked ones of one host.
    if (untracked_.size() == mostUntracked || ofSameHost == mostUntracked / 2) {
        print.wrn("%s(): too many TFTP transfers, request from %s is refused", function,
                  transfer->client.text().c_str());
        return false;
    }
    untracked_.push_back(transfer);
    return true;
}

} // namespace tftp
