// The right to write a file. Two writers, in any processes, would mix their bytes, so every service that
// makes a whole file takes its lock before it opens the file and keeps the lock until the file is closed. The
// copy of a tree takes the lock of its folder.
//
// The locks lie in the node's shared memory: a lock on the file itself could be taken by any process that may
// read the file.
#pragma once
#include "AaDescriptor.h"
#include <string>

class AaFileWriteLock {
public:
    AaFileWriteLock() = default;
    // By native path. Waits for the writer that has the file; with waits false, the lock is then empty.
    explicit AaFileWriteLock(const std::string& file, bool waits = true);
    AaFileWriteLock(AaFileWriteLock&&) = default;
    AaFileWriteLock& operator=(AaFileWriteLock&& other) noexcept
    {
        std::swap(places_, other.places_); // the other object's end unlocks what this one had
        return *this;
    }
    ~AaFileWriteLock();
    explicit operator bool() const { return bool(places_); }
    // A program that has this open has the lock too.
    int descriptor() const { return places_.get(); }

protected:
    // False when another process or thread has it. command is F_OFD_SETLK or F_OFD_SETLKW.
    bool take(std::string_view path, short type, int command);

    AaDescriptor places_; // a byte for each path
};

// Held from the first look at an archive until it is unpacked: another archive that is unpacked into the same
// folder, one below or one above could bring links in between.
struct AaFileUnpacking : AaFileWriteLock {
    explicit AaFileUnpacking(const std::string& folder); // a native one
};
