// Packs files into archives.
#include "AaFileGz.h"
#include "AaFileWriteLock.h"
#include "AaFileXz.h"
#include "AaNativePath.h"
#include "Container.h"
#include <string>

namespace {

// Stops at the size that the file had at the start. Otherwise, a growing file could fill the disk.
bool copyIntoMember(const char* function, zipFile archive, const char* path, SAaFileStream* file, i64 size)
{
    const auto block = newBlock(function);
    if (!block)
        return false;
    i64 total = 0;
    while (const size_t count = AaFileRead(block.get(), 1, blockSize, file)) {
        if (const int result = AaZipWrite(archive, block.get(), u32(count)))
            return print.fail(false, "%s: OUT FAILED in AaZipWrite srcFile=%s ret=%d", function, path,
                              result);
        total += i64(count);
        if (size && total >= size)
            break;
    }
    if (!aaFileHasFailed(file))
        return true;
    return print.fail(false, "%s: OUT FAILED in AaFileRead srcFile=%s", function, path);
}

// Compresses the file into twin. Returns false if twin already exists, because it is then another file.
bool makeTwin(const char* function, const std::string& path, const std::string& twin)
{
    static constexpr u32 fastestPreset = 0;
    if (AaFileExists(twin.c_str()))
        return false;
    const i32 result = AaFileXzCompressExt(path.c_str(), twin.c_str(), blockSize, fastestPreset);
    if (result)
        print.err("%s: FAILED in AaFileXzCompressExt src=%s dest=%s ret=%d", function, path.c_str(),
                  twin.c_str(), result);
    return result == 0;
}

void pack(const char* function, zipFile archive, const std::string& path)
{
    const std::string twin = path + ".xz";
    bool hasTwin = false;
    if (!AaFileIsXz(path.c_str()) && !AaFileIsGz(path.c_str()) && path.find(".zip") == path.npos) {
        if (twin.size() > maxPathLength)
            return print.wrn("%s: FAILED in snprintf srcFile=%s len=%d", function, path.c_str(),
                             int(twin.size()));
        hasTwin = makeTwin(function, path, twin);
    }
    const char* chosen = (hasTwin ? twin : path).c_str();
    if (const i32 result = AaZipContainerAddFileToContainer(archive, chosen))
        print.wrn("%s: FAILED to add file: %s to zip, reason: %d", function, chosen, result);
    if (!hasTwin)
        return;
    if (const EAaFileRet result = AaFileRemove(chosen))
        print.wrn("%s: FAILED in AaFileRemove src=%s ret=%d", function, chosen, result);
}

} // namespace

i32 AaZipContainerAddFileToContainer(zipFile archive, const char* path)
{
    if (!path)
        return print.fail(-1, "%s: srcFile = GLO_NULL ", __func__);
    const AaCancelGuard whole;
    const char* slash = std::strrchr(path, '/');
    const char* name = slash ? slash + 1 : path;
    print.dbg("%s: IN fileNamePtr=%s ", __func__, name);
    // Opens the file before the member, because an opened member stays in the archive.
    AaFileStream file(aaFileIsSpecial(path) ? nullptr : AaFileOpen(path, "r"));
    if (!file)
        return print.fail(-1, "%s: OUT FAILED in AaFileOpen srcFile=%s", __func__, path);
    const i64 size = AaFileGetSize(file.get());
    if (size < 0)
        return print.fail(-1, "%s: OUT FAILED in AaFileGetSize srcFile=%s fileLen=%ld", __func__, path,
                          long(size));
    if (const int result = AaZipOpenNewFileInZip(archive, name, AAZIP_STORED, 0))
        return print.fail(-1, "%s: OUT FAILED in AaZipOpenNewFileInZip srcFile=%s zipRet=%d", __func__, path,
                          result);
    const bool copied = copyIntoMember(__func__, archive, path, file.get(), size);
    if (const int result = AaFileClose(file.release()))
        print.wrn("%s: FAILED in AaFileClose srcFile=%s ret=%d", __func__, path, result);
    if (const int result = AaZipCloseFileInZip(archive))
        return print.fail(-1, "%s: OUT FAILED in AaZipCloseFileInZip srcFile=%s ret=%d", __func__, path,
                          result);
    return copied ? 0 : -1;
}

i32 AaZipContainerCreateArchive(const char* directory, const char* archivePath)
{
    static constexpr i32 missingArgument = -27;
    print.dbg("%s: IN srcPath=%s destPath=%s", __func__, shown(directory), shown(archivePath));
    if (!directory || !archivePath)
        return print.fail(missingArgument, "%s: OUT FAILED invalid parameter srcPath=%s destPath=%s",
                          __func__, shown(directory), shown(archivePath));
    const AaCancelGuard whole;
    // The directory is locked, too: two archives of it would take each other's compressed files.
    const AaFileWriteLock directoryLock(aaNativePath(directory)), lock(aaNativePath(archivePath));
    const zipFile archive = AaZipOpen(archivePath, AAZIP_CREATE);
    if (!archive)
        return print.fail(-1, "%s: OUT FAILED in AaZipOpen destPath=%s", __func__, archivePath);
    AaFileEntries entries;
    if (const EAaFileRet result = AaFileListDirExt(&entries.array, &entries.count, directory, false)) {
        print.wrn("%s: FAILED in AaFileListDirExt dirName=%s ret=%d", __func__, directory, result);
        AaZipClose(archive);
        return result;
    }
    for (const SAaFileDirNode* entry : entries.all()) {
        const std::string path = std::string(directory) + '/' + entry->name;
        if (path.size() > maxPathLength)
            print.wrn("%s: FAILED in snprintf srcPath=%s filename=%s len=%d", __func__, directory,
                      entry->name, int(path.size()));
        else if (aaFileIsSpecial(path.c_str()))
            print.wrn("%s: %s is not a regular file and is left out", __func__, path.c_str());
        else if (!S_ISDIR(entry->stat.mode) && !aaFileIsSameFile(path.c_str(), archivePath))
            pack(__func__, archive, path);
    }
    const int result = AaZipClose(archive);
    if (result)
        print.inf("%s: OUT FAILED in AaZipClose ret=%d", __func__, result);
    return result ? -1 : 0;
}
