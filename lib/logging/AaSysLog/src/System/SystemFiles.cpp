/*
 * Finds the numbered files of SYSTEM logs, joins each log to one compressed file and puts files
 * into zip archives. discoverSystemFiles groups a folder's files by feature and sorts them by
 * number; generateCompressedRuntimeFile copies them in that order, followed by text that is still
 * only in memory. It returns the files that may go, and the caller decides: the postmortem path
 * removes them, the archive path leaves them. The C functions at the end choose the folder and the
 * part of the name to look for.
 */
#include "SystemFiles.h"
#include "AaFileStreamFailures.h"
#include "AaGuards.h"
#include "AaSysLogFiles.h"
#include "AaTagValues.h"
#include "Files/TextFile.h"
#include "SelfPrint.h"
#include "SystemLog.h"
#include <map>

using namespace aaSysLog;
using namespace aaSysLog::systemPrinting;

namespace {

// For the folder "/ram" and the feature "abc" this gives "/ram/runtime_SYSTEM_abc.log.xz". The
// name does not begin with filePrefix, so a result in the same folder is not taken for a part of a
// log.
std::string resultFile(const std::string& folder, const std::string& feature)
{
    return withoutSlash(folder) + "/runtime_SYSTEM" + (feature.empty() ? "" : '_' + feature) + ".log.xz";
}

// Copies a file's text to result; if the file is damaged, as much as can be read. False if it cannot be
// opened.
bool processFile(TextFile& result, const std::string& path)
{
    std::string piece(smallXzBuffer, '\0');
    auto copy = [&](auto read) {
        // Ends when nothing more is read or the result takes no more. A failed write is not
        // reported here; the caller relies on result.close().
        for (size_t size; (size = read()) > 0 && result.write({piece.data(), size});) {
        }
    };
    // The format is tested on the file itself, not taken from the name. A compressed file that
    // does not open goes on to the error at the end, without being copied as plain text.
    if (AaFileExists(path.c_str()) && AaFileIsXz(path.c_str())) {
        if (TAaXzFile* file = AaFileXzOpen(path.c_str(), "r")) {
            copy([&] { return AaFileXzRead(piece.data(), u32(piece.size()), file); });
            // A damaged file still returns true, so it counts as done and the postmortem path
            // removes it; otherwise it would turn up again at each start.
            if (aaFileXzHasFailed(file))
                selfPrint(Err, "%s: Decompressing file %s failed, errno = %d, removing.", __func__,
                          path.c_str(), errno);
            AaFileXzClose(file);
            return true;
        }
    } else if (SAaFileStream* file = AaFileOpen(path.c_str(), "r")) {
        copy([&] { return AaFileRead(piece.data(), 1, piece.size(), file); });
        AaFileClose(file);
        return true;
    }
    selfPrint(Err, "%s: Opening file %s failed errno = %d", __func__, path.c_str(), errno);
    return false;
}

// Joins the log's files. Returns the files that are not needed any more: none if the result is incomplete.
std::vector<std::string> generateCompressedRuntimeFile(const SystemLogParts& log,
                                                       const std::string& destination)
{
    std::vector<std::string> done;
    // A log without any text makes no result file.
    if (log.files.empty() && log.newestText.empty())
        return done;
    TextFile result(destination, TextFile::xz);
    if (!result) {
        selfPrint(Err, "%s: Opening file %s failed errno = %d", "processFile", destination.c_str(), errno);
        return done;
    }
    for (const std::string& file : log.files) {
        // A reset during a compression leaves both forms of a file; the uncompressed one is complete.
        const bool isTwin =
            file.ends_with(".xz") && std::ranges::count(log.files, file.substr(0, file.rfind('.')));
        // With "systemlog_2.log" and "systemlog_2.log.xz" in the list, only the first is copied,
        // so its text does not appear twice, but both count as done. A file that cannot be opened
        // is left out and so is kept.
        if (isTwin || processFile(result, file))
            done.push_back(file);
    }
    result.write(log.newestText);
    // Only a successful close makes the list valid. Otherwise the result is removed and the empty
    // list keeps callers from deleting the sources.
    if (result.close())
        return done;
    selfPrint(Err, "%s: Closing file failed errno = %d", __func__, errno);
    removeFile(__func__, destination);
    return {};
}

std::vector<SystemLogParts> discoverSystemFiles(const std::string& folder)
{
    std::vector<ListedFile> files = listFiles(folder, filePrefix);
    // Sorts by the number after the last '_', because as text "systemlog_10.log" would come before
    // "systemlog_9.log". strtoull stops at the dot. Both forms of one file have the same number
    // and keep their listed order.
    std::ranges::stable_sort(files, {}, [](const ListedFile& file) {
        return strtoull(file.name.c_str() + (file.name.rfind('_') + 1), nullptr, 10);
    });
    // The groups keep the order of the sorted files. The general log has the empty key and so
    // comes first.
    std::map<std::string, std::vector<std::string>> byFeature;
    for (const ListedFile& file : files) {
        const std::string feature = featureOf(file.name);
        selfPrint(Dbg, "%s: %s has been found", __func__, file.name.c_str());
        selfPrint(Dbg, "%s: Adding file %s, to featureList %s", "addFileToList", file.name.c_str(),
                  feature.empty() ? filePrefix : feature.c_str());
        byFeature[feature].push_back(file.path);
    }
    std::vector<SystemLogParts> logs;
    for (auto& [feature, paths] : byFeature) {
        if (feature.empty())
            selfPrint(Inf, "%s: Creating list for default system logs", __func__);
        else
            selfPrint(Inf, "%s: Creating list for system logs with feature name = %s", __func__,
                      feature.c_str());
        logs.push_back({feature, std::move(paths)});
    }
    selfPrint(Inf, "%s: %u system log files from previous execution have been found", __func__,
              u32(files.size()));
    return logs;
}

// Returns the folder that the tag names; empty if it does not exist.
std::string getLogPath(const char* tag)
{
    std::string folder = aaTagText(tag).value_or("");
    // In the last message std::exchange hands the old path to the print and leaves folder empty,
    // so a missing folder gives the same result as an unset tag.
    if (folder.empty())
        selfPrint(Inf, "%s: tag %s not set.", __func__, tag);
    else if (!AaFileDirExists(folder.c_str()))
        selfPrint(Inf, "%s: System directory %s doesn't exist.", __func__, std::exchange(folder, {}).c_str());
    return folder;
}

std::vector<ListedFile> discoverFilesWithKey(const char* tag, const char* key)
{
    std::vector<ListedFile> files = listFiles(getLogPath(tag));
    std::erase_if(files, [=](const ListedFile& file) { return !contains(file.name, key); });
    selfPrint(Dbg, "%s: Found %d files with substring %s", __func__, int(files.size()), key);
    return files;
}

// Returns the number of files found; whether each one could be added does not change it.
u32 addFilesToTheContainer(zipFile container, const char* tag, const char* key)
{
    const std::vector<ListedFile> files = discoverFilesWithKey(tag, key);
    for (const ListedFile& file : files)
        addToContainer("addToContainer", container, file.path);
    return u32(files.size());
}

} // namespace

namespace aaSysLog::systemPrinting {

std::string featureOf(const std::string& fileName)
{
    // sizeof counts the closing zero, so it is 10 for the 9 letters of the prefix, just the index
    // after the '_'. In "systemlog_abc_3.log" the last '_' is at 13, which gives "abc". In
    // "systemlog_3.log" it is at 9, before start, so the feature is empty. A feature may contain
    // '_' itself, as only the last one ends it.
    constexpr size_t start = sizeof filePrefix; // after its '_'
    const size_t end = fileName.rfind('_');
    return end == fileName.npos || end < start ? "" : fileName.substr(start, end - start);
}

void addSystemRuntimeLogToContainer(zipFile container, const SystemLogParts& log)
{
    static std::mutex resultInUse; // two threads would use the same file
    // Held until the result is in the archive and removed, not only while it is written. The list
    // of joined files is not used, so the log's own files stay.
    const AaMutexLock lock(resultInUse);
    const std::string result = resultFile("/ram", log.feature);
    generateCompressedRuntimeFile(log, result);
    if (addToContainer(__func__, container, result))
        removeFile(__func__, result);
}

// isDone runs only after the result was closed without an error, so it may delete the file it
// gets. An existing result changes only the message, not the work.
void joinSystemFiles(const std::string& folder, const std::string& target,
                     const std::function<void(const std::string&)>& isDone)
{
    constexpr char name[] = "SystemPostmortem";
    for (const SystemLogParts& log : discoverSystemFiles(folder)) {
        selfPrint(Inf, "%s: IN handling system postmortem files", name);
        selfPrint(Inf, "%s: System postmortem directory from previous execution exists.", "handle");
        const std::string result = resultFile(target, log.feature);
        if (AaFileExists(result.c_str()))
            selfPrint(Err, "%s: System runtime file(%s) from previous execution already exist", name,
                      result.c_str());
        else
            selfPrint(Dbg, "%s: System runtime file(%s) from previous execution doesn't exist", name,
                      result.c_str());
        for (const std::string& file : generateCompressedRuntimeFile(log, result))
            isDone(file);
        selfPrint(Inf, "%s: OUT handling system postmortem files", name);
    }
}

} // namespace aaSysLog::systemPrinting

u32 AaSysLogSystemPm1AddToContainer(zipFile container)
{
    return addFilesToTheContainer(container, tagSystemLogPath, "pm_1");
}

u32 AaSysLogSystemPm2AddToContainer(zipFile container)
{
    return addFilesToTheContainer(container, tagSystemLogPath, "pm_2");
}

bool AaSysLogSystemArePm1FilesAvailable(void)
{
    return !discoverFilesWithKey(tagSystemLogPath, "pm_1_").empty();
}

bool AaSysLogSystemArePm2FilesAvailable(void)
{
    return !discoverFilesWithKey(tagSystemLogPath, "pm_2_").empty();
}

bool AaSysLogSystemAreStandbyFilesReady(void)
{
    return !discoverFilesWithKey(tagSystemLogStbPath, "_SYSTEM").empty();
}

// Source and target are the same folder: the joined file takes the place of its parts. Without a
// folder nothing happens.
void AaSysLogSystemPostmortemHandle(const char* folder)
{
    if (folder)
        joinSystemFiles(folder, folder,
                        [](const std::string& file) { removeFile("SystemPostmortem", file); });
}

// Returns 0 on success and 1 if the folder, the path or the archive is not usable or the archive
// does not close properly. A single file that could not be added does not change the result. The
// parts in the standby folder are not removed.
u32 AaSysLogSystemStandbyHandle(const char* zipPath)
{
    const std::string folder = getLogPath(tagSystemLogStbPath);
    if (folder.empty() || !zipPath) {
        selfPrint(Wrn, "%s: Failed to get log path from tag %s", __func__, tagSystemLogStbPath);
        return 1;
    }
    Zip zip(zipPath);
    if (!zip) {
        selfPrint(Err, "%s: Failed to open zip file: %s", __func__, zipPath);
        return 1;
    }
    for (const char* key : {"pm_1", "pm_2"})
        addFilesToTheContainer(zip.get(), tagSystemLogStbPath, key);
    for (const SystemLogParts& log : discoverSystemFiles(folder))
        addSystemRuntimeLogToContainer(zip.get(), log);
    return zip.close() != 0;
}
