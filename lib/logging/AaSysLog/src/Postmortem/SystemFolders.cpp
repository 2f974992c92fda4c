/*
 * Rotates the folders with the system logs at a start and later hands the files of earlier runs to
 * an archive. rotate must come first: it moves the runtime folder, with the id file inside, to
 * pm1_, and the comparison with the standby side reads that id there. archiveLastRun then goes
 * through pm2_ and pm1_, or through the standby side's folder instead, and notes in archived_
 * which folders are done with. removeArchived deletes just those, so a folder that is not noted is
 * still there at the next start.
 */
#include "SystemFolders.h"
#include "AaNativePath.h"
#include "AaSafeFile.h"
#include "AaTagValues.h"
#include "ArchiveFolder.h"
#include "SelfPrint.h"
#include "System/SystemFiles.h"
#include "System/SystemLog.h"

namespace aaSysLog {

using namespace systemPrinting;

namespace {

u32 metaId(const std::string& folder)
{
    return findLastIdInPath(folder, metaPrefix);
}

void removeFolder(const char* caller, const std::string& folder)
{
    // A folder that does not exist gives 0 like a successful removal, so callers need no check of
    // their own.
    if (const i32 result = AaFileDirExists(folder.c_str()) ? AaFileRemoveDir(folder.c_str()) : 0)
        selfPrint(Wrn, "%s: Failed to remove dir %s, ret=%d", caller, folder.c_str(), result);
}

// Adds a folder's logs to the archive; true if it then has them all. The folder does not change, because its
// logs are joined in another one.
bool listAndAppendSystemPostmortemsToZip(const std::string& folder, const SystemFolders::Append& append)
{
    const std::string joined = "/ram/syslog_system_temp";
    selfPrint(Inf, "%s: Searching system postmortems (%s) to add to AaSysLog zip", __func__, folder.c_str());
    // Joined files left over from an interrupted call would otherwise be listed below and archived
    // with the wrong folder.
    removeFolder(__func__, joined);
    // Counts what the archive still lacks. With 5 files of which 4 get joined, 1 remains; a failed
    // append adds another, so 2 are missing and the result is false. If the joined folder cannot
    // be made, the count stays at 5.
    size_t missing = listFiles(folder, filePrefix).size();
    if (missing != 0 && ensureFolder(__func__, joined))
        joinSystemFiles(folder, joined, [&](const std::string&) { --missing; });
    for (const std::string& place : {folder, joined}) // earlier versions joined them in the folder
        for (const ListedFile& file : listFiles(place, "runtime_"))
            if (!append(file.path)) {
                selfPrint(Err, "%s: OUT FAILED in appendSystemPostmortemsToZip subdir=%s", __func__,
                          baseName(folder).c_str());
                ++missing;
            }
    removeFolder(__func__, joined);
    return missing == 0;
}

} // namespace

// The other paths are built from path_, so it must stay the first of them in the class, because
// members are initialized in the order of their declaration. Without the tag, path_ is empty and
// hasSystemLogPath returns false.
SystemFolders::SystemFolders()
    : path_(withoutSlash(aaTagText(tagSystemLogPath).value_or(""))),
      runtime_(path_ + '/' + runtimeFolderName), pm1_(path_ + "/sysPm1"), pm2_(path_ + "/sysPm2")
{
    std::string standby = withoutSlash(aaTagText(tagSystemLogStbPath).value_or(""));
    // A configured standby path takes precedence; only without one is it derived from path_. If
    // both give nothing, standbyRuntime_ stays empty.
    if (standby.empty())
        standby = standbyOf(path_);
    if (!standby.empty())
        standbyRuntime_ = standby + '/' + runtimeFolderName;
}

void SystemFolders::rotate(u32 archiveId)
{
    constexpr char name[] = "handleSystemPostmortems";
    if (!ensureFolder(name, path_))
        return;
    // Has to come before the renaming, so that the moved files go on to pm1_ together with the
    // last run's folder.
    moveLegacySystemRuntimes();
    renameSystemRuntimeDir();
    // With archiveId 7, the file is SystemMeta_7.id and contains "7". Its name is what metaId
    // looks for later.
    const std::string id = std::to_string(archiveId), meta = runtime_ + '/' + metaPrefix + id + ".id";
    if (ensureFolder(name, runtime_))
        if (const int error = aaSafeFileWrite(aaNativePath(meta), id))
            selfPrint(Wrn, "%s: Failed to write %s, errno=%d", "createSystemMetaFile", meta.c_str(), error);
    selfPrint(Inf, "%s: System logs fallback test: %s", name,
              hasFallbackOccured() ? "FALLBACK DETECTED" : "no fallback");
}

// Moves files of earlier versions, which were written directly into path_.
void SystemFolders::moveLegacySystemRuntimes() const
{
    constexpr char name[] = "moveSystemRuntimeToDir";
    for (const ListedFile& file : listFiles(path_, "systemlog_")) {
        const std::string target = runtime_ + '/' + file.name;
        selfPrint(Inf, "%s: moving system runtime file %s -> %s", name, file.path.c_str(), target.c_str());
        // The folder is made only once there is a file to move. An empty one would look like a
        // last run to renameSystemRuntimeDir and push pm1_ onwards for nothing.
        if (ensureFolder(name, runtime_))
            moveFile(name, file.path, target);
    }
}

void SystemFolders::renameSystemRuntimeDir() const
{
    static constexpr char name[] = "renameSystemRuntimeDir";
    auto rename = [](const char* fromKind, const std::string& from, const char* toKind,
                     const std::string& to) {
        if (!AaFileDirExists(from.c_str()))
            return;
        selfPrint(Inf, "%s: Rename %s (%s, id %d) to %s (%s)", name, fromKind, from.c_str(), metaId(from),
                  toKind, to.c_str());
        if (const i32 result = AaFileRename(from.c_str(), to.c_str()))
            selfPrint(Wrn, "%s: Failed to rename dir %s -> %s, ret=%d", name, from.c_str(), to.c_str(),
                      result);
    };
    // Without a runtime folder, nothing could take the place of pm1_, so pm1_ and pm2_ stay as
    // they are.
    if (!AaFileDirExists(runtime_.c_str()))
        return; // the last start ended before this folder was made
    // Say that runs A, B and C follow each other and none gets archived. A moves to pm1_, then to
    // pm2_ when B takes pm1_. At the next start pm2_ is taken, so B is deleted and C becomes pm1_,
    // while A stays.
    if (!AaFileDirExists(pm2_.c_str())) {
        rename("pm1Dir", pm1_, "pm2Dir", pm2_);
    } else if (AaFileDirExists(pm1_.c_str())) {
        selfPrint(Inf, "%s: Remove pm1Dir (%s, id %d)", name, pm1_.c_str(), metaId(pm1_));
        removeFolder(name, pm1_);
    }
    // Must be the last step: pm1_ has been renamed or removed by now, unless that failed.
    rename("runtimeDir", runtime_, "pm1Dir", pm1_);
}

// True if the standby side has run later than this one. The last run's logs are then there.
bool SystemFolders::hasFallbackOccured() const
{
    // With id 12 here and 13 on the standby side the result is true; equal ids count as no
    // fallback.
    return metaId(pm1_) < metaId(standbyRuntime_);
}

void SystemFolders::archiveLastRun(const Append& append, const Append& appendEarlier)
{
    constexpr char name[] = "handleSystemPostmortemsTask";
    // A missing pm1_ also leads to the standby side, because there is no last run here to archive.
    if (!AaFileDirExists(pm1_.c_str()) || hasFallbackOccured()) {
        if (listFiles(standbyRuntime_).empty())
            return;
        static constexpr char stbName[] = "listAndAppendSystemStbPostmortemsToZip";
        selfPrint(Inf, "%s: Searching system stb postmortems (%s) to add to AaSysLog zip", stbName,
                  runtimeFolderName);
        // The result is not used: only folders in archived_ get deleted, and this one must not be
        // among them.
        listAndAppendSystemPostmortemsToZip(standbyRuntime_, [&](const std::string& file) {
            selfPrint(Inf, "%s: Adding system stb postmortem %s to AaSysLog zip as %s", stbName, file.c_str(),
                      baseName(file).c_str());
            return append(file);
        });
        return; // the files of the standby side must not be changed
    }
    for (const std::string& folder : {pm2_, pm1_}) {
        if (!AaFileDirExists(folder.c_str()))
            continue;
        // isTriedOften is asked only if something is missing. When it agrees, the folder is given
        // up and noted for removal although its logs are incomplete; otherwise it is kept for
        // another try.
        if (listAndAppendSystemPostmortemsToZip(folder, folder == pm2_ ? appendEarlier : append) ||
            isTriedOften(folder))
            archived_.push_back(folder);
        else
            selfPrint(Inf, "%s: AaSysLog zip in rpram, skipping adding system postmortems", name);
    }
}

void SystemFolders::removeArchived()
{
    constexpr char name[] = "handleSystemPostmortemsTask";
    for (const std::string& folder : archived_) {
        removeFolder(name, folder);
        selfPrint(Inf, "%s: Removed %s", name, folder.c_str());
    }
}

} // namespace aaSysLog
