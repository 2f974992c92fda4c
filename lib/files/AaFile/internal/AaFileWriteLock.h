// The right to write a file. Two writers, in any processes, would mix their bytes. So every service that
// creates a whole file takes this lock before it opens the file, and keeps it until the file is closed. The
// copy of a tree takes the lock of its folder.
//
// The locks are in the node's shared memory, because any process that may read a file could lock the file
// itself.
#pragma once
#include "AaDescriptor.h"
#include <string>

class AaFileWriteLock {
public:
    AaFileWriteLock() = default;
    // Takes a native path and waits until no other writer has the file. If waits is false, it does not wait,
    // and the lock may be empty.
    explicit AaFileWriteLock(const std::string& file, bool waits = true);
    AaFileWriteLock(AaFileWriteLock&&) = default;
    AaFileWriteLock& operator=(AaFileWriteLock&& other) noexcept
    {
        std::swap(places_, other.places_); // other then releases the lock that this object had
        return *this;
    }
    ~AaFileWriteLock();
    explicit operator bool() const { return bool(places_); }
    // The lock is held until every process that has this descriptor open has closed it.
    int descriptor() const { return places_.get(); }

protected:
    AaDescriptor places_; // the shared object, in which each path has one byte to lock
};

// Held from the first look at an archive until it is unpacked. Otherwise, another archive that is unpacked
// into the same folder, or into one below or above it, could create links there meanwhile.
struct AaFileUnpacking : AaFileWriteLock {
    explicit AaFileUnpacking(const std::string& folder); // a native path
};

// Whether an archive is being unpacked, or a tree copied, into this folder or one above it. The path is
// canonical and ends with "/".
bool aaFileIsBeingUnpacked(std::string_view folder);
