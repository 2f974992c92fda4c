// The file to which a pool writes its records, one line each:
//
//     <allocation time>;<deallocation time>;<address>;<size>;<return address>;...
//
// It is written inside malloc, so call only the C library: no prints, no file service, no exceptions.
#pragma once
#include "AaDescriptor.h"
#include "FileNames.h"
#include <atomic>
#include <memory>
#include <span>

namespace aaallocationtrace {

struct SSingleTraceTimeInfo {
    time_t allocationTime, deallocationTime; // 0: unknown
};

// The folder of a tracer's raw files, and the space that they have used there since the last report.
struct RawFolder {
    std::string nativePath;
    u32 quota = 0; // for the compressed files; a file that exceeds it is deleted
    std::atomic<u64> usage{0};
    std::atomic<u32> uncompressed{0};

    u64 lostBytes() const { return usage > quota ? usage - quota : 0; }
    void resetAndCheck(); // prints the lost bytes
};

class RawFile {
public:
    RawFile(RawFolder& folder, EPoolType type, u32 poolId);
    void add(SSingleTraceTimeInfo times, void* pointer, size_t size, std::span<void* const> frames);
    // Returns false if the file could not be written. The file is deleted then.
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
    std::unique_ptr<Room> room_; // not on the stack, which may be small
    AaDescriptor file_;
    size_t filled_ = 0;
    bool isSound_ = false;
};

} // namespace aaallocationtrace
