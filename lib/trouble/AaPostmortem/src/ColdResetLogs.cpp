// Packs the backups on the two flash volumes into zip files for snapshots, after the reset.
#include "AaFileHelpers.h"
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaTagValues.h"
#include "AaTrbl.h"
#include "AaZip.h"
#include "Backup.h"
#include <filesystem>
#include <fstream>

using namespace aaPostmortem;

namespace {

constexpr char registerTag[] = "qox.service.aapostmortem.backup.register";

std::string zipPath(const char* logicalName)
{
    return aaFormat("/ram/%s", logicalName);
}

// Returns the backup path on this volume, or an empty string if there is none.
std::string getColdresetDir(const void* volume)
{
    EAaConfigRet result;
    const std::string path = aaTagText(backupPathTag, &result).value_or("");
    if (result != EAaConfigRet_Ok)
        print.wrn("%s() AaConfigTagGet for \"%s\" failed, configRet = %d,coldreset_ps_syslog.zip will not be "
                  "registered",
                  "getNonVolatileBackupPath", backupPathTag, result);
    else if (path.empty())
        print.err("%s() backupDir = GLO_NULL ", __func__);
    else if (const size_t slash = path.find('/', 1); slash == path.npos)
        print.err("%s() volume not found in \"%s\"", __func__, path.c_str());
    else
        return aaFormat("/%s/%s", static_cast<const char*>(volume), path.c_str() + slash + 1);
    return {};
}

// Uses the native name. A backup is named like its source, maybe with blanks and quotes, and the file service
// neither lists nor opens such names.
bool addMember(zipFile zip, const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file || AaZipOpenNewFileInZip(zip, path.filename().c_str(), AAZIP_STORED, 0) != 0)
        return false;
    std::vector<char> block(65536);
    bool isWritten = true;
    while (isWritten && file.read(block.data(), std::ssize(block)).gcount())
        isWritten = AaZipWrite(zip, block.data(), u32(file.gcount())) == 0;
    return AaZipCloseFileInZip(zip) == 0 && isWritten && !file.bad();
}

bool createZipFile(const char* directory, const char* archive)
{
    const AaCancelGuard cancel;
    std::vector<std::filesystem::directory_entry> entries;
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator next(aaNativePath(directory), error), end;
         !error && next != end; next.increment(error))
        entries.push_back(*next);
    if (error) {
        print.err("%s() AaFileListDir failed for \"%s\", fileRet=%d", __func__, directory, EAaFileRet_Error);
        return false;
    }
    if (entries.empty())
        return true;
    const zipFile zip = AaZipOpen(archive, AAZIP_CREATE);
    if (!zip) {
        print.err("%s() AaZipOpen for \"%s\" failed", __func__, archive);
        return false;
    }
    for (const auto& entry : entries)
        if (const auto status = entry.symlink_status(error); is_directory(status))
            print.dbg("%s() \"%s\" will not be added to Zip container, because it is directory", __func__,
                      entry.path().c_str());
        else if (!is_regular_file(status) || !addMember(zip, entry.path()))
            print.dbg("%s() AaZipContainerAddFileToContainer failed when adding \"%s\", fileRet=%d", __func__,
                      entry.path().c_str(), EAaFileRet_Error);
    if (const int result = AaZipClose(zip)) {
        print.err("%s() AaZipClose failed for \"%s\", zipRet=%d", __func__, archive, result);
        AaFileRemove(archive); // no delete callback follows, and the file would block every later store
        return false;
    }
    return true;
}

int AaPostmortemColdResetLogsPrepare(const char* logicalName, const void* volume)
{
    print.inf("%s() called for \"%s\"", __func__, logicalName);
    const std::string directory = getColdresetDir(volume);
    // AATRBL_CB_FAILED would keep all files of the daemon out of the snapshot.
    return !directory.empty() && AaFileDirExists(directory.c_str()) ? AATRBL_CB_OK : AATRBL_CB_NOT_READY;
}

int AaPostmortemColdResetLogsStore(const char* logicalName, const void* volume)
{
    print.inf("%s() called for \"%s\"", __func__, logicalName);
    const std::string directory = getColdresetDir(volume), archive = zipPath(logicalName);
    if (directory.empty())
        return AATRBL_CB_FAILED;
    if (AaFileExists(archive.c_str()))
        print.inf("%s() file \"%s\" already exists!", "checkIfZipFileAlreadyExist", archive.c_str());
    else if (!AaFileDirExists(directory.c_str()))
        print.err("%s() \"%s\" does not exist", __func__, directory.c_str());
    else if (createZipFile(directory.c_str(), archive.c_str()))
        return AATRBL_CB_OK;
    return AATRBL_CB_FAILED;
}

int AaPostmortemColdResetLogsDelete(const char* logicalName, const void*)
{
    const std::string archive = zipPath(logicalName);
    if (!AaFileExists(archive.c_str()))
        print.wrn("%s() file %s does not exist", __func__, archive.c_str());
    else if (const EAaFileRet result = AaFileRemove(archive.c_str()))
        print.wrn("%s() AaFileRemove for \"%s\" failed, removeRet=%d", __func__, archive.c_str(), result);
    return AATRBL_CB_OK;
}

bool registerToAaTrblEnabled()
{
    u32 isEnabled = 0;
    if (const EAaConfigRet result = AaConfigTagGetU32(registerTag, &isEnabled))
        print.inf("%s(): AaConfigTagGetU32 failed for \"%s\", configRet=%d", __func__, registerTag, result);
    else
        print.inf("%s(): AAPOSTMORTEM_CONFIG_TAG_BACKUP_REGISTER = %d", __func__, isEnabled);
    return isEnabled;
}

} // namespace

void aaPostmortem::AaPostmortemColdResetLogsRegisterToAaTrbl()
{
    if (!registerToAaTrblEnabled())
        return;
    for (const char* volume : {"ffs1", "ffs2"}) {
        const std::string name = aaFormat("%s_coldreset_ps_syslog.zip", volume);
        print.inf("%s() registering \"%s\" in AaTrbl", __func__, name.c_str());
        // An archive that a killed daemon has left would block every later store. Once the file is
        // registered, the archive may belong to a running snapshot.
        if (const std::string archive = zipPath(name.c_str());
            !AaTrblIsFileRegistered(name.c_str()) && AaFileExists(archive.c_str()))
            AaFileRemove(archive.c_str());
        if (const EAaTrblRet result =
                AaTrblFileRegister(name.c_str(), zipPath(name.c_str()).c_str(), EAaTrblPriority_High, true,
                                   AaPostmortemColdResetLogsPrepare, AaPostmortemColdResetLogsStore,
                                   AaPostmortemColdResetLogsDelete, volume))
            print.wrn("%s() failed to register \"%s\" in AaTrbl, reason %d", __func__, name.c_str(), result);
    }
}
