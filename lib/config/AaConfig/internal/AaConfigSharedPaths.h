// The paths of the configuration files. Each lies in a small shared object that the CE creates and every
// process maps.
#pragma once
#include <cstddef>
#include <pthread.h>

constexpr size_t pathObjectSize = 256;
constexpr const char* earlyFileObject = "AACONFIG_EARLY_FILE";
constexpr const char* radFileObject = "AACONFIG_RAD_TAG_FILE"; // locked during changes of R&D parameter files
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

// CE: creates the object with the tag's value, or with the default, which is then stored in the tag.
char* initConfigFilePath(const char* object, const char* tag, const char* defaultPath);
// EE: maps the object and stores its path in the tag, unless that is set.
char* readConfigFilePath(const char* object, const char* tag);
void printConfigFilesPaths();

void createPcfRwLock();
void openPcfRwLock();
void initPcfRwLock(pthread_rwlock_t* rwLock);

void removeSharedPaths();
