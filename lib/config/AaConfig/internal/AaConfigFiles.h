// What the services that keep configuration files share.
#pragma once
#include "AaConfig.h"
#include "AaDescriptor.h"
#include "AaSafeFile.h"
#include <pthread.h>

constexpr const char* aaConfigFileGroup = "btssw";
constexpr u32 aaConfigFileMode = 0664;

// Owner of a new configuration file: every application of the group may write it.
AaSafeFileOwner aaConfigFileOwner();

// The native path of a volume path, empty when there is no such volume.
std::string aaConfigNativePath(const char* path);
// Copies a damaged file to "<path>.bad" for whoever repairs it, before its remains are written again.
bool aaConfigKeepDamaged(const std::string& native);

// Lies in shared memory; NULL when it could not be mapped.
AA_API pthread_rwlock_t* pcfFileRwLock;

// Holds the persistent tag file, among all processes of the node.
//
// What really excludes is a file lock on the shared object: the kernel drops it when its holder dies. The
// read-write lock inside the object is taken after it. A process that dies leaves that one locked for good,
// so whoever has the file lock alone and cannot get it makes it new; a reader goes on without it.
class AaConfigPcfLock {
public:
    enum class Mode { Read, Write };
    explicit AaConfigPcfLock(Mode mode);
    ~AaConfigPcfLock();
    AaConfigPcfLock(const AaConfigPcfLock&) = delete;
    AaConfigPcfLock& operator=(const AaConfigPcfLock&) = delete;

private:
    AaCancelGuard cancel_; // first: cancellation returns only after the unlock
    AaDescriptor file_;
    bool locked_ = false;
};
