// The file into which a pool empties itself, one line for each record:
//
//     <allocation time>;<deallocation time>;<address>;<size>;<return address>;...
//
// It is written from inside malloc, so only the C library is called: no print, no file service, no exception.
#pragma once
#include "AaDescriptor.h"
#include "FileNames.h"
#include <atomic>
#include <memory>
#include <span>

namespace aaallocationtrace {

struct Times {
    time_t allocation, deallocation; // 0: not known
};

// Where the raw files of a tracer go, and what they have taken there since the last report.
struct RawFolder {
    std::string nativePath;
    u32 quota = 0; // for the compressed files; one that exceeds it is deleted
    std::atomic<u64> usage{0};
    std::atomic<u32> uncompressed{0};

    u64 lostBytes() const { return usage > quota ? usage - quota : 0; }
    void resetAndCheck(); // tells the losses
};

class RawFile {
public:
    RawFile(RawFolder& folder, PoolType type, u32 poolId);
    void add(Times times, void* pointer, size_t size, std::span<void* const> frames);
    // False when it could not be written; then nothing of it is left.
    bool finish();
    void compress();

private:
    void flush();

    struct Room {
        char path[1024];
        char lines[8192];
    };
    AaCancelGuard cancel_;
    RawFolder& folder_;
    std::unique_ptr<Room> room_; // not on the stack of whoever allocates
    AaDescriptor file_;
    size_t filled_ = 0;
    bool isSound_ = false;
};

} // namespace aaallocationtrace
