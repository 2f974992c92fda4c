// Reads the four parameter files at the start of a process, each once, as soon as its path and its volume
// exist. The CE first moves a one-shot file aside, so that its values are valid for one start only.
#include "AaConfig.h"
#include "AaConfigRadFiles.h"
#include "AaConfigRadInternal.h"
#include "AaConfigTag.h"
#include "AaConfigTagLock.h"
#include "AaStartupMode.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Print.h"
#include <atomic>
#include <cstring>
#include <string>
#include <string_view>

namespace {

struct ParameterFile {
    const char* tag;
    char** path;
    std::atomic<bool> wasRead{false};
    bool isSet() const { return *path && (*path)[0]; }
};
ParameterFile global{aaTagRadFileLocation, &confFilePath};
ParameterFile globalOneShot{aaTagRadOneFileLocation, &oneConfFilePath};
ParameterFile local{aaTagRadLocalFileLocation, &localConfFilePath};
ParameterFile localOneShot{aaTagRadLocalOneFileLocation, &localOneConfFilePath};

// In the order of their registration.
const char* const listenedTags[] = {global.tag,       globalOneShot.tag,       local.tag,
                                    localOneShot.tag, aaTagFsPersistentOnline, aaTagFsTempOnline};

std::atomic<bool> tempOnline{false};
std::atomic<bool> persistentOnline{false};

bool isCe()
{
    return AaStartupGetStartupMode() == EAaStartupMode_Ce;
}

// Reads the file, unless it was read before. If it does not exist although its volume is online, it counts as
// read, so that nothing waits for it.
void readOnce(ParameterFile& file)
{
    if (!file.isSet() || !(tempOnline || persistentOnline) || file.wasRead)
        return;
    const bool isTemporary = std::string_view(*file.path).starts_with("/ram/");
    if (AaFileExists(*file.path))
        AaConfigRadReadConfigurationFile(*file.path, 0);
    else if (!(isTemporary ? tempOnline : persistentOnline))
        return;
    file.wasRead = true;
}

void moveAside(const char* function, const char* path, const std::string& temporary)
{
    if (AaFileExists(temporary.c_str()) && AaFileRemove(temporary.c_str()) == EAaFileRet_Ok)
        print.inf("%s: Configuration file '%s' removed", function, temporary.c_str());
    if (AaFileExists(path) && AaFileRename(path, temporary.c_str()) == EAaFileRet_Ok)
        print.inf("%s: Configuration file '%s' renamed to '%s'", function, path, temporary.c_str());
}

void readOneShot(const char* function, ParameterFile& file, bool mayMove)
{
    if (!file.isSet() || !tempOnline || !persistentOnline || file.wasRead)
        return;
    const std::string temporary = aaConfigRadOneShotCopy(*file.path);
    if (isCe() && mayMove)
        moveAside(function, *file.path, temporary);
    if (AaFileExists(temporary.c_str())) {
        AaConfigRadReadConfigurationFile(temporary.c_str(), 0);
        file.wasRead = true;
    }
}

// Whether this node owns the volume of the global files. Its CE moves the global one-shot file.
bool ownsGlobalFiles(const char* function)
{
    u32 isTimeMaster = 0;
    if (AaConfigTagGetU32(aaTagTimeMaster, &isTimeMaster) == EAaConfigRet_Ok && isTimeMaster == 1)
        return true;
    print.dbg("%s: no write access on UBX /rom volume", function);
    return false;
}

void waitFor(const char* function, const ParameterFile& file)
{
    if (!file.isSet())
        return;
    for (int i = 0; i < 5000; ++i) {
        if (file.wasRead)
            return;
        AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
    }
    print.wrn("%s: Maximum configuration file wait exceeded, continue without '%s' is read!", function,
              *file.path);
}

} // namespace

std::string aaConfigRadOneShotCopy(const std::string& path)
{
    constexpr size_t longestPath = 119;
    return path.substr(0, longestPath) + "_tmp";
}

void AaConfigRadCheckParamsForSwConfig(void)
{
    AaConfigTagLock order; // the tags change in several threads, most of which hold this lock
    readOnce(global);
    if (!globalOneShot.wasRead)
        readOneShot(__func__, globalOneShot, isCe() && ownsGlobalFiles(__func__));
    readOnce(local);
    readOneShot(__func__, localOneShot, true);
}

void AaConfigRadConfigListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || length == 0) {
        print.err("%s: Invalid parameter detected (one of the following name=%p value=%p length=%u)",
                  __func__, name, value, length);
        return;
    }
    const std::string_view tag(name);
    for (const ParameterFile* file : {&global, &globalOneShot, &local, &localOneShot})
        if (tag == file->tag) {
            print.inf("%s: %s = %s Configuration acquired", __func__, name, *file->path ? *file->path : "");
            return AaConfigRadCheckParamsForSwConfig();
        }
    if (tag != aaTagFsPersistentOnline && tag != aaTagFsTempOnline) {
        print.wrn("%s: Unknown tag %s received from AaConfig", __func__, name);
        return;
    }
    u32 online = 0;
    std::memcpy(&online, value, std::min<size_t>(length, sizeof online));
    print.inf("%s: %s = %u Configuration acquired", __func__, name, online);
    (tag == aaTagFsTempOnline ? tempOnline : persistentOnline) = true;
    AaConfigRadCheckParamsForSwConfig();
}

void aaConfigRadWatchFiles()
{
    for (const char* tag : listenedTags)
        AaConfigTagRegister(tag, AaConfigRadConfigListener);
}

void aaConfigRadUnwatchFiles()
{
    for (size_t i = std::size(listenedTags); i-- > 0;)
        AaConfigTagUnregister(listenedTags[i], AaConfigRadConfigListener);
}

void AaConfigRadWaitConfigurationFile(void)
{
    waitFor(__func__, global);
    waitFor(__func__, local);
}
