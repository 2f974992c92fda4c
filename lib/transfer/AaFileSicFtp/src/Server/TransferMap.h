// What is under way between requests: downloads, uploads, listings and copies, by requester and native path.
// Only the server EU uses it.
#pragma once
#include "AaClock.h"
#include "Common.h"
#include <map>

namespace sicftp {

// The numbers appear in prints.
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
    u32 filesize = 0;        // Read: when it began
    u32 blockSize = 0;       // Read
    std::string tmpFileName; // Write
    AaFileWriteLock lock;    // Write: of the temporary file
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
    using Entries = std::multimap<Key, Transfer>; // a copy may name one path twice
    using Handle = Entries::iterator;             // valid until its entry is removed

    Handle add(Key key, Action action) { return entries_.emplace(std::move(key), Transfer{action}); }
    void remove(Handle entry) { entries_.erase(entry); }
    // An address that is used again may meet what its last owner has left, of whatever action.
    std::optional<Handle> find(const Key& key);
    bool isEmpty() const { return entries_.empty(); }
    // True, with a print, when no transfer may begin: their descriptors and memory are the daemon's.
    bool isFull(const char* function) const;

    // The first entry, of any requester, that forbids the action on the path.
    const Transfer* lookupForOngoingTransfer(Action requested, const std::string& path) const;
    // Ends the transfers whose requester has been silent for more than so many seconds.
    void collect(u32 timeout);
    void dump() const;

private:
    Entries entries_;
};

} // namespace sicftp
