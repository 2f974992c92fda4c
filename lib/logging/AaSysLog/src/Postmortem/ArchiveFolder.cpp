#include "ArchiveFolder.h"
#include "AaConfigRad.h"
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaReport.h"
#include "AaSafeFile.h"
#include "AaSysCom.h"
#include "AaTagValues.h"
#include "AaTrbl.h"
#include "Node/Config.h"
#include "SelfPrint.h"
#include <algorithm>
#include <list>

namespace aaSysLog {

namespace {

u32 parseIdFromFileName(const ListedFile& file)
{
    return u32(strtoul(file.name.c_str() + (file.name.find('_') + 1), nullptr, 0));
}

u32 configuredCount()
{
    constexpr u32 unset = 0xFFFFFFFF, usual = 2;
    u32 count = AaConfigRadGetValue(radPostmortemLogCount);
    if (count == unset || !AaConfigRadGetTagString(radPostmortemLogCount))
        count = aaTagU32(SYSLOG_TAG("postmortem.log.count")).value_or(usual);
    if (count == 0)
        selfPrint(Wrn, "%s: maxCount=0 is not usable, %u is used", "Postmortem", usual);
    return count ? count : usual;
}

enum class Directory { created, existed, failed };

Directory createDirectory(const std::string& folder)
{
    const char* path = folder.c_str();
    if (AaFileDirExists(path))
        return Directory::existed;
    if (AaFileExists(path)) {
        selfPrint(Wrn, "%s log folder is %s but it is a file, removing it", __func__, path);
        if (const i32 result = AaFileRemove(path))
            selfPrint(Err, "%s Can't remove %s file, reason %d", __func__, path, result);
    }
    return ensureFolder(__func__, folder) ? Directory::created : Directory::failed;
}

int prepareCallback(const char*, const void* path)
{
    if (AaFileExists(static_cast<const char*>(path)))
        return AATRBL_CB_OK;
    selfPrint(Wrn, "%s: file %s doesnt exists", __func__, static_cast<const char*>(path));
    return AATRBL_CB_NOT_READY;
}

} // namespace

u32 findLastIdInPath(const std::string& folder, const char* prefix)
{
    u32 last = 0;
    for (const ListedFile& file : listFiles(folder, prefix))
        last = std::max(last, parseIdFromFileName(file));
    return last;
}

std::string standbyOf(const std::string& folder)
{
    const std::string twin = "/stb" + PathType(folder).getSubPath();
    return !folder.empty() && AaFileDirExists(twin.c_str()) ? twin : "";
}

bool isTriedOften(const std::string& folder)
{
    constexpr size_t enough = 10;
    const std::string path = withoutSlash(folder) + '/' + triesName, tries = contentOf(path);
    if (tries.size() < enough)
        aaSafeFileWrite(aaNativePath(path), tries + '.');
    return tries.size() >= enough;
}

ArchiveFolder::ArchiveFolder(const std::string& logFolder)
    : logFolder_(logFolder), path_(logFolder), maxCount_(configuredCount())
{
    constexpr char name[] = "Postmortem";
    const std::string configured = aaTagText(SYSLOG_TAG("postmortem.log.path")).value_or("");
    if (!configured.empty() && PathType(configured).getType() != EPathType::rpram) {
        // SysCom has not started yet, so the node's id comes from the tags.
        if (const u16 node = aaTagU16(aaTagOwnNid).value_or(aaTagU16(aaTagDaemonOwnNid).value_or(0)))
            setPath(aaFormat("%s/0x%x_aasyslog", withoutSlash(configured).c_str(), node));
        else
            selfPrint(Wrn, "%s: AaSysComGetOwnNid failed, leaving path default", name);
    }
    selfPrint(Inf, "%s: Path=%s, Stb=%s, type=%d, maxCount=%d", name, path_.c_str(), pathStb_.c_str(),
              int(type()), maxCount_);
}

void ArchiveFolder::setPath(const std::string& folder)
{
    path_ = folder;
    pathStb_ = type() == EPathType::rom ? standbyOf(folder) : "";
    selfPrint(Inf, "%s: Path=%s, Stb=%s, type=%d", __func__, path_.c_str(), pathStb_.c_str(), int(type()));
}

bool ArchiveFolder::initDirectory()
{
    Directory result = createDirectory(path_);
    if (result == Directory::failed) {
        selfPrint(Inf, "%s: Fall back to default path: %s", __func__, logFolder_.c_str());
        setPath(logFolder_);
        result = createDirectory(path_);
    }
    if (result == Directory::failed) // the node starts anyway, and prints to the Linux system log
        aaReport(aaCodeServiceStart, "Postmortem::initDirectory AaSysLog can't init directory");
    // Before any archive is removed: if only one is kept, the numbers would otherwise begin again.
    lastId_ = std::max(findLastIdInPath(path_, archivePrefix), findLastIdInPath(pathStb_, archivePrefix));
    return result == Directory::existed;
}

std::vector<ListedFile> ArchiveFolder::archives() const
{
    std::vector<ListedFile> files = listFiles(pathStb_, archivePrefix);
    std::ranges::move(listFiles(path_, archivePrefix), std::back_inserter(files));
    std::ranges::stable_sort(files, {}, parseIdFromFileName);
    return files;
}

bool ArchiveFolder::take(const char* caller, const std::string& file)
{
    const std::string target = path_ + '/' + nextName();
    selfPrint(Inf, "%s: moving postmortem file %s -> %s", caller, file.c_str(), target.c_str());
    const bool isMoved = syncFile(file) && moveFile(caller, file, target) && syncFile(target);
    lastId_ += isMoved;
    return isMoved;
}

void ArchiveFolder::takeArchivesOf(const std::string& folder)
{
    std::vector<ListedFile> files = listFiles(folder, archivePrefix);
    selfPrint(Inf, "%s: Found %zd %s files in path %s", "movePostmortems", files.size(), archivePrefix,
              folder.c_str());
    std::ranges::stable_sort(files, {}, parseIdFromFileName); // so the newest gets the highest number
    for (const ListedFile& file : files)
        take("movePostmortemToPath", file.path);
}

void ArchiveFolder::removeOldestFiles()
{
    const std::vector<ListedFile> files = archives();
    for (size_t i = 0; i + maxCount_ <= files.size(); ++i) {
        const char* path = files[i].path.c_str();
        if (!files[i].path.starts_with(path_)) {
            selfPrint(Dbg, "%s: Skip removing file %s (in stb, read only)", __func__, path);
            continue;
        }
        selfPrint(Inf, "%s: Removing file %s", __func__, path);
        if (const i32 result = AaFileRemove(path))
            selfPrint(Err, "%s: Failed to remove %s file, ret=%d", __func__, path, result);
    }
}

std::string ArchiveFolder::newest() const
{
    const std::vector<ListedFile> files = archives();
    return files.empty() ? "" : files.back().path;
}

void ArchiveFolder::registerFilesToSnapshot() const
{
    static auto& registered = *new std::list<std::string>; // never destroyed: the callbacks use them
    const std::vector<ListedFile> files = archives();
    for (size_t age = 1; age <= files.size(); ++age) {
        const char* path = registered.emplace_back(files[files.size() - age].path).c_str();
        const std::string name = aaFormat("pm_%d_syslog.zip", int(age));
        if (const u32 result = AaTrblFileRegister(name.c_str(), path, EAaTrblPriority_High, 1,
                                                  prepareCallback, leaveAsItIs, leaveAsItIs, path))
            selfPrint(Wrn, "%s: Failed to register file %s as %s to AaTrbl, ret=%d", "registerFileToSnapshot",
                      path, name.c_str(), result);
    }
}

} // namespace aaSysLog
