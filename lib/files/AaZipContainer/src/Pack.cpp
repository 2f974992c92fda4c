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

// Adds the file under the last component of name.
i32 addFile(zipFile archive, const char* path, const char* name)
{
    static constexpr char function[] = "AaZipContainerAddFileToContainer";
    const AaCancelGuard whole;
    if (const char* slash = std::strrchr(name, '/'))
        name = slash + 1;
    print.dbg("%s: IN fileNamePtr=%s ", function, name);
    // Opens the file before the member, because an opened member stays in the archive.
    AaFileStream file(aaFileIsSpecial(path) ? nullptr : AaFileOpen(path, "r"));
    if (!file)
        return print.fail(-1, "%s: OUT FAILED in AaFileOpen srcFile=%s", function, path);
    const i64 size = AaFileGetSize(file.get());
    if (size < 0)
        return print.fail(-1, "%s: OUT FAILED in AaFileGetSize srcFile=%s fileLen=%ld", function, path,
                          long(size));
    if (const int result = openMember(archive, name, AAZIP_STORED, 0, size > UINT32_MAX - blockSize))
        return print.fail(-1, "%s: OUT FAILED in AaZipOpenNewFileInZip srcFile=%s zipRet=%d", function, path,
                          result);
    const bool copied = copyIntoMember(function, archive, path, file.get(), size);
    if (const int result = AaFileClose(file.release()))
        print.wrn("%s: FAILED in AaFileClose srcFile=%s ret=%d", function, path, result);
    if (const int result = AaZipCloseFileInZip(archive))
        return print.fail(-1, "%s: OUT FAILED in AaZipCloseFileInZip srcFile=%s ret=%d", function, path,
                          result);
    return copied ? 0 : -1;
}

bool compress(const char* function, const char* path, const char* compressed)
{
    static constexpr u32 fastestPreset = 0;
    const i32 result = AaFileXzCompressExt(path, compressed, blockSize, fastestPreset);
    if (result)
        print.err("%s: FAILED in AaFileXzCompressExt src=%s dest=%s ret=%d", function, path, compressed,
                  result);
    return result == 0;
}

// Adds the file as "F.xz", unless it is already compressed or the directory has another file of that name.
void pack(const char* function, zipFile archive, const std::string& path, const char* compressed)
{
    const std::string xzName = path + ".xz";
    bool isCompressed = false;
    if (!AaFileIsXz(path.c_str()) && !AaFileIsGz(path.c_str()) && path.find(".zip") == path.npos) {
        if (xzName.size() > maxPathLength)
            return print.wrn("%s: FAILED in snprintf srcFile=%s len=%d", function, path.c_str(),
                             int(xzName.size()));
        isCompressed = !AaFileExists(xzName.c_str()) && compress(function, path.c_str(), compressed);
    }
    const char* name = (isCompressed ? xzName : path).c_str();
    if (const i32 result = addFile(archive, isCompressed ? compressed : name, name))
        print.wrn("%s: FAILED to add file: %s to zip, reason: %d", function, name, result);
    if (!isCompressed)
        return;
    if (const EAaFileRet result = AaFileRemove(compressed))
        print.wrn("%s: FAILED in AaFileRemove src=%s ret=%d", function, compressed, result);
}

} // namespace

i32 AaZipContainerAddFileToContainer(zipFile archive, const char* path)
{
    if (!path)
        return print.fail(-1, "%s: srcFile = GLO_NULL ", __func__);
    return addFile(archive, path, path);
}

i32 AaZipContainerCreateArchive(const char* directory, const char* archivePath)
{
    static constexpr i32 missingArgument = -27;
    print.dbg("%s: IN srcPath=%s destPath=%s", __func__, shown(directory), shown(archivePath));
    if (!directory || !archivePath)
        return print.fail(missingArgument, "%s: OUT FAILED invalid parameter srcPath=%s destPath=%s",
                          __func__, shown(directory), shown(archivePath));
    const AaCancelGuard whole;
    // Two archives of one directory would take each other's compressed file, so they are made in turn. No file
    // can have the name "*", so other writers do not wait.
    const AaFileWriteLock turn(aaNativePath(directory) + "/*"), lock(aaNativePath(archivePath));
    const zipFile archive = AaZipOpen(archivePath, AAZIP_CREATE);
    if (!archive)
        return print.fail(-1, "%s: OUT FAILED in AaZipOpen destPath=%s", __func__, archivePath);
    // Each file is compressed into this one. If a killed process has left it, it is not one of the
    // directory's own files.
    const std::string compressed = std::string(directory) + "/.xz.new";
    AaFileRemove(compressed.c_str());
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
            pack(__func__, archive, path, compressed.c_str());
    }
    const int result = AaZipClose(archive);
    if (result)
        print.inf("%s: OUT FAILED in AaZipClose ret=%d", __func__, result);
    return result ? -1 : 0;
}
