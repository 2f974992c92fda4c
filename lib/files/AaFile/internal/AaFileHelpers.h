// Functions about files on volumes, for the library's other services.
#pragma once
#include "AaFile.h"
#include "AaGuards.h"
#include <memory>
#include <span>
#include <sys/stat.h>

enum class AaFileType { Regular, Directory, CharacterDevice, BlockDevice, Fifo, Link, Socket };
bool aaFileIsFiletype(const char* path, AaFileType type); // links are not followed
// The sum of the sizes of all entries below a folder, or -1.
i64 aaFileGetDirSize(const char* path);
EAaFileRet aaFileConvertStat(const struct stat* native, SAaFileStat* stat);
bool aaFileIsSeekInVolumePossible(const char* path);
// Like AaFileCopyDir, but writes no file that a link of an archive leads out of the destination's volume.
EAaFileRet aaFileCopyDirForPeer(const char* source, const char* destination);
// True if the file is on the encrypted volume. Such a file does not support AaFileSeek, is larger than its
// content, and its native stream contains encrypted bytes.
bool aaFileIsEncrypted(const char* path);

// Both functions follow links and print nothing. Special files are FIFOs, sockets and devices: opening or
// reading one may block forever.
bool aaFileIsSpecial(const char* path);
bool aaFileIsSameFile(const char* first, const char* second);
// After a short read: returns true for a failure, false for the end of the file.
bool aaFileHasFailed(const SAaFileStream* stream);

// Closes a stream automatically. After writing, call AaFileClose(stream.release()) instead: only its result
// says whether everything was stored.
struct AaFileCloser {
    void operator()(SAaFileStream* stream) const
    {
        const AaCancelGuard cancel;
        AaFileClose(stream);
    }
};
using AaFileStream = std::unique_ptr<SAaFileStream, AaFileCloser>;

// Releases a listing automatically: AaFileListDir(&listing.array, &listing.count, ...).
struct AaFileEntries {
    SAaFileDirNode** array = nullptr;
    u32 count = 0;

    AaFileEntries() = default;
    AaFileEntries(const AaFileEntries&) = delete;
    AaFileEntries& operator=(const AaFileEntries&) = delete;
    ~AaFileEntries() { AaFileFreeListDirArray(&array); }
    std::span<SAaFileDirNode*> all() const { return {array, count}; }
};

// While such an object exists, only their owner and the node's group, which FTP accounts also have, can read
// the files that this thread opens for writing. A file that already exists is replaced.
struct AaFilePrivacy {
    AaFilePrivacy() { isActive = true; }
    ~AaFilePrivacy() { isActive = false; }
    AaFilePrivacy(const AaFilePrivacy&) = delete;

    inline static constinit thread_local bool isActive = false;
};
