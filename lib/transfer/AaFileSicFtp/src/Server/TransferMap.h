// The ongoing downloads, uploads, listings and copies, by requester and native path. Only the server EU uses
// this map.
#pragma once
#include "AaClock.h"
#include "Common.h"
#include <map>

namespace sicftp {

// Prints contain these numbers.
enum class Action {
    Read,
    Write,
    List,
    ListRecursive,
    Remove,
    CopyFileSource,
    CopyFileDestination,
    RemoveDir,
    CopyDirSource,
    CopyDirDestination,
    CreateDir,
    Exists,
    GetSize
};

struct Transfer {
    Action action;
    u64 lastStep = aaNow();
    AaTransferFile file;     // Read, Write
    u64 offset = 0;          // the file's position
    u32 filesize = 0;        // Read: the size at the start
    u32 blockSize = 0;       // Read
    std::string tmpFileName; // Write
    AaFileWriteLock lock;    // Write: the lock of the temporary file
    struct Entry {
        std::string name, path;
    };
    std::vector<Entry> listing; // List, ListRecursive

    bool isListing() const { return action == Action::List || action == Action::ListRecursive; }
    bool isCopy() const { return action != Action::Read && action != Action::Write && !isListing(); }
};

class TransferMap {
public:
    struct Key {
        TAaSysComSicad requester;
        std::string path;
        auto operator<=>(const Key&) const = default;
    };
    using Entries = std::multimap<Key, Transfer>; // a copy may have the same path twice
    using Handle = Entries::iterator;             // valid until its entry is removed

    Handle add(Key key, Action action) { return entries_.emplace(std::move(key), Transfer{action}); }
    void remove(Handle entry) { entries_.erase(entry); }
    // Finds an entry of any action. It may belong to an earlier owner of the same address.
    std::optional<Handle> find(const Key& key);
    bool isEmpty() const { return entries_.empty(); }
    // Prints an error and returns true if there are too many transfers. Their descriptors and memory belong
    // to the daemon.
    bool isFull(const char* function) const;

    // Returns the first entry, of any requester, that conflicts with the action on this path.
    const Transfer* lookupForOngoingTransfer(Action requested, const std::string& path) const;
    // Ends all transfers whose requester has sent nothing for more than timeout seconds.
    void collect(u32 timeout);
    void dump() const;

private:
    Entries entries_;
};

} // namespace sicftp
