#include "AaConfigSharedPaths.h"
#include "AaConfigFiles.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "AaReport.h"
#include "AaSharedObject.h"
#include "AaTagNames.h"
#include "Print.h"
#include <algorithm>
#include <cstring>

char* earlyFilePath = nullptr;
char* confFilePath = nullptr;
char* oneConfFilePath = nullptr;
char* localConfFilePath = nullptr;
char* localOneConfFilePath = nullptr;
char* pcfFilePath = nullptr;
char* osPcfFilePath = nullptr;

const SharedPath sharedPaths[6] = {
    {radFileObject, aaTagRadFileLocation, "/rom/swconfig.txt", &confFilePath},
    {"AACONFIG_ONE_RAD_TAG_FILE", aaTagRadOneFileLocation, "/rom/swconfig_oneshot.txt", &oneConfFilePath},
    {"AACONFIG_LOCAL_RAD_TAG_FILE", aaTagRadLocalFileLocation, "/rom/swconfig_local.txt", &localConfFilePath},
    {"AACONFIG_LOCAL_ONE_RAD_TAG_FILE", aaTagRadLocalOneFileLocation, "/rpram/swconfig_local_oneshot.txt",
     &localOneConfFilePath},
    {"AACONFIG_PCF_FILE", aaTagPcfFileLocation, "/rom/pcf.xml", &pcfFilePath},
    {"AACONFIG_OS_PCF_FILE", aaTagOsPcfFileLocation, "rom/pcf.xml", &osPcfFilePath},
};

static void copyPath(char* object, const void* path, size_t length)
{
    std::memcpy(object, path, std::min(length, pathObjectSize - 1)); // the object is zeroed, so a NUL follows
}

static void* createSharedMemory(const char* object, size_t size)
{
    if (!aaCreateSharedObject(object, size))
        aaFail(aaCodeShmCreate, "Failed to CreateShmObj");
    return OpenAndMapShmObj(object, size);
}

char* initConfigFilePath(const char* object, const char* tag, const char* defaultPath)
{
    if (!object || (!tag && !defaultPath))
        return nullptr;
    auto* path = static_cast<char*>(createSharedMemory(object, pathObjectSize));
    if (!path)
        aaFail(aaCodeShmMap, "Failed to OpenAndMapShmObj");
    std::memset(path, 0, pathObjectSize);
    if (tag && AaConfigTagIsSet(tag)) {
        void* value = nullptr;
        u32 length = 0;
        const EAaConfigRet status = AaConfigTagGetString(tag, &value, &length);
        if (status) {
            print.err("%s: Config tag %s get failed, status: %d, value: %p, length: %u", __func__, tag,
                      status, value, length);
            return path;
        }
        copyPath(path, value, strnlen(static_cast<char*>(value), length));
        AaMemUnRef(&value);
    } else if (defaultPath) {
        copyPath(path, defaultPath, std::strlen(defaultPath));
        if (tag)
            AaConfigTagSetString(tag, defaultPath);
    }
    return path;
}

char* readConfigFilePath(const char* object, const char* tag)
{
    auto* path = static_cast<char*>(OpenAndMapShmObj(object, pathObjectSize));
    if (path && path[0] && tag && !AaConfigTagIsSet(tag))
        AaConfigTagSetString(tag, path);
    return path;
}

void printConfigFilesPaths()
{
    constexpr AaFeaturePrint rad{aaRadKey("AaConfigRad")}, tag{aaRadKey("AaConfigTag")};
    auto printPath = [](AaFeaturePrint print, const char* path, const char* set, const char* notSet) {
        if (path && path[0])
            print.inf("%s: %s: %s", "printConfigFilesPaths", set, path);
        else
            print.inf("%s: %s not set", "printConfigFilesPaths", notSet);
    };
    auto printSame = [&](AaFeaturePrint print, const char* path, const char* text) {
        printPath(print, path, text, text);
    };
    printSame(rad, confFilePath, "R&D flags configuration file path");
    printSame(rad, oneConfFilePath, "R&D flags one shot configuration file path");
    printSame(rad, localConfFilePath, "R&D flags local configuration file path");
    printSame(rad, localOneConfFilePath, "R&D flags local one shot configuration file path");
    printPath(tag, pcfFilePath, "pcf configuration file path", "pcf file path");
    printSame(tag, osPcfFilePath, "pcf configuration file os path");
}

void createPcfRwLock()
{
    pcfFileRwLock = static_cast<pthread_rwlock_t*>(createSharedMemory(pcfLockObject, pcfLockObjectSize));
    if (pcfFileRwLock)
        initPcfRwLock(pcfFileRwLock);
    else
        print.err("%s: OpenAndMapShmObj failed", "openSharedRwLock");
}

void openPcfRwLock()
{
    pcfFileRwLock = static_cast<pthread_rwlock_t*>(OpenAndMapShmObj(pcfLockObject, pcfLockObjectSize));
    if (!pcfFileRwLock)
        print.err("%s: OpenAndMapShmObj failed", "openSharedRwLock");
}

void removeSharedPaths()
{
    CleanUpShm(earlyFileObject);
    for (const SharedPath& shared : sharedPaths)
        CleanUpShm(shared.object);
    CleanUpShm(pcfLockObject);
}
