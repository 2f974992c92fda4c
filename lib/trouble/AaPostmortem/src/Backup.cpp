// Makes the backup: writes the scripts to "/ram", empties the node's folder, and starts bash.
#include "AaConfigRad.h"
#include "AaFileHelpers.h"
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaSysCom.h"
#include "AaTagValues.h"
#include "ScriptText.h"
#include <sys/wait.h>

using namespace aaPostmortem;

namespace {

constexpr char guardPath[] = "/ram/coldResetBackup.sh";
constexpr char mainPath[] = "/ram/coldResetBackupTmp.sh";
constexpr char historyPath[] = "/ram/AaPostmortemBackupRegisteredPaths.log";
constexpr char timeoutTag[] = "qox.service.aapostmortem.backup.timeout";
constexpr u32 mostSeconds = 60;
constexpr mode_t scriptMode = 0550;
enum DebugLevel : u32 { RemoveScripts = 0, Timed = 2 };

u32 getBackupTimeout()
{
    u32 seconds = 0;
    if (const EAaConfigRet result = AaConfigTagGetU32(timeoutTag, &seconds))
        print.inf("%s() AaConfigTagGet for \"%s\" fail, configRet = %d, setting guard timer to %d", __func__,
                  timeoutTag, result, mostSeconds);
    if (seconds == 0 || seconds > mostSeconds) // the program "timeout" takes 0 as no limit
        seconds = mostSeconds;
    print.inf("%s() backupScriptExecutionTimeout = %d", __func__, seconds);
    return seconds;
}

bool createDirectory(const char* step, const char* path)
{
    const EAaFileRet result = AaFileCreateDir(path);
    if (result)
        print.err("%s() AaFileCreateDir for \"%s\" failed, fileRet=%d", step, path, result);
    else
        print.dbg("%s() AaFileCreateDir \"%s\" created", step, path);
    return !result;
}

// Deletes the node's last backup.
bool createNonVolatileNidSubDir(const std::string& directory)
{
    const std::string folder = aaFormat("%s/%x", withoutLastSlash(directory).c_str(), AaSysComGetOwnNid());
    if (folder.size() >= pathSize)
        print.err(
            "%s() nonVolatileMemoryPathNidSubDirLen= %zu  >= sizeof(nonVolatileMemoryPathNidSubDir) = %zu ",
            __func__, folder.size(), pathSize);
    else if (const EAaFileRet result =
                 AaFileDirExists(folder.c_str()) ? AaFileRemoveDir(folder.c_str()) : EAaFileRet_Ok)
        print.err("%s() AaFileRemoveDir for \"%s\" failed, fileRet=%d", __func__, folder.c_str(), result);
    else if (createDirectory(__func__, folder.c_str()))
        return true;
    print.err("%s() createNonVolatileNidSubDir \"%s\" failed", "prepareBackupSubDirAndCreateScript",
              directory.c_str());
    return false;
}

void writeHistory(const BackupLists& lists)
{
    const auto section = [](const char* kind, const std::vector<std::string>& paths) {
        std::string text = aaFormat("Registered %s (path --> absolute path):\n", kind);
        for (const std::string& path : paths)
            text += aaFormat("%s --> %s\n", path.c_str(), aaNativePath(path).c_str());
        return text + "\n";
    };
    const std::string text = section("directories", lists.directories) + section("files", lists.files);
    AaFileStream file(AaFileOpen(historyPath, "a+"));
    if (!file)
        return print.wrn("%s(): Creating file \"%s\" is impossible! There is no posibility to backup "
                         "registered files and directories!",
                         __func__, historyPath);
    AaFileWrite(text.data(), 1, text.size(), file.get());
    if (AaFileClose(file.release()))
        print.wrn("%s(): Closing file \"%s\" failed!", __func__, historyPath);
}

bool removeExistingBackupScript(const char* path)
{
    if (!AaFileExists(path))
        return true;
    print.wrn("%s() script \"%s\" already exists", __func__, path);
    const EAaFileRet result = AaFileRemove(path);
    if (result)
        print.err("%s() AaFileRemove failed for \"%s\", fileRet = %d", __func__, path, result);
    return !result;
}

bool writeScript(const char* path, const std::string& text)
{
    if (!removeExistingBackupScript(path))
        return false;
    AaFileStream file(AaFileOpen(path, "w"));
    if (!file)
        print.err("%s() AaFileOpen for \"%s\" failed", __func__, path);
    else if (const size_t written = AaFileWrite(text.data(), 1, text.size(), file.get());
             written != text.size())
        print.err("%s() AaFileWrite failed, written %zu bytes, expected %zu ", __func__, written,
                  text.size());
    else if (const int result = AaFileClose(file.release()))
        print.err("%s() AaFileClose failed for \"%s\", fileRet = %d", __func__, path, result);
    else if (chmod(aaNativePath(path).c_str(), scriptMode))
        print.err("%s() chmod failed, %s", __func__, strerror(errno));
    else {
        print.dbg("%s() %s created", __func__, path);
        return true;
    }
    return false;
}

bool backupScriptCreate(BackupLists& lists, const std::string& directory, u32 seconds, u32 debugLevel)
{
    const std::string nativeDirectory = aaNativePath(directory), nativeMain = aaNativePath(mainPath);
    if (nativeDirectory.empty() || nativeMain.empty()) {
        print.err("%s() AaFileGetAbsPath for \"%s\" failed and returned NULL", __func__,
                  nativeMain.empty() ? mainPath : directory.c_str());
        return false;
    }
    if (!AaConfigRadGetValue(aaRadKey("AaPostmortemBackupHistoryProcedureDisable"))) {
        writeHistory(lists);
        lists.add(false, historyPath);
        lists.add(false, mainPath);
    }
    MainScript script(nativeDirectory, AaSysComGetOwnNid(), debugLevel == Timed);
    for (const std::string& item : lists.directories)
        script.add(item, true);
    for (const std::string& item : lists.files)
        script.add(item, false);
    if (!script.blocks()) {
        print.inf("%s() no items added to backup script", "isAnyItemAddedToBackupScript");
        return false;
    }
    return writeScript(mainPath, script.text()) &&
           writeScript(guardPath, guardingScript(nativeMain, seconds, debugLevel == RemoveScripts));
}

bool executeScript()
{
    const std::string script = aaNativePath(guardPath);
    u32 status = 0;
    const u32 result = AaProCmdExec(script.c_str(), nullptr, 0, &status);
    if (result == 0 && WIFEXITED(status) && WEXITSTATUS(status) == 0) {
        print.dbg("%s(): script \"%s\" executed successfully", __func__, script.c_str());
        return true;
    }
    print.err("%s(): script \"%s\" execution failed, retVal = %d, proRetVal = %d", __func__, script.c_str(),
              status, result);
    return false;
}

} // namespace

bool aaPostmortem::AaPostmortemHandleScriptGeneration(BackupLists& listed, bool execute)
{
    EAaConfigRet result;
    const std::string directory = aaTagText(backupPathTag, &result).value_or("");
    if (directory.empty()) {
        print.err("%s() AaConfigTagGet for \"%s\" failed, configRet = %d, nonVolatileMemoryPath = %p",
                  __func__, backupPathTag, result, nullptr);
        return false;
    }
    print.inf("%s() non volatile memory directory = \"%s\" ", __func__, directory.c_str());
    const u32 seconds = getBackupTimeout(), debugLevel = AaConfigRadGetValue(print.featureId);

    // Delete the last backup only if there is a script that makes a new one.
    BackupLists lists = std::exchange(listed, {});
    if (lists.files.empty() && lists.directories.empty()) {
        print.inf("%s() no files and directories registered in backup list for nid=0x%x",
                  "backupScriptCreate", AaSysComGetOwnNid());
        return false;
    }
    if (!AaFileDirExists(directory.c_str()) &&
        !createDirectory("prepareBackupSubDirAndCreateScript", directory.c_str()))
        return false;
    if (!backupScriptCreate(lists, directory, seconds, debugLevel) || !createNonVolatileNidSubDir(directory))
        return false;
    if (!execute)
        return true;
    const bool isDone = executeScript();
    if (debugLevel == RemoveScripts)
        AaFileRemove(guardPath);
    return isDone;
}
