#include "ArchiveFolder.h"
#include "SelfPrint.h"
#include "Unrecognized.h"

namespace aaSysLog {

namespace {

constexpr char olderUnrecognizedZip[] = "pm_2_aasyslogUnrecognized.zip";

void reportUnknown(const char* caller, const ListedFile& file, const ArchiveFolder& archives)
{
    selfPrint(Wrn, "%s: Unrecognized file found in %s for lastAaSysLogId %d", caller, file.path.c_str(),
              archives.getCurrId() - 1);
}

void handleSyslogPM2File(const ListedFile& file, ArchiveFolder& archives)
{
    const std::string target = archives.path() + '/' + archives.nextName();
    const u32 lastId = archives.getCurrId() - 1;
    const bool isTaken = archives.take(__func__, file.path);
    selfPrint(isTaken ? Inf : Err,
              "%s: Copying file to new path %s finished with status %d, pathType: %d, lastAaSysLogId: %d",
              __func__, target.c_str(), isTaken, int(PathType(file.path).getType()), lastId);
}

void handleUnrecognizedSyslogPM1(const ListedFile& file, const ArchiveFolder& archives)
{
    const std::string target = inRam(olderUnrecognizedZip);
    const bool isMoved = moveFile(__func__, file.path, target);
    selfPrint(isMoved ? Inf : Err,
              "%s: Copying file to new path %s finished with status %d, lastAaSysLogId: %d", __func__,
              target.c_str(), isMoved, archives.getCurrId() - 1);
}

// Each file of the run before the last becomes an archive.
void handleLegacyPM2(const std::string& logFolder, ArchiveFolder& archives)
{
    constexpr char name[] = "handlePM2File";
    for (const ListedFile& file : listFiles(logFolder, "pm_2")) {
        selfPrint(Inf, "%s: Handling file %s", name, file.path.c_str());
        if (contains(file.name, olderUnrecognizedZip))
            removeFile("handleUnrecognizedSyslogPM2", file.path);
        else if (contains(file.name, "pm_2_"))
            handleSyslogPM2File(file, archives);
        else
            reportUnknown(name, file, archives);
    }
}

bool addFilesToTempZip(const std::string& path, const std::vector<std::string>& files)
{
    constexpr char name[] = "addFileToTempZip";
    Zip zip(path);
    if (!zip) {
        selfPrint(Err, "%s: OUT FAILED in AaZipOpen for=%s", name, path.c_str());
        return false;
    }
    for (const std::string& file : files)
        if (const i32 result = zip.add(file)) {
            selfPrint(Err, "%s: Failed to add %s log file to zip %s, reason: %d", name, file.c_str(),
                      path.c_str(), result);
            return false;
        }
    const i32 result = zip.close();
    if (result != 0)
        selfPrint(Err, "%s: Failed to close zip file: %s, reason: %d", name, path.c_str(), result);
    return result == 0;
}

// The files of the last run go into one archive together. If this fails, they stay for the next start.
void handleLegacyPM1(const std::string& logFolder, ArchiveFolder& archives)
{
    constexpr char name[] = "handlePM1File", tempZip[] = "/ram/tmp_pm_1.zip";
    std::vector<std::string> gathered;
    for (const ListedFile& file : listFiles(logFolder, "pm_1")) {
        selfPrint(Inf, "%s: Handling file %s", name, file.path.c_str());
        if (contains(file.name, unrecognizedZip))
            handleUnrecognizedSyslogPM1(file, archives);
        else if (contains(file.name, "pm_1_"))
            gathered.push_back(file.path);
        else
            reportUnknown(name, file, archives);
    }
    if (gathered.empty())
        return;
    const bool isPacked = addFilesToTempZip(tempZip, gathered);
    selfPrint(isPacked ? Inf : Err,
              "%s: Adding file to temp zip %s finished with status %d, lastAaSysLogId: %d",
              "handleSyslogPM1File", tempZip, isPacked, archives.getCurrId() - 1);
    const bool isDelivered = isPacked && archives.take("handleLastPM1File", tempZip);
    selfPrint(isDelivered ? Inf : Err, "%s: finished with status %d", "handleLastPM1File", isDelivered);
    if (isDelivered)
        for (const std::string& file : gathered)
            removeFile("handleSyslogPM1File", file);
    else if (AaFileExists(tempZip))
        removeFile(name, tempZip);
}

} // namespace

void handleLegacyPostmortems(const std::string& logFolder, ArchiveFolder& archives)
{
    handleLegacyPM2(logFolder, archives);
    handleLegacyPM1(logFolder, archives);
}

} // namespace aaSysLog
