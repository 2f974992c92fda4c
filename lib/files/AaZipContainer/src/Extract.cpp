// Extracts files from archives of unknown origin.
#include "AaFileEnclosure.h"
#include "AaFileWriteLock.h"
#include "AaFileVolumes.h"
#include "Container.h"
#include <minizip/unzip.h>
#include <string>

namespace {

// Unpacks an archive member by member into volume files. AaZipContainerExtract opens the archive
// and hands it to an Extraction; extractAll steps through the members, extractMember opens the
// current one, store decides whether its name may be written, and copyMember moves the data. They
// share minizip's current member, so store must run between opening and closing it. The Outcome
// travels back up and decides whether the loop goes on and whether the call returns 0 or -1.
constexpr const char* function = "AaZipContainerExtract";

bool leavesDirectory(const std::string& name)
{
    // The added slashes make ".." match as a whole component: "a/.." becomes "/a/../" and is
    // found, while "a..b" becomes "/a..b/" and is not.
    return name.starts_with('/') || ('/' + name + '/').find("/../") != name.npos;
}

// Returns true if minizip can decompress the member. Otherwise, it would return the stored bytes as if they
// were the content.
bool isReadable(const unz_file_info& member)
{
    static constexpr uLong encrypted = 1, stored = 0;
    return !(member.flag & encrypted) &&
           (member.compression_method == stored || member.compression_method == Z_DEFLATED);
}

struct Extraction {
    // Good includes members that leavesDirectory or the length limit excludes. After MemberFailed
    // the loop goes on, but the call returns -1. Stopped ends the loop at once.
    enum Outcome { Good, MemberFailed, Stopped };
    unzFile archive;
    const char* archivePath;
    const char* directory;
    const AaFileEnclosure& enclosure; // the directory up to its last "/"

    bool copyMember(const char* path, SAaFileStream* file) const;
    Outcome store(const char* name, size_t nameLength) const;
    Outcome extractMember() const;
    bool extractAll() const;
};

bool Extraction::copyMember(const char* path, SAaFileStream* file) const
{
    const auto block = newBlock(function);
    if (!block)
        return false;
    // 0 marks the end of the member and ends the loop; an error is negative and therefore enters
    // the body.
    while (const int count = unzReadCurrentFile(archive, block.get(), blockSize)) {
        if (count < 0) {
            print.wrn("%s: FAILED in unzReadCurrentFile dstFile=%s ret=%d", function, path, count);
            return false;
        }
        if (const size_t written = AaFileWrite(block.get(), 1, size_t(count), file);
            written != size_t(count)) {
            print.wrn("%s: FAILED in AaFileWrite dstFile=%s write=%zu read=%d", function, path, written,
                      count);
            return false;
        }
    }
    return true;
}

// name may be cut; nameLength is the length of the whole name.
Extraction::Outcome Extraction::store(const char* name, size_t nameLength) const
{
    if (leavesDirectory(name)) {
        print.wrn("%s: REFUSED member outside of dstDir=%s fileName=%s", function, directory, name);
        return Good;
    }
    // Counts the whole name, so a cut one cannot pass: a name of 300 bytes is cut to 239, but 300
    // already exceeds the limit.
    if (const size_t length = std::strlen(directory) + nameLength; length > maxPathLength) {
        print.wrn("%s: FAILED in snprintf dstDir=%s fileName=%s len=%d", function, directory, name,
                  int(length));
        return Good;
    }
    const std::string destination = std::string(directory) + name;
    const char* path = destination.c_str();
    // Passes the path relative to the enclosure's folder. For the directory "/vol/out/pre" and the
    // name "a.txt", rfind gives 8, and the tested part is "prea.txt".
    if (!enclosure.holds(destination.substr(std::string_view(directory).rfind('/') + 1))) {
        print.wrn("%s: REFUSED member outside of dstDir=%s fileName=%s", function, directory, name);
        return MemberFailed;
    }
    // Opening with "w" would empty the archive while it is being read, if a member led to the
    // archive's own path.
    const bool isUsable = !aaFileIsSpecial(path) && !aaFileIsSameFile(path, archivePath);
    SAaFileStream* file = isUsable ? AaFileOpen(path, "w") : nullptr;
    if (!file) {
        print.wrn("%s: FAILED in AaFileOpen dstFile=%s", function, path);
        return Stopped;
    }
    const bool copied = copyMember(path, file);
    // Closes even after a failed copy, and before the removal below. Buffered data may be written
    // only now, so a failed close counts like a failed write.
    const int closed = AaFileClose(file);
    if (closed)
        print.wrn("%s: FAILED in AaFileClose srcFile=%s ret=%d", function, path, closed);
    if (copied && closed == 0)
        return Good;
    AaFileRemove(path);
    return MemberFailed;
}

Extraction::Outcome Extraction::extractMember() const
{
    // minizip adds no terminator if the name fills the 239 bytes offered, so the zeroed last byte
    // has to end it.
    char name[maxPathLength + 1] = {};
    unz_file_info information;
    if (unzGetCurrentFileInfo(archive, &information, name, maxPathLength, nullptr, 0, nullptr, 0)) {
        print.wrn("%s: FAILED in unzGetCurrentFileInfo srcFile=%s", function, archivePath);
        return MemberFailed;
    }
    if (!isReadable(information)) {
        print.wrn("%s: fileName=%s is encrypted or of unknown method=%lu srcFile=%s", function, name,
                  information.compression_method, archivePath);
        return MemberFailed;
    }
    if (unzOpenCurrentFile(archive)) {
        print.wrn("%s: FAILED in unzOpenCurrentFile srcFile=%s", function, archivePath);
        return MemberFailed;
    }
    const Outcome outcome = store(name, information.size_filename);
    if (unzCloseCurrentFile(archive) == UNZ_OK)
        return outcome;
    print.wrn("%s: OUT FAILED in unzCloseCurrentFile srcFile=%s", function, archivePath);
    // A wrong checksum is only a warning. But if a member is larger than its size field can hold, minizip may
    // have read only the first 4 GiB.
    if (information.uncompressed_size != UINT32_MAX)
        return outcome;
    AaFileRemove((std::string(directory) + name).c_str());
    return MemberFailed;
}

bool Extraction::extractAll() const
{
    int step = unzGoToFirstFile(archive);
    if (step)
        return print.fail(false, "%s: OUT FAILED in unzGoToFirstFile srcFile=%s", function, archivePath);
    bool good = true;
    for (; step == UNZ_OK; step = unzGoToNextFile(archive)) {
        const Outcome outcome = extractMember();
        if (outcome == Stopped)
            return false;
        good = good && outcome == Good;
    }
    if (step != UNZ_END_OF_LIST_OF_FILE)
        print.wrn("%s: OUT FAILED in unzGoToNextFile srcFile=%s", function, archivePath);
    // Any step result but the end of the list means that the walk broke off, so the call fails
    // even if the members so far were good.
    return good && step == UNZ_END_OF_LIST_OF_FILE;
}

} // namespace

i32 AaZipContainerExtract(const char* archivePath, const char* directory)
{
    if (!archivePath || !directory)
        return print.fail(-1, "%s: OUT FAILED invalid parameter srcFile=%s destPath=%s", function,
                          shown(archivePath), shown(directory));
    const AaCancelGuard whole;
    const AaFileText native(AaFileGetAbsPath(archivePath));
    if (!native)
        return print.fail(-1, "%s: OUT FAILED in AaFileGetAbsPath srcFile=%s", function, archivePath);
    const unzFile archive = aaFileIsSpecial(archivePath) ? nullptr : unzOpen(native.get());
    if (!archive) {
        print.wrn("%s: OUT FAILED in opening zip file srcFile=%s", function, archivePath);
        return -1;
    }
    // "/vol/out/pre" gives "/vol/out/". Without a slash, rfind returns npos, and npos + 1 is 0, so
    // the folder is empty.
    const std::string_view folder(directory, std::string_view(directory).rfind('/') + 1);
    const AaFileText nativeFolder(AaFileGetAbsPath(std::string(folder).c_str()));
    const AaFileUnpacking alone(nativeFolder ? nativeFolder.get() : "");
    const AaFileEnclosure enclosure(nativeFolder ? nativeFolder.get() : "");
    const bool good = Extraction{archive, archivePath, directory, enclosure}.extractAll();
    if (unzClose(archive)) {
        print.wrn("%s: OUT FAILED in unzClose srcFile=%s", function, archivePath);
        return -1;
    }
    return good ? 0 : -1;
}
