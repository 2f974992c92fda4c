/*
 * Gathers files in a folder under /ram, packs them into one zip there and registers that zip with
 * AaTrbl. The init function must run before files come in, because it deletes the folder and the
 * zip left by an earlier run. Files are then moved or copied in one by one, and the last function
 * zips whatever has come together and removes the folder.
 */
#include "Unrecognized.h"
#include "AaTrbl.h"
#include "AaZipContainer.h"
#include "Node/SharedState.h"
#include "SelfPrint.h"

namespace aaSysLog {

namespace {

void removeFolder(const char* caller)
{
    if (const i32 result = AaFileDirExists(unrecognizedFolder) ? AaFileRemoveDir(unrecognizedFolder) : 0)
        selfPrint(Err, "%s: AaFileRemoveDir of %s failed, fileRet = %d", caller, unrecognizedFolder, result);
}

// Deletes only a copy in the log folder; the zip itself stays for every snapshot of this run.
int deleteZippedUnrecognizedFilesDir(const char* logicalName, const void*)
{
    // Without the shared state the log folder is unknown, so there is no copy to look for and this
    // counts as success.
    const SAaSysLogShared* shared = aaSyslogShared();
    if (!shared)
        return AATRBL_CB_OK;
    // The logical name is added without a separator, so logFolder has to end with a slash.
    const std::string path = std::string(shared->logFolder) + logicalName;
    if (const i32 result = AaFileExists(path.c_str()) ? AaFileRemove(path.c_str()) : 0)
        selfPrint(Wrn, "%s AaFileRemove of %s failed, fileRet = %d", __func__, path.c_str(), result);
    return AATRBL_CB_OK;
}

void AaSysLogTroubleRegisterZippedUnrecognizedFiles(const char* logicalName, const char* path)
{
    if (const u32 result = AaTrblFileRegister(logicalName, path, EAaTrblPriority_High, 0, leaveAsItIs,
                                              leaveAsItIs, deleteZippedUnrecognizedFilesDir, nullptr))
        selfPrint(Wrn, "%s failed to register %s (%s) in AaTrbl, reason %d", __func__, logicalName, path,
                  result);
}

} // namespace

void CSysLogRingBufferLinux_InitDirForUnrecognizedFiles()
{
    removeFolder(__func__);
    const std::string zip = inRam(unrecognizedZip);
    if (const i32 result = AaFileExists(zip.c_str()) ? AaFileRemove(zip.c_str()) : 0)
        selfPrint(Err, "%s: AaFileRemove of %s failed, fileRet = %d", __func__, zip.c_str(), result);
}

void CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(const ListedFile& file)
{
    // unrecognizedFolder ends with a slash, so the file name can follow directly.
    if (ensureFolder(__func__, unrecognizedFolder))
        moveFile(__func__, file.path, unrecognizedFolder + file.name);
}

void copyAside(const ListedFile& file)
{
    if (ensureFolder(__func__, unrecognizedFolder))
        copyFile(__func__, file.path, unrecognizedFolder + file.name);
}

void CSysLogRingBufferLinux_HandleUnrecognizedFilesDir()
{
    // With no files, neither a zip is made nor anything registered.
    if (listFiles(unrecognizedFolder).empty())
        return;
    const std::string zip = inRam(unrecognizedZip);
    // On failure the folder is kept, so its files remain available until the next init call.
    if (const i32 result = AaZipContainerCreateArchive(withoutSlash(unrecognizedFolder).c_str(), zip.c_str()))
        return selfPrint(Err, "%s: AaZipContainerCreateArchive of %s, failed fileRet= %d", __func__,
                         unrecognizedFolder, result);
    AaSysLogTroubleRegisterZippedUnrecognizedFiles(unrecognizedZip, zip.c_str());
    // The folder can go even if the registration failed, because the zip holds its files by now.
    removeFolder(__func__);
}

} // namespace aaSysLog
