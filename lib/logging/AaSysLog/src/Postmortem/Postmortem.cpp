// Two tasks fill the archive in a working folder: one adds the runtime and startup logs, the other the SYSTEM
// logs. The task that ends last moves the archive into place, and only then are the sources deleted. If the
// node ends before that, the next start packs the sources too. If this happens again and again, the logs of
// the first and of the newest run are kept, because the first one shows how it began. Its names in the
// archive begin with "earlier_".
//
// The runtime files stay on the log volume until they are in an archive. In its folder "syslog_temp" they are
// gathered in "newRun", and then wait in "lastRun", or in "earlierRun" for the first of several runs. If the
// volume has no room for this run's log beside them, they are converted to text before the start goes on. If
// there is still no room, the archive is filled in "/ram/syslog_temp".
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

constexpr char marker[] = "/rpram/aasyslog/runtime_AaSysLog.ver"; // exists while nothing is being packed
constexpr char earlierPrefix[] = "earlier_";

std::string asEarlier(const std::string& path)
{
    const std::string name = baseName(path),
                      earlier = path.substr(0, path.size() - name.size()) + earlierPrefix + name;
    return !name.starts_with(earlierPrefix) && AaFileRename(path.c_str(), earlier.c_str()) == EAaFileRet_Ok
               ? earlier
               : path;
}

void compressRuntimesLog(const std::string& path)
{
    const std::string packed = path + ".xz";
    selfPrint(Inf, "%s: xz compress runtime file %s -> %s", __func__, path.c_str(), packed.c_str());
    const i32 result = AaFileXzCompressExt(path.c_str(), packed.c_str(), largeXzBuffer, fastXz);
    if (result != 0)
        selfPrint(Err, "%s: AaFileXzCompressExt failed to compress file %s, fileRet=%d", __func__,
                  path.c_str(), result);
    const std::string& useless = result == 0 && syncFile(packed) ? path : packed;
    if (AaFileExists(useless.c_str()))
        removeFile(__func__, useless);
}

void renameRun(const std::string& folder, const char* name)
{
    const std::string from = withoutSlash(folder), to = from.substr(0, from.rfind('/') + 1) + name;
    if (const i32 result = AaFileRename(from.c_str(), to.c_str()))
        selfPrint(Wrn, "%s: Failed to rename dir %s -> %s, ret=%d", __func__, from.c_str(), to.c_str(),
                  result);
}

class Postmortem {
public:
    Postmortem(const SAaSysLogConfigParameters& config, const std::string& logFolder)
        : config_(config), logFolder_(logFolder), workFolder_(workFolders_[0]), archives_(logFolder)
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
    std::string newestArchive() const
    {
        isDone_.wait(false);
        return archives_.newest();
    }
    const char* startupRomPath() const
    {
        return archives_.type() == EPathType::rom ? archives_.path().c_str() : nullptr;
    }

private:
    template <void (Postmortem::*task)()>
    void inBackground(const char* name);
    std::string lastStartupFolder() const { return archives_.path() + "/lastStartup/"; }
    std::string newArchive() const { return workFolder_ + archives_.nextName(); }
    void renameOldStartups();
    std::string waiting(const char* run) const;
    void moveRuntimeToTemp();
    bool isTight() const;
    void convertWaiting() const;
    void cleanupRpram();
    void handlePostmortemsTask();
    void handleSystemPostmortemsTask();
    bool runDecoder(const std::string& run);
    void convert(const std::string& run) const;
    void packRun(const std::string& run, bool isEarlier);
    void listAndAppendOldStartups();
    bool append(const char* caller, const std::string& file);
    void checkRemainingSteps();
    void removePacked();
    void cleanupTemp();

    const SAaSysLogConfigParameters config_;
    const std::string logFolder_;
    const std::array<std::string, 2> workFolders_{
        logFolder_.substr(0, logFolder_.rfind('/')) + "/syslog_temp/", "/ram/syslog_temp/"};
    std::string workFolder_; // the one that this start uses
    ArchiveFolder archives_;
    SystemFolders systemFolders_;
    std::mutex archiveMutex_;
    std::vector<std::string> packed_; // files that are in the archive, but not yet deleted
    std::atomic<u32> remainingSteps_{2};
    std::atomic<bool> isDone_{false};
};

Postmortem* postmortem; // never destroyed: its tasks may run after the stop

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
    if (!ensureFolder(__func__, folder))
        return;
    for (const ListedFile& file : listFiles(folder, "startup_"))
        if (!AaFileExists((folder + earlierPrefix + file.name).c_str()))
            asEarlier(file.path);
    for (const ListedFile& file : listFiles(archives_.path(), "startup_"))
        moveFile("renameOldStartupFile", file.path, folder + file.name);
}

void Postmortem::handlePostmortems()
{
    selfPrint(Inf, "%s: Handling AaSysLog Postmortems", __func__);
    CSysLogRingBufferLinux_InitDirForUnrecognizedFiles();
    if (archives_.path() != logFolder_)
        archives_.takeArchivesOf(logFolder_);
    archives_.removeOldestFiles();
    moveRuntimeToTemp();
    handleLegacyPostmortems(logFolder_, archives_);
    archives_.removeOldestFiles();
    cleanupRpram();
    inBackground<&Postmortem::handlePostmortemsTask>("handlePostmortemsTask");
}

// Returns the folder in which a run's files wait, with its '/'; empty if it does not exist.
std::string Postmortem::waiting(const char* run) const
{
    const std::string folder = workFolders_[0] + run + '/';
    return AaFileDirExists(folder.c_str()) ? folder : "";
}

void Postmortem::moveRuntimeToTemp()
{
    const std::vector<ListedFile> files = listFiles(logFolder_, "runtime_");
    for (const std::string& folder : workFolders_)
        for (const ListedFile& file : listFiles(folder))
            if (contains(file.name, archivePrefix)) // an unfinished archive: its sources still exist
                removeFile(__func__, file.path);
    const std::string incoming = workFolders_[0] + "newRun/"; // may exist, if a start ended in this function
    if ((!files.empty() || AaFileDirExists(incoming.c_str())) && ensureFolder(__func__, workFolders_[0]) &&
        ensureFolder(__func__, incoming)) {
        for (const ListedFile& file : files) {
            const std::string target = incoming + file.name;
            selfPrint(Inf, "%s: moving runtime file %s -> %s", __func__, file.path.c_str(), target.c_str());
            moveFile(__func__, file.path, target);
        }
        const std::string last = waiting("lastRun");
        if (!last.empty() && waiting("earlierRun").empty())
            renameRun(last, "earlierRun");
        else if (!last.empty())
            AaFileRemoveDir(last.c_str());
        renameRun(incoming, "lastRun");
    }
    if (isTight())
        convertWaiting();
    workFolder_ = workFolders_[isTight()];
    ensureFolder(__func__, workFolder_);
}

// True if the log volume has too little room for this run's log beside the files of earlier runs.
bool Postmortem::isTight() const
{
    u64 size = config_.runtimeLogSize;
    for (const char* run : {"earlierRun", "lastRun"})
        for (const ListedFile& file : listFiles(waiting(run)))
            size += file.size;
    return aaRoomIn(logFolder_) < size;
}

// Converts the files without the decoder, because the start waits for this and the decoder may hang.
void Postmortem::convertWaiting() const
{
    for (const char* name : {"earlierRun", "lastRun"}) {
        const std::string run = waiting(name);
        if (!run.empty() && !isTriedOften(run))
            convert(run);
        for (const ListedFile& file : listFiles(run))
            if (file.name.ends_with(".bin")) // there was no room for its text, and this run needs the space
                CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(file);
    }
}

// Removes runtime files even if they could not be moved, because this run needs their names and their space.
void Postmortem::cleanupRpram()
{
    for (const ListedFile& file : listFiles(logFolder_)) {
        if (contains(file.name, archivePrefix) || file.name.starts_with("pm_1_") ||
            file.name.starts_with("pm_2_"))
            continue;
        if (file.name.starts_with("runtime_")) // no folder could be made for it
            copyAside(file);
        const i32 result = AaFileRemove(file.path.c_str());
        selfPrint(result == 0 ? Inf : Wrn, "%s: remove  %s status=%d", __func__, file.path.c_str(), result);
    }
}

void Postmortem::handlePostmortemsTask()
{
    for (const char* name : {"earlierRun", "lastRun"})
        if (const std::string run = waiting(name); !run.empty())
            packRun(run, run.ends_with("earlierRun/"));
    listAndAppendOldStartups();
    checkRemainingSteps();
}

bool Postmortem::runDecoder(const std::string& run)
{
    constexpr u32 notRun = 2, notFound = 127 << 8;
    std::string decoder = aaTagText(SYSLOG_TAG("decoder.path")).value_or("");
    if (decoder.empty())
        decoder = "/opt/QOX/SysLogDecoder";
    const std::string arguments = aaFormat("-m -d -l %d -L %d -i %s", config_.scPostmortemLogSize,
                                           config_.postmortemLogSize, aaNativePath(run).c_str());
    u32 result = notRun, status = notFound;
    if (!decoder.starts_with('/') || access(decoder.c_str(), X_OK) == 0) // most nodes have none
        result = AaProCmdExecRaw(decoder.c_str(), arguments.c_str(), 0, &status);
    if (result != 0 || status != 0)
        selfPrint(Wrn, "%s: decoder cmd failed, rc: %d, ret: %d", "handlePostmortemsTask", result, status);
    return result == 0 && status == 0;
}

// A decoder that was killed leaves an incomplete text beside the runtime file. It is removed once the
// complete text exists.
void Postmortem::convert(const std::string& run) const
{
    std::vector<std::string> halves;
    for (const ListedFile& file : listFiles(run))
        if (const size_t stem = file.path.rfind(".log");
            file.name.ends_with(".log") && AaFileExists((file.path.substr(0, stem) + ".bin").c_str()))
            halves.push_back(file.path);
    CSysLogRingBufferLinux_HandlePostmortemFiles(run, config_);
    for (const std::string& half : halves)
        if (AaFileExists((half + ".xz").c_str()))
            removeFile(__func__, half);
}

void Postmortem::packRun(const std::string& run, bool isEarlier)
{
    constexpr char name[] = "compressRuntimes";
    auto isRaw = [](const ListedFile& file) { return file.name.ends_with(".bin"); };
    bool isHopeless = false; // its files may crash the start: pack them unconverted
    bool isDecoded = false;
    if (std::ranges::any_of(listFiles(run), isRaw)) {
        isHopeless = isTriedOften(run);
        isDecoded = !isHopeless && runDecoder(run);
        if (!isHopeless && !isDecoded)
            convert(run);
    }
    for (const ListedFile& file : listFiles(run))
        if (file.name.ends_with(".log") || (isHopeless && isRaw(file)))
            compressRuntimesLog(file.path);
    for (const ListedFile& file : listFiles(run))
        if (file.name.ends_with(".xz")) {
            const std::string path = isEarlier ? asEarlier(file.path) : file.path;
            selfPrint(Inf, "%s: add runtime file %s to zip %s", name, path.c_str(), newArchive().c_str());
            append(name, path);
        } else if (file.name != triesName) {
            selfPrint(Inf, isRaw(file) ? "%s: not decoded .bin file: %s!" : "%s: not recognized file: %s!",
                      name, file.path.c_str());
            if (isDecoded) // the decoder may leave its sources
                CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(file);
        }
}

void Postmortem::listAndAppendOldStartups()
{
    constexpr char name[] = "appendOldStartups";
    if (!startupRomPath())
        return selfPrint(Inf, "%s: Adding startups to AaSysLog zip disabled (rpram)", __func__);
    std::vector<ListedFile> files = listFiles(lastStartupFolder(), "startup_");
    std::ranges::move(listFiles(lastStartupFolder(), earlierPrefix), std::back_inserter(files));
    selfPrint(Inf, "%s: Found %zd startups (%s) to add to AaSysLog zip", __func__, files.size(),
              lastStartupFolder().c_str());
    for (const ListedFile& file : files) {
        selfPrint(Inf, "%s: Adding startup %s to AaSysLog zip %d", name, file.path.c_str(),
                  archives_.getCurrId());
        append(name, file.path);
    }
}

// Adding to a zip overwrites its end, so a failure would damage what is already in it. Therefore a copy is
// changed.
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
    if (result == 0 && rename(aaNativePath(draft).c_str(), aaNativePath(archive).c_str()) == 0) {
        packed_.push_back(file);
        return true;
    }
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
    auto add = [this](const std::string& file) {
        constexpr char name[] = "appendSystemPostmortemsToZip";
        selfPrint(Inf, "%s: Adding system postmortem %s to AaSysLog zip %d", name, file.c_str(),
                  archives_.getCurrId());
        return append(name, file);
    };
    systemFolders_.archiveLastRun(add, [&](const std::string& file) { return add(asEarlier(file)); });
    checkRemainingSteps();
}

void Postmortem::checkRemainingSteps()
{
    const u32 remaining = --remainingSteps_;
    if (remaining == 0) {
        const std::string archive = newArchive();
        if (!AaFileExists(archive.c_str()) || archives_.take("movePostmortemToPath", archive))
            removePacked();
        cleanupTemp();
        archives_.registerFilesToSnapshot();
        if (archives_.type() == EPathType::rpram)
            aaSafeFileWrite(aaNativePath(marker), "1.2\n");
        isDone_ = true;
        isDone_.notify_all();
    }
    selfPrint(Inf, "%s: Remaining pm steps: %d", __func__, remaining);
}

void Postmortem::removePacked()
{
    for (const std::string& file : packed_)
        if (AaFileExists(file.c_str()))
            removeFile(__func__, file);
    systemFolders_.removeArchived();
}

// Offers to snapshots, with the unrecognized files, an archive that could not be moved into place and the
// runtime files whose text found no room. These also stay for the next start.
void Postmortem::cleanupTemp()
{
    selfPrint(Inf, "%s: handling unrecognized files", __func__);
    for (const std::string& folder : workFolders_)
        for (const ListedFile& file : listFiles(folder))
            CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(file);
    for (const char* name : {"earlierRun", "lastRun"}) {
        const std::string run = waiting(name);
        bool isEmpty = !run.empty();
        for (const ListedFile& file : listFiles(run))
            if (file.name.ends_with(".xz")) {
                isEmpty = false; // for the next start
            } else if (file.name.ends_with(".bin")) {
                isEmpty = false;
                copyAside(file);
            } else if (file.name != triesName) {
                CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(file);
            }
        if (isEmpty)
            AaFileRemoveDir(run.c_str());
    }
    CSysLogRingBufferLinux_HandleUnrecognizedFilesDir();
    for (const std::string& folder : workFolders_)
        if (rmdir(aaNativePath(folder).c_str()) != 0 && errno != ENOENT && errno != ENOTEMPTY)
            selfPrint(Wrn, "%s: Failed to remove runtime temp dir: %s, ret=%d", __func__, folder.c_str(),
                      errno);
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

// If the node stops soon after its start, this waits a moment for the tasks, because a reset deletes the
// working folder.
void handlePostmortemsCleanup()
{
    constexpr u32 patienceUs = 2'000'000, stepUs = 5000;
    for (u32 waited = 0; postmortem && !postmortem->isDone() && waited < patienceUs; waited += stepUs)
        usleep(stepUs);
}

std::string waitForNewestPostmortem()
{
    return postmortem->newestArchive();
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
