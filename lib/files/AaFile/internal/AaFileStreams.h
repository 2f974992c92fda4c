// The stream object and its operations, for the back ends and the file service itself.
#pragma once
#include "AaFileVolumes.h"
#include "AaGuards.h"
#include "AaSem.h"
#include <atomic>
#include <cstdio>

// Access bits of a stream, from its mode. If they are 0, reads and writes are not checked.
constexpr u32 AAFILE_ATTR_READ = 1;
constexpr u32 AAFILE_ATTR_WRITE = 2;
constexpr u32 AAFILE_ATTR_APPEND = 4;
constexpr u32 AAFILE_ATTR_UPDATE = 8;
constexpr u32 AAFILE_ATTR_WRITABLE = AAFILE_ATTR_WRITE | AAFILE_ATTR_APPEND | AAFILE_ATTR_UPDATE;

// The operations of one back end. They may be replaced while streams are in use.
struct SAaFileStreamOperations {
    std::atomic<int (*)(SAaFileStream*)> close; // releases absPath, also on failure
    std::atomic<size_t (*)(void*, size_t, size_t, SAaFileStream*)> read;
    std::atomic<size_t (*)(const void*, size_t, size_t, SAaFileStream*)> write;
    std::atomic<int (*)(SAaFileStream*, i64, int)> seek;
    std::atomic<i64 (*)(SAaFileStream*)> tell;
    std::atomic<int (*)(SAaFileStream*)> flush;
    std::atomic<int (*)(SAaFileStream*)> sync;
    std::atomic<i64 (*)(SAaFileStream*)> getSize; // may be NULL
};

// An open stream. The back end may keep more data behind this struct (SAaFileVolumeOperations::streamSize).
// The whole block is zeroed before the back end opens the file.
struct SAaFileStream {
    FILE* filePtr;
    u32 attributes;
    const SAaFileStreamOperations* operations;
    char* absPath;
    char* lockFileName; // native path of the lock file to remove with the stream, or NULL
    u32 volume;         // of the lock file
    bool failed;        // set by back ends whose failures the native stream does not know
};

// Returns the access bits of a mode text. Prints an error and returns 0 for an invalid one.
u32 aaFileCheckAndConvertMode(const char* function, const char* mode);
// path is only printed; it may be NULL.
SAaFileStream* aaFileOpen(const char* function, const char* path, const char* mode, u32 attributes,
                          int* error, const AaFilePlace& place);
int aaFileClose(SAaFileStream* stream, bool removeLock);
int aaFileSync(SAaFileStream* stream);

// Held while a lock file is created or removed, so that the threads of a process do this one after the other.
// The semaphore exists from AaFileEeStartup on; without it, nothing is held.
extern SAaSem* openWithLockSemPtr;
class AaFileLockFileGuard {
public:
    AaFileLockFileGuard()
    {
        if (sem_)
            AaSemWait(sem_);
    }
    ~AaFileLockFileGuard()
    {
        if (sem_)
            AaSemPost(sem_);
    }
    AaFileLockFileGuard(const AaFileLockFileGuard&) = delete;
    AaFileLockFileGuard& operator=(const AaFileLockFileGuard&) = delete;

private:
    AaCancelGuard cancel_;
    SAaSem* sem_ = openWithLockSemPtr;
};
