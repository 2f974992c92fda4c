// Shared by the services that keep configuration files.
#pragma once
#include "AaConfig.h"
#include "AaDescriptor.h"
#include "AaSafeFile.h"
#include <optional>
#include <pthread.h>

constexpr const char* aaConfigFileGroup = "btssw";
constexpr u32 aaConfigFileMode = 0664;

// Owner and mode of a new configuration file: all applications of the group may write it.
AaSafeFileOwner aaConfigFileOwner();

// Returns the native path of a volume path, or an empty string if there is no such volume.
std::string aaConfigNativePath(const char* path);
// Copies a damaged file to "<path>.bad", so that it can still be repaired after the file is written again.
bool aaConfigKeepDamaged(const std::string& native);

// A lock between the processes of a node, for one writer or several readers. It is a file lock on a shared
// object, so the kernel releases it when the holder dies. Other users cannot open the object; they could lock
// a readable file or folder forever.
class AaConfigObjectLock {
public:
    AaConfigObjectLock(const char* object, int operation); // LOCK_EX or LOCK_SH
    ~AaConfigObjectLock();
    AaConfigObjectLock(const AaConfigObjectLock&) = delete;
    AaConfigObjectLock& operator=(const AaConfigObjectLock&) = delete;
    explicit operator bool() const { return bool(file_); }

private:
    AaDescriptor file_;
};

// Lies in shared memory. NULL if it could not be mapped.
AA_API pthread_rwlock_t* pcfFileRwLock;

// Locks the persistent tag file for all processes of the node.
//
// First takes the file lock on the shared object, then the read-write lock inside it. A process that dies
// leaves the read-write lock locked forever. After a time-out, a writer therefore initialises it again, and a
// reader goes on without it.
class AaConfigPcfLock {
public:
    enum class Mode { Read, Write };
    explicit AaConfigPcfLock(Mode mode);
    ~AaConfigPcfLock();
    AaConfigPcfLock(const AaConfigPcfLock&) = delete;
    AaConfigPcfLock& operator=(const AaConfigPcfLock&) = delete;

private:
    AaCancelGuard cancel_; // first, so that the locks are released before cancellation is on again
    std::optional<AaConfigObjectLock> object_;
    bool locked_ = false;
};
