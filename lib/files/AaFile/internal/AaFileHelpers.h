// Questions about names on volumes that other services of the library ask.
#pragma once
#include "AaFile.h"
#include "AaGuards.h"
#include <memory>
#include <span>
#include <sys/stat.h>

enum class AaFileType { Regular, Directory, CharacterDevice, BlockDevice, Fifo, Link, Socket };
bool aaFileIsFiletype(const char* path, AaFileType type); // links are not followed
// Sizes of all entries below a folder, or -1.
i64 aaFileGetDirSize(const char* path);
EAaFileRet aaFileConvertStat(const struct stat* native, SAaFileStat* stat);
bool aaFileIsSeekInVolumePossible(const char* path);
// Such a file cannot seek, holds less than its size tells, and is not what its native stream carries.
bool aaFileIsEncrypted(const char* path);

// Both follow links and print nothing. A special file is a FIFO, a socket or a device: opening or reading one
// may never end.
bool aaFileIsSpecial(const char* path);
bool aaFileIsSameFile(const char* first, const char* second);
// After a short read: true for a failure, false for the end of the file.
bool aaFileHasFailed(const SAaFileStream* stream);

// The owner of a stream. Who has written asks AaFileClose(stream.release()) whether all was stored.
struct AaFileCloser {
    void operator()(SAaFileStream* stream) const
    {
        const AaCancelGuard cancel;
        AaFileClose(stream);
    }
};
using AaFileStream = std::unique_ptr<SAaFileStream, AaFileCloser>;

// The owner of a listing: AaFileListDir(&listing.array, &listing.count, ...).
struct AaFileEntries {
    SAaFileDirNode** array = nullptr;
    u32 count = 0;

    AaFileEntries() = default;
    AaFileEntries(const AaFileEntries&) = delete;
    AaFileEntries& operator=(const AaFileEntries&) = delete;
    ~AaFileEntries() { AaFileFreeListDirArray(&array); }
    std::span<SAaFileDirNode*> all() const { return {array, count}; }
};
