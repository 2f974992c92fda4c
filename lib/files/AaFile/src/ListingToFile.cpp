// Writes listings of directories into a text file.
#include "AaFileHelpers.h"
#include "AaFileListing.h"
#include "AaFileVolumes.h"
#include "AaFormat.h"
#include "AaFilePrint.h"
#include <ctime>
#include <grp.h>
#include <optional>
#include <pwd.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr size_t maxHeader = 4098, maxLine = 4450;

// Returns an empty text for an id that the system does not know.
template <class Record, class Id>
std::string nameOf(int (*find)(Id, Record*, char*, size_t, Record**), char* Record::*name, Id id)
{
    Record record, *found = nullptr;
    std::vector<char> room(1024);
    while (find(id, &record, room.data(), room.size(), &found) == ERANGE)
        room.resize(2 * room.size());
    return found ? found->*name : "";
}

char typeLetter(mode_t mode)
{
    static constexpr std::pair<mode_t, char> letters[] = {{S_IFDIR, 'd'}, {S_IFBLK, 'b'}, {S_IFCHR, 'c'},
                                                          {S_IFIFO, 'p'}, {S_IFREG, '-'}, {S_IFLNK, 'l'},
                                                          {S_IFSOCK, 's'}};
    for (const auto& [type, letter] : letters)
        if ((mode & S_IFMT) == type)
            return letter;
    return '?';
}

std::string modeText(mode_t mode)
{
    std::string text(1, typeLetter(mode));
    mode_t bit = S_IRUSR;
    for (const char letter : std::string_view("rwxrwxrwx")) {
        text += mode & bit ? letter : '-';
        bit >>= 1;
    }
    return text;
}

std::optional<std::string> aaFileFileStatToBuf(const SAaFileDirNode& entry, u32 format)
{
    if (format == AAFILE_LIST_SHORT)
        return aaFormat("%s\n", entry.name);
    const SAaFileStat& status = entry.stat;
    const time_t modified = status.modificationTime;
    tm local;
    if (!localtime_r(&modified, &local)) {
        print.err("%s(): localtime() failed, returned modifTime=GLO_NULL", __func__);
        return {};
    }
    char time[40];
    if (strftime(time, sizeof time, "%b %d %H:%M", &local) == 0) {
        print.err("%s(): Filling time buffer failed - no characters written.", __func__);
        return {};
    }
    std::string line = aaFormat("%s\t%d %s %s\t%12lld %s %s\n", modeText(status.mode).c_str(),
                                int(status.links), nameOf(getpwuid_r, &passwd::pw_name, status.uid).c_str(),
                                nameOf(getgrgid_r, &group::gr_name, status.gid).c_str(),
                                static_cast<long long>(status.size), time, entry.name);
    if (line.size() <= maxLine)
        return line;
    print.err("%s(): Filling file buffer failed - no characters written.", __func__);
    return {};
}

bool mayBeListed(const char* directory)
{
    const AaFileText native(AaFileGetAbsPath(directory));
    if (!native)
        print.err("%s(): AaFileGetAbsPath() failed for path=\"%s\"! (longPath=GLO_NULL)", "aaFileIfAccess",
                  directory);
    return native && access(native.get(), R_OK | X_OK) == 0;
}

struct Writer {
    SAaFileStream* stream;
    u32 format;

    size_t put(std::string_view text) const { return AaFileWrite(text.data(), 1, text.size(), stream); }
    bool listFolder(const char* function, const char* directory) const;
    bool listTree(const char* directory) const;
};

bool Writer::listFolder(const char* function, const char* directory) const
{
    const std::string header = aaFormat("%s:\n", directory);
    if (header.size() > maxHeader)
        return print.fail(false, "%s(): snprintf() failed! (written %d bytes, expected %d bytes)", function,
                          int(header.size()), int(maxHeader + 1));
    if (put(header) != header.size())
        return print.fail(false, "%s(): Expected to save %d bytes to file, but it failed.", function,
                          int(header.size()));
    AaFileEntries entries;
    if (const EAaFileRet result = AaFileListDir(&entries.array, &entries.count, directory, false))
        return print.fail(false, "%s(): AaFileListDir() failed to list \"%s\"! (ret=%d)", function, directory,
                          result);
    for (const SAaFileDirNode* entry : entries.all()) {
        const auto line = aaFileFileStatToBuf(*entry, format);
        if (!line)
            return print.fail(false,
                              "%s(): aaFileFileStatToBuf() failed to retrieve structure to file! (ret=%d)",
                              function, -1);
        if (const size_t written = put(*line); written != line->size())
            return print.fail(false, "%s(): Expected to write %zu bytes but returned %zu.", function,
                              line->size(), written);
    }
    return true;
}

bool Writer::listTree(const char* directory) const
{
    static constexpr const char* function = "aaFileListDirToFileRecursive";
    const std::string header = aaFormat("%s:\n", directory);
    if (header.size() > maxHeader)
        return print.fail(false, "%s(): Filling name buffer failed, size: (%u)", function,
                          u32(header.size()));
    if (put(header) != header.size())
        return print.fail(false, "%s(): Expected to save %u bytes to file failed.", function,
                          u32(header.size()));
    if (!mayBeListed(directory)) {
        const std::string text = aaFormat("cannot open directory %s: Permission denied\n\n", directory);
        const size_t written = put(text);
        return written == text.size() ||
               print.fail(false, "%s(): AaFileWrite() failed, written %zu, expected %d bytes", function,
                          written, int(text.size()));
    }
    AaFileEntries entries;
    if (const EAaFileRet result = AaFileListDir(&entries.array, &entries.count, directory, false))
        return print.fail(false, "%s(): AaFileListDir() failed to list \"%s\"! (retVal=%d)", function,
                          directory, result);
    for (const SAaFileDirNode* entry : entries.all()) {
        const auto line = aaFileFileStatToBuf(*entry, format);
        if (!line)
            return print.fail(
                false,
                "%s(): aaFileFileStatToBuf() failed - retrieving contents from structure to the "
                "buffer failed! (ret=%d)",
                function, -1);
        if (const size_t written = put(*line); written != line->size())
            return print.fail(false, "%s(): AaFileWrite() failed! (retAaFileWrite=%zu)", function, written);
    }
    if (put("\n") == 0)
        print.wrn("%s(): Saving additional new line sign failed.", function);
    for (const SAaFileDirNode* entry : entries.all())
        if (S_ISDIR(entry->stat.mode) && !listTree(entry->path))
            return print.fail(false, "%s(): aaFileListDirToFileRecursive() failed to list \"%s\"! (ret=%d)",
                              function, entry->path, -1);
    return true;
}

bool listToFile(const char* function, const char* directory, const char* file, const char* mode, u32 format,
                bool recursive)
{
    if (format > AAFILE_LIST_LONG)
        return print.fail(false, "%s(): Invalid format, format=%d", function, int(format));
    AaFilePlace place;
    if (const EAaFileRet result = aaFileCheckPathPortable(function, directory, place))
        return print.fail(false, "%s(): Invalid path: %s, rc = %d", function, shown(directory), result);
    if (!AaFileDirExists(directory))
        return print.fail(false, "%s(): Given path: %s is not a directory", function, directory);
    if (!mode || std::strcmp(mode, "r") == 0)
        return print.fail(false, "%s(): Invalid mode! (mode=\"%s\")", function, shown(mode));
    AaFileStream stream(aaFileIsSpecial(file) ? nullptr : AaFileOpen(file, mode));
    if (!stream)
        return print.fail(false, "%s(): AaFileOpen() failed to open \"%s\", stream=GLO_NULL", function,
                          shown(file));
    const Writer writer{stream.get(), format};
    const bool listed = recursive ? writer.listTree(directory) : writer.listFolder(function, directory);
    const bool stored = AaFileClose(stream.release()) == 0;
    return (listed && stored) ||
           print.fail(false, "%s(): File listing failed. Check previous logs.", function);
}

} // namespace

int AaFileListDirToFile(const char* directory, const char* file, const char* mode, u32 format, u32 recursive)
{
    const AaCancelGuard whole;
    print.dbg("%s() [ENTRY]: path = \"%s\", filename = \"%s\", mode = \"%s\",  format = %s, recursive = %s",
              __func__, shown(directory), shown(file), shown(mode),
              format == AAFILE_LIST_SHORT ? "Short" : "Long", truth(recursive));
    const bool good = listToFile(__func__, directory, file, mode, format, recursive);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(good));
    return good ? 0 : -1;
}
