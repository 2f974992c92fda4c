// What the services that keep configuration files share.
#pragma once
#include "AaConfig.h"
#include "AaDescriptor.h"
#include "AaSafeFile.h"
#include <optional>
#include <pthread.h>

constexpr const char* aaConfigFileGroup = "btssw";
constexpr u32 aaConfigFileMode = 0664;

// Owner of a new configuration file: every application of the group may write it.
AaSafeFileOwner aaConfigFileOwner();

// The native path of a volume path, empty when there is no such volume.
std::string aaConfigNativePath(const char* path);
// Copies a damaged file to "<path>.bad" for whoever repairs it, before its remains are written again.
bool aaConfigKeepDamaged(const std::string& native);

// A right that one process of the node has at a time, or several who only read: a file lock on a shared
// object, dropped by the kernel when its holder dies. Strangers cannot open the object; a folder, or a file
// that they may read, they could keep locked for ever.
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

// Lies in shared memory; NULL when it could not be mapped.
AA_API pthread_rwlock_t* pcfFileRwLock;

// Holds the persistent tag file, among all processes of the node.
//
// What really excludes is the lock on the shared object. The read-write lock inside it is taken after that. A
// process that dies leaves that one locked for good, so whoever has the file lock alone and cannot get it
// makes it new; a reader goes on without it.
class AaConfigPcfLock {
public:
    enum class Mode { Read, Write };
    explicit AaConfigPcfLock(Mode mode);
    ~AaConfigPcfLock();
    AaConfigPcfLock(const AaConfigPcfLock&) = delete;
    AaConfigPcfLock& operator=(const AaConfigPcfLock&) = delete;

private:
    AaCancelGuard cancel_; // first: cancellation returns only after the unlock
    std::optional<AaConfigObjectLock> object_;
    bool locked_ = false;
};
