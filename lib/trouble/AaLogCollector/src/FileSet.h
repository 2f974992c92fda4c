// The open ".log" and ".bin" files of a stream. When one is full both are closed and compressed, and the
// oldest files of the directory make room. Names begin with their time of opening, so they sort by age.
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

    // Makes sure that so many bytes go into one file. False when the feed has none.
    bool reserve(Feed feed, size_t size);
    void write(Feed feed, const void* bytes, size_t size);
    void flush(Feed feed); // or the last lines before a crash would be missing, just those that tell of it
    // Gives the files their last names and has them compressed.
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
    std::string name_; // with the directory, without extension
    File files_[feeds];
    AaRarely othersFillVolume_;
};

// In the background, into "PATH.xz".
void compress(const std::string& path);

} // namespace aaLogCollector
