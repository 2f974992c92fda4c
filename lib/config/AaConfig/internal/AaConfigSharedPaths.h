// The paths of the configuration files, each in a small object that the CE creates and every process maps.
#pragma once
#include <cstddef>
#include <pthread.h>

constexpr size_t pathObjectSize = 256;
constexpr const char* earlyFileObject = "AACONFIG_EARLY_FILE";
constexpr const char* radFileObject = "AACONFIG_RAD_TAG_FILE"; // locked by who changes any R&D parameter file
constexpr const char* pcfLockObject = "AACONFIG_PCF_FILE_RW_LOCK";
constexpr size_t pcfLockObjectSize = 56;
static_assert(sizeof(pthread_rwlock_t) == pcfLockObjectSize, "read and written by every process of the node");

struct SharedPath {
    const char* object;
    const char* tag;
    const char* ceDefault;
    char** path;
};
extern const SharedPath sharedPaths[6];

// CE: creates the object with the tag's value or the default, and tells the default by the tag.
char* initConfigFilePath(const char* object, const char* tag, const char* defaultPath);
// EE: maps the object and tells its path by the tag, unless that is set.
char* readConfigFilePath(const char* object, const char* tag);
void printConfigFilesPaths();

void createPcfRwLock();
void openPcfRwLock();
void initPcfRwLock(pthread_rwlock_t* rwLock);

void removeSharedPaths();
