// The stream object and its operations, for back ends and for the file service's own parts.
#pragma once
#include "AaFileVolumes.h"
#include "AaGuards.h"
#include "AaSem.h"
#include <atomic>
#include <cstdio>

// Access bits of a stream, from its mode; 0 leaves reads and writes unchecked.
constexpr u32 AAFILE_ATTR_READ = 1;
constexpr u32 AAFILE_ATTR_WRITE = 2;
constexpr u32 AAFILE_ATTR_APPEND = 4;
constexpr u32 AAFILE_ATTR_UPDATE = 8;
constexpr u32 AAFILE_ATTR_WRITABLE = AAFILE_ATTR_WRITE | AAFILE_ATTR_APPEND | AAFILE_ATTR_UPDATE;

// One table per back end. Entries may be exchanged while streams are in use.
struct SAaFileStreamOperations {
    std::atomic<int (*)(SAaFileStream*)> close; // releases absPath, whatever the result
    std::atomic<size_t (*)(void*, size_t, size_t, SAaFileStream*)> read;
    std::atomic<size_t (*)(const void*, size_t, size_t, SAaFileStream*)> write;
    std::atomic<int (*)(SAaFileStream*, i64, int)> seek;
    std::atomic<i64 (*)(SAaFileStream*)> tell;
    std::atomic<int (*)(SAaFileStream*)> flush;
    std::atomic<int (*)(SAaFileStream*)> sync;
    std::atomic<i64 (*)(SAaFileStream*)> getSize; // may be missing
};

// A zeroed pooled block; the back end may keep more behind it (SAaFileVolumeOperations::streamSize).
struct SAaFileStream {
    FILE* filePtr;
    u32 attributes;
    const SAaFileStreamOperations* operations;
    char* absPath;
    char* lockFileName; // native path of the lock file that goes with the stream, or NULL
    u32 volume;         // of the lock file
    bool failed;        // for a back end that has failures which the native stream knows nothing of
};

// Access bits of a mode text; 0, with a print, for an invalid one.
u32 aaFileCheckMode(const char* function, const char* mode);
// path is for prints only.
SAaFileStream* aaFileOpen(const char* function, const char* path, const char* mode, u32 attributes,
                          int* error, const AaFilePlace& place);
int aaFileClose(SAaFileStream* stream, bool removeLock);
int aaFileSync(SAaFileStream* stream);

// Held while a lock file is made or removed, so that this is one step for the threads of the process. Each
// process makes the semaphore at its start; before, nothing is held.
extern SAaSem* aaFileLockOpenSem;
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
    SAaSem* sem_ = aaFileLockOpenSem;
};
