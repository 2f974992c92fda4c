// Recognises compressed files by their first bytes, and compresses the other files of a tree.
#include "AaFileGz.h"
#include "AaFileHelpers.h"
#include "AaFileWriteLock.h"
#include "AaFileXz.h"
#include "AaNativePath.h"
#include "Compressed.h"
#include <optional>
#include <string>

namespace {

// Returns up to 8 bytes of the file, or nothing if it can't be opened.
std::optional<std::string> bytesAt(const char* function, const char* path, u32 offset)
{
    const AaCancelGuard whole;
    AaFilePlace place;
    if (aaFileCheckPathPortable(function, path, place)) {
        raiseMisuse(function, "Invalid path. Check previous ERR logs.");
        return {};
    }
    // An empty text matches no magic number, so the answer is no, without opening the file. It
    // differs from the empty optional, which stands for a failure.
    if (aaFileIsSpecial(path))
        return "";
    int error = 0;
    SAaFileStream* stream = aaFileOpen(function, nullptr, "r", AAFILE_ATTR_READ, &error, place);
    if (!stream) {
        print.err("%s(): Could not open file %s for reading (errno %d, %s)!", function, path, error,
                  strerror(error));
        return {};
    }
    char bytes[8];
    size_t count = 0;
    // If the seek fails, count stays 0 and the result is an empty text.
    if (offset == 0 || AaFileSeek(stream, offset, AAFILE_SEEK_SET) == 0)
        count = AaFileRead(bytes, 1, sizeof bytes, stream);
    // A failed close is only a warning, because the bytes have already been read.
    if (aaFileClose(stream, false))
        print.wrn("%s(): Could not close file in cleanup section! %s = \"%s\"", function,
                  std::strcmp(function, "AaFileIsGz") ? "path" : "fileName", path);
    return std::string(bytes, count);
}

u32 answer(const char* function, const std::optional<std::string>& bytes, std::string_view magic)
{
    // Too few bytes never match: a file that holds only 1F is not gzip. A failure to open also
    // gives 0 here.
    const bool found = bytes && bytes->starts_with(magic);
    traceCallstack(function);
    print.dbg("%s() [EXIT]: %s", function, verdict(found));
    return found;
}

bool hasCompressedMagicNumber(const char* path)
{
    static constexpr struct {
        const char* name;
        std::string_view bytes;
    } compressionMagicNumbers[] = {{"xz", aaXzMagicHeader.substr(0, 5)},
                                   {"gzip", gzMagicHeader},
                                   {"zip", "PK\3\4"},
                                   {"zip (empty)", "PK\5\6"},
                                   {"zip (spanned)", "PK\7\10"},
                                   {"tar", "ustar"}};
    const AaFileStream stream(AaFileOpen(path, "r"));
    if (!stream)
        return print.fail(false, "%s(): Cannot open file %s ", __func__, path);
    char bytes[8];
    // The view covers only the bytes that were read; the rest of the array is not initialised.
    const std::string_view start(bytes, AaFileRead(bytes, 1, sizeof bytes, stream.get()));
    if (start.empty()) {
        print.inf("%s(): Nothing was read from %s . File is empty or reading error appeared.", __func__,
                  path);
        return false;
    }
    for (const auto& magic : compressionMagicNumbers)
        if (start.starts_with(magic.bytes)) {
            print.dbg("%s(): Detected magic number %s in file %s ", __func__, magic.name, path);
            return true;
        }
    print.dbg("%s(): %s does not have expected magic number", __func__, path);
    return false;
}

// Returns true also if there is nothing to do; false means that a step failed. A file that can't
// be read or is empty counts as not compressed, so it goes on to the compression.
bool checkAndCompress(const char* path, bool removeSource)
{
    static constexpr u32 bufferSize = 1 << 20, fastestPreset = 0;
    // The compressed file gets its final name when it is complete. Otherwise, the part that a killed process
    // leaves would be taken for the whole file.
    static constexpr char unfinishedEnding[] = ".xz.new";
    // The type is tested first, so that nothing but regular files is opened to look for a magic
    // number.
    if (!aaFileIsFiletype(path, AaFileType::Regular) || hasCompressedMagicNumber(path) ||
        std::string_view(path).ends_with(unfinishedEnding))
        return true;
    // For "logs/a.txt", twin is "logs/a.txt.xz" and unfinished is "logs/a.txt.xz.new".
    const std::string twin = std::string(path) + ".xz", unfinished = std::string(path) + unfinishedEnding;
    // The lock must come before the test for the twin. A process that had to wait then finds the
    // finished twin and leaves, instead of compressing again. In that case the source stays, even
    // if removeSource is set.
    const AaFileWriteLock lock(aaNativePath(twin)); // another process may be compressing the same files
    if (AaFileExists(twin.c_str()))
        return true;
    print.dbg("%s(): %s need to be compressed", "isNeedToBeCompressed", path);
    // The rename runs only after the compression has returned 0, so a failed attempt never gets
    // the final name.
    if (AaFileXzCompressExt(path, unfinished.c_str(), bufferSize, fastestPreset) ||
        AaFileRename(unfinished.c_str(), twin.c_str()))
        return print.fail(false, "%s(): Failed to compress file %s .", __func__, path);
    // The source goes last, after the twin has its final name. If this fails, both files remain
    // and the call reports a failure.
    if (removeSource && AaFileRemove(path))
        return print.fail(false, "%s(): Failed to remove file  %s .", __func__, path);
    return true;
}

} // namespace

u32 AaFileIsGz(const char* path)
{
    print.dbg("AaFileIsGz() [ENTRY]: fileName = \"%s\"", shown(path));
    return answer(__func__, bytesAt(__func__, path, 0), gzMagicHeader);
}

u32 AaFileIsGzOffset(const char* path, u32 offset)
{
    print.dbg("AaFileIsGzOffset() [ENTRY]: path = \"%s\", offset = %u", shown(path), offset);
    return answer(__func__, bytesAt(__func__, path, offset), gzMagicHeader);
}

u32 AaFileIsXz(const char* path)
{
    print.dbg("AaFileIsXz() [ENTRY]: path = \"%s\"", shown(path));
    const auto bytes = bytesAt(__func__, path, 0);
    // Only an empty text is reported here, because bytesAt() has already reported a file that it
    // could not open.
    if (bytes && bytes->empty())
        print.err("%s(): Failed to read from file %s!", __func__, path);
    return answer(__func__, bytes, aaXzMagicHeader);
}

i32 AaFileCompressListedFiles(const char* directory, u32 removeSources)
{
    AaFileEntries entries;
    // The list is complete before the first file is compressed, so the loop does not meet the
    // twins that it creates.
    bool good = AaFileListDirExt(&entries.array, &entries.count, directory, true) == EAaFileRet_Ok;
    if (!good)
        print.err("%s(): Listing %s failed. Check previous logs.", __func__, shown(directory));
    // One failure does not stop the loop: the other files are still compressed, and the result is
    // -1 at the end.
    for (const SAaFileDirNode* entry : entries.all())
        if (!checkAndCompress(entry->path, removeSources == 1)) {
            // Only the value 1 removes sources; any other value keeps them.
            print.err("%s(): Failed to compress %s. Check previous logs.", __func__, entry->path);
            good = false;
        }
    return conclude(__func__, good);
}
