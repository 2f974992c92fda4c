// The open ".log" and ".bin" files of a stream. When one is full, both are closed and compressed, and the
// oldest files are deleted to make room. Names start with the opening time, so they sort by age.
#pragma once
#include "AaFeaturePrint.h"
#include "AaFileHelpers.h"
#include "AaRarely.h"
#include <string>

namespace aaLogCollector {

inline constexpr AaFeaturePrint print{aaRadKey("AaLogCollect")};

enum Feed { Lines, Traces, feeds };

struct StreamSettings {
    std::string directory; // ends with "/"
    u32 maxDirSize, fileSize;
    bool has[feeds];
};

class FileSet {
public:
    explicit FileSet(StreamSettings settings);

    // Prepares a file that takes this many bytes in one piece. Returns false when the feed has none.
    bool reserve(Feed feed, size_t size);
    void write(Feed feed, const void* bytes, size_t size);
    void flush(Feed feed); // otherwise a crash loses the last lines, which may show its cause
    // Closes the files, gives them their final names and starts their compression.
    void close();

private:
    struct File {
        AaFileStream stream;
        u64 bytes = 0;
    };
    void create(u64 neededRoom);
    void trim(u64 neededRoom) const;
    u64 setSize() const;
    std::string closedName() const;

    const StreamSettings settings_;
    std::string name_; // includes the directory but no extension
    File files_[feeds];
    AaRarely othersFillVolume_;
};

// Compresses the file in the background, to "PATH.xz".
void compress(const std::string& path);

} // namespace aaLogCollector
