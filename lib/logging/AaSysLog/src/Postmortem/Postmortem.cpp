// Two tasks fill the archive in a working folder, one with the runtime and startup logs, one with the SYSTEM
// logs. The one that ends last moves it into place. A source goes only when its copy is complete, so a full
// volume costs no log that can be kept elsewhere.
#include "Postmortem.h"
#include "AaFileXz.h"
#include "AaFormat.h"
#include "AaGuards.h"
#include "AaNativePath.h"
#include "AaPro.h"
#include "AaSafeFile.h"
#include "AaTagValues.h"
#include "ArchiveFolder.h"
#include "Conversion.h"
#include "SelfPrint.h"
#include "Storage/RuntimeFile.h"
#include "SystemFolders.h"
#include "Unrecognized.h"
#include <algorithm>
#include <unistd.h>

namespace aaSysLog {

namespace {

constexpr char workFolder[] = "/ram/syslog_temp/";
constexpr char marker[] = "/rpram/aasyslog/runtime_AaSysLog.ver"; // there while no packing is under way

// What the last run was packing when it ended goes to the unrecognised files. Of several short runs in a row,
// the files from before the first are kept: they tell how it began.
void setUnfinishedAside(const char* prefix)
{
    for (const ListedFile& file : listFiles(workFolder, prefix))
        if (const std::string aside = workFolder + ("unfinished_" + file.name); AaFileExists(aside.c_str()))
            removeFile(__func__, file.path);
        else
            moveFile(__func__, file.path, aside);
}

class Postmortem {
public:
    Postmortem(const SAaSysLogConfigParameters& config, const std::string& logFolder)
        : config_(config), logFolder_(logFolder), archives_(logFolder)
    {
        const bool existed = archives_.initDirectory();
        if (archives_.type() == EPathType::rpram && AaFileExists(marker))
            removeFile("initDirectory", marker);
        if (existed)
            renameOldStartups();
    }

    void handlePostmortems();
    void handleSystemPostmortems();
    bool isDone() const { return isDone_; }
    const char* startupRomPath() const
    {
        return archives_.type() == EPathType::rom ? archives_.path().c_str() : nullptr;
    }

private:
    template <void (Postmortem::*task)()>
    void inBackground(const char* name);
    std::string lastStartupFolder() const { return archives_.path() + "/lastStartup/"; }
    std::string newArchive() const { return workFolder + archives_.nextName(); }
    void renameOldStartups();
    void moveRuntimeToTemp();
    void archiveInPlace();
    void cleanupRpram();
    void handlePostmortemsTask();
    void handleSystemPostmortemsTask();
    bool runDecoder();
    void compressRuntimes();
    void listAndAppendOldStartups();
    bool append(const char* caller, const std::string& file);
    void checkRemainingSteps();

    const SAaSysLogConfigParameters config_;
    const std::string logFolder_;
    ArchiveFolder archives_;
    SystemFolders systemFolders_;
    std::mutex archiveMutex_;
    std::atomic<u32> remainingSteps_{2};
    std::atomic<bool> isDone_{false};
};

Postmortem* postmortem; // never destroyed: its tasks may outlast the stop

template <void (Postmortem::*task)()>
void Postmortem::inBackground(const char* name)
{
    constexpr u32 stackSize = 10240, anyPriority = 9;
    auto body = [](void* self) -> u32 { return (static_cast<Postmortem*>(self)->*task)(), 0; };
    TAaProEuId eu;
    if (AaProEuCreateAndStartWithPolicy(&eu, name, body, stackSize, EAaProEuSchedulingPolicy_Background,
                                        anyPriority, 0, this, 0, 0) != EAaProEuRetVal_NoError)
        body(this);
}

void Postmortem::renameOldStartups()
{
    if (!startupRomPath())
        return selfPrint(Inf, "%s: Moving startups disabled (rpram)", __func__);
    const std::string folder = lastStartupFolder();
    selfPrint(Inf, "%s: Moving startups: %s to %s", __func__, startupRomPath(), folder.c_str());
    if (ensureFolder(__func__, folder))
        for (const ListedFile& file : listFiles(archives_.path(), "startup_"))
            moveFile("renameOldStartupFile", file.path, folder + file.name);
}

void Postmortem::handlePostmortems()
{
    selfPrint(Inf, "%s: Handling AaSysLog Postmortems", __func__);
    if (archives_.path() != logFolder_)
        archives_.takeArchivesOf(logFolder_);
    archives_.removeOldestFiles();
    moveRuntimeToTemp();
    handleLegacyPostmortems(logFolder_, archives_);
    archives_.removeOldestFiles();
    archiveInPlace();
    cleanupRpram();
    inBackground<&Postmortem::handlePostmortemsTask>("handlePostmortemsTask");
}

void Postmortem::moveRuntimeToTemp()
{
    const std::vector<ListedFile> files = listFiles(logFolder_, "runtime_");
    setUnfinishedAside(archivePrefix); // its end may be missing, so nothing can be added to it
    if (!files.empty())
        setUnfinishedAside("runtime_"); // they have the names of those that come now
    if (!ensureFolder(__func__, workFolder))
        return;
    for (const ListedFile& file : files) {
        const std::string target = workFolder + file.name;
        selfPrint(Inf, "%s: moving runtime file %s -> %s", __func__, file.path.c_str(), target.c_str());
        moveFile(__func__, file.path, target);
    }
}

// Runtime files for which the working folder had no room. Their text is small, so it is made where they lie
// and becomes an archive of its own. The start waits for this.
void Postmortem::archiveInPlace()
{
    auto isRuntimeFile = [](const ListedFile& file) { return file.name.ends_with(".bin"); };
    if (std::ranges::none_of(listFiles(logFolder_, "runtime_"), isRuntimeFile))
        return;
    CSysLogRingBufferLinux_HandlePostmortemFiles(logFolder_ + '/', config_);
    const std::string draft = logFolder_ + "/draft.zip";
    Zip zip(draft);
    bool hasText = false;
    for (const ListedFile& file : listFiles(logFolder_, "runtime_"))
        if (zip && file.name.ends_with(".log.xz"))
            hasText |= addToContainer(__func__, zip.get(), file.path);
    if (zip.close() == 0 && hasText)
        archives_.take(__func__, draft);
}

// Runtime files go even when they could not be moved: this run needs their names and their room.
void Postmortem::cleanupRpram()
{
    for (const ListedFile& file : listFiles(logFolder_)) {
        if (contains(file.name, archivePrefix) || file.name.starts_with("pm_1_") ||
            file.name.starts_with("pm_2_"))
            continue;
        const i32 result = AaFileRemove(file.path.c_str());
        selfPrint(result == 0 ? Inf : Wrn, "%s: remove  %s status=%d", __func__, file.path.c_str(), result);
    }
}

void Postmortem::handlePostmortemsTask()
{
    CSysLogRingBufferLinux_InitDirForUnrecognizedFiles();
    if (!listFiles(workFolder, "runtime_").empty()) {
        if (!runDecoder())
            CSysLogRingBufferLinux_HandlePostmortemFiles(workFolder, config_);
        compressRuntimes();
    }
    listAndAppendOldStartups();
    checkRemainingSteps();
}

bool Postmortem::runDecoder()
{
    constexpr u32 notRun = 2, notFound = 127 << 8;
    std::string decoder = aaTagText(SYSLOG_TAG("decoder.path")).value_or("");
    if (decoder.empty())
        decoder = "/opt/QOX/SysLogDecoder";
    const std::string arguments = aaFormat("-m -d -l %d -L %d -i %s", config_.scPostmortemLogSize,
                                           config_.postmortemLogSize, aaNativePath(workFolder).c_str());
    u32 result = notRun, status = notFound;
    if (!decoder.starts_with('/') || access(decoder.c_str(), X_OK) == 0) // most nodes have none
        result = AaProCmdExecRaw(decoder.c_str(), arguments.c_str(), 0, &status);
    if (result != 0 || status != 0)
        selfPrint(Wrn, "%s: decoder cmd failed, rc: %d, ret: %d", "handlePostmortemsTask", result, status);
    return result == 0 && status == 0;
}

void Postmortem::compressRuntimes()
{
    for (const ListedFile& file : listFiles(workFolder, "runtime_")) {
        std::string path = file.path;
        if (!contains(file.name, ".log")) {
            selfPrint(Inf,
                      contains(file.name, ".bin") ? "%s: not decoded .bin file: %s!"
                                                  : "%s: not recognized file: %s!",
                      __func__, path.c_str());
            continue;
        }
        if (!contains(file.name, ".log.xz")) {
            path += ".xz";
            selfPrint(Inf, "%s: xz compress runtime file %s -> %s", __func__, file.path.c_str(),
                      path.c_str());
            if (const i32 result =
                    AaFileXzCompressExt(file.path.c_str(), path.c_str(), largeXzBuffer, fastXz)) {
                selfPrint(Err, "%s: AaFileXzCompressExt failed to compress file %s, fileRet=%d", __func__,
                          file.path.c_str(), result);
                continue;
            }
            removeFile(__func__, file.path);
        }
        selfPrint(Inf, "%s: add runtime file %s to zip %s", __func__, path.c_str(), newArchive().c_str());
        if (append(__func__, path))
            removeFile(__func__, path);
    }
}

void Postmortem::listAndAppendOldStartups()
{
    constexpr char name[] = "appendOldStartups";
    if (!startupRomPath())
        return selfPrint(Inf, "%s: Adding startups to AaSysLog zip disabled (rpram)", __func__);
    const std::vector<ListedFile> files = listFiles(lastStartupFolder(), "startup_");
    selfPrint(Inf, "%s: Found %zd startups (%s) to add to AaSysLog zip", __func__, files.size(),
              lastStartupFolder().c_str());
    for (const ListedFile& file : files) {
        selfPrint(Inf, "%s: Adding startup %s to AaSysLog zip %d", name, file.path.c_str(),
                  archives_.getCurrId());
        if (append(name, file.path))
            removeFile(name, file.path);
    }
}

// Adding overwrites the end of a zip, so a failure would cost what is in it: the work is done on a copy.
bool Postmortem::append(const char* caller, const std::string& file)
{
    const AaMutexLock lock(archiveMutex_);
    const std::string archive = newArchive(), draft = archive + ".new";
    const bool exists = AaFileExists(archive.c_str());
    if (exists && !copyFile(caller, archive, draft))
        return false;
    selfPrint(Dbg, exists ? "%s: appending to %s" : "%s: created %s", "openZip", archive.c_str());
    Zip zip(draft, exists ? Zip::append : Zip::create);
    i32 result = -1;
    if (!zip)
        selfPrint(Err, "%s: OUT FAILED in AaZipOpen containerName=%s", caller, archive.c_str());
    else if ((result = zip.add(file)) != 0 || (result = zip.close()) != 0)
        selfPrint(
            Err, "%s: OUT FAILED in AaZipContainerAddFileToContainer containerName=%s fileName=%s fileRet=%d",
            caller, archive.c_str(), file.c_str(), result);
    zip.close();
    if (result == 0 && rename(aaNativePath(draft).c_str(), aaNativePath(archive).c_str()) == 0)
        return true;
    if (AaFileExists(draft.c_str()))
        removeFile(caller, draft);
    return false;
}

void Postmortem::handleSystemPostmortems()
{
    selfPrint(Inf, "%s: Handling System Log Postmortems", __func__);
    if (!systemFolders_.hasSystemLogPath()) {
        selfPrint(Inf, "%s: System Log is disabled (no path set)", __func__);
        return checkRemainingSteps();
    }
    systemFolders_.rotate(archives_.getCurrId());
    inBackground<&Postmortem::handleSystemPostmortemsTask>("handleSystemPostmortemsTask");
}

void Postmortem::handleSystemPostmortemsTask()
{
    systemFolders_.archiveLastRun([this](const std::string& file) {
        constexpr char name[] = "appendSystemPostmortemsToZip";
        selfPrint(Inf, "%s: Adding system postmortem %s to AaSysLog zip %d", name, file.c_str(),
                  archives_.getCurrId());
        return append(name, file);
    });
    checkRemainingSteps();
}

void Postmortem::checkRemainingSteps()
{
    const u32 remaining = --remainingSteps_;
    if (remaining == 0) {
        if (const std::string archive = newArchive(); AaFileExists(archive.c_str()))
            archives_.take("movePostmortemToPath", archive);
        selfPrint(Inf, "%s: handling unrecognized files", "cleanupTemp");
        for (const ListedFile& file : listFiles(workFolder))
            CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(file);
        CSysLogRingBufferLinux_HandleUnrecognizedFilesDir();
        if (AaFileDirExists(workFolder) && listFiles(workFolder).empty())
            if (const i32 result = AaFileRemoveDir(workFolder))
                selfPrint(Wrn, "%s: Failed to remove runtime temp dir: %s, ret=%d", "cleanupTemp", workFolder,
                          result);
        archives_.registerFilesToSnapshot();
        if (archives_.type() == EPathType::rpram)
            aaSafeFileWrite(aaNativePath(marker), "1.2\n");
        isDone_ = true;
    }
    selfPrint(Inf, "%s: Remaining pm steps: %d", __func__, remaining);
}

} // namespace

} // namespace aaSysLog

using aaSysLog::postmortem;

void handlePostmortemsInit(const SAaSysLogConfigParameters* config, const char* logFolder)
{
    postmortem = new aaSysLog::Postmortem(*config, logFolder);
}

void handlePostmortemsProcess()
{
    postmortem->handlePostmortems();
}

void handleSystemPostmortemsProcess()
{
    static std::atomic<bool> isStarted{false};
    if (postmortem && !isStarted.exchange(true))
        postmortem->handleSystemPostmortems();
}

// The working folder does not outlive a reset: a stop soon after the start gives the tasks a moment.
void handlePostmortemsCleanup()
{
    constexpr u32 patienceUs = 2'000'000, stepUs = 5000;
    for (u32 waited = 0; postmortem && !postmortem->isDone() && waited < patienceUs; waited += stepUs)
        usleep(stepUs);
}

const char* getStartupRomPath()
{
    return postmortem ? postmortem->startupRomPath() : nullptr;
}

void moveStartupToRom(const char* file)
{
    const char* rom = getStartupRomPath();
    if (!rom)
        return selfPrint(Inf, "%s: moving startup file %s disabled (rpram)", __func__, file);
    const std::string target = rom + ('/' + aaSysLog::baseName(file));
    selfPrint(Inf, "%s: moving startup file %s -> %s", __func__, file, target.c_str());
    aaSysLog::moveFile(__func__, file, target);
}
