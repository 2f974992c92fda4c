#include "AaFileHelpers.h"
#include "AaFileTar.h"
#include "AaFileVolumes.h"
#include "AaFileWriteLock.h"
#include "AaFormat.h"
#include "AaReport.h"
#include "Command.h"

namespace {

// Returns the item's name in the archive: relative to the base, which ends with '/', if the item is below it.
std::string memberName(const std::string& item, const std::string& base)
{
    if (!(item + '/').starts_with(base))
        return item;
    const size_t restAt = item.find_first_not_of('/', base.size());
    return restAt == item.npos ? "." : item.substr(restAt);
}

struct Creation {
    const char* function;
    const char* archive;
    std::span<const char* const> items;
    const char* base;
    bool gzip;
    bool isArray;

    bool hasArguments() const;
    bool hasUsableItem(u32 index) const;
    bool hasUsableArchive() const;
    bool execTarCreateCmd() const;
    i32 run() const;
    bool reject(const char* what) const
    {
        aaReport(aaCodeFileCompression, aaFormat("%s(): %s", function, what).c_str(),
                 "AaFileUtilities/src/AaFileTar");
        return false;
    }
};

bool Creation::hasArguments() const
{
    if (isEmpty(archive))
        return refuseTarCall(function, "Given tar archive path is NULL or empty!");
    if (!items.data())
        return refuseTarCall(function, "Given file name array pointer is NULL!");
    if (items.empty())
        return refuseTarCall(function, "Given file name array is empty!");
    if (!isArray && isEmpty(items[0]))
        return refuseTarCall(function, "Given item path is NULL or empty!");
    return !base || *base || refuseTarCall(function, "Given relative directory path is empty!");
}

bool Creation::hasUsableItem(u32 index) const
{
    const char* item = items[index];
    if (isEmpty(item)) {
        print.err("%s(): file name for itemPathArray[%u] is NULL or empty!", function, index);
        return reject("a file name contained in itemPathArray is NULL or empty!");
    }
    if (isArray)
        print.dbg("%s(): %d. file = %s", function, int(index + 1), item);
    if (aaFileIsSameFile(item, archive))
        return print.fail(false, "%s(): Item \"%s\" is the archive itself!", function, item);
    // tar stores special files without opening them.
    if (AaFileDirExists(item) || aaFileIsSpecial(item) || AaFileStream(AaFileOpen(item, "r")))
        return true;
    return print.fail(false, "%s(): Could not open item \"%s\" in read mode!", function, item);
}

bool Creation::hasUsableArchive() const
{
    if (!aaFileIsSeekInVolumePossible(archive) || aaFileIsSpecial(archive))
        return print.fail(false, "%s(): Tar command is not able to execute on given path \"%s\"!", function,
                          archive);
    if (aaFileCheckPortableName(archive))
        return true;
    print.err("%s(): Given archive path (%s) contains illegal characters!", function, archive);
    return reject("Given archive path contains illegal characters!");
}

bool Creation::execTarCreateCmd() const
{
    const std::string file = tarPath(__func__, "archive ", archive);
    std::string folder = tarPath(__func__, "relative path ", base);
    if (file.empty() || folder.empty())
        return false;
    // After "--", tar treats no name as an option.
    TarCommand command{__func__, {"tar", gzip ? "-czf" : "-cf", file, "-C", folder, "--"}};
    if (!folder.ends_with('/'))
        folder += '/';
    for (const char* item : items) {
        const std::string native = tarPath(__func__, "", item);
        if (native.empty())
            return false;
        command.words.push_back(base ? memberName(native, folder) : native);
    }
    const AaFileWriteLock lock(file);
    command.lock = lock.descriptor();
    return command.run();
}

i32 Creation::run() const
{
    if (!hasArguments())
        return -1;
    const char* baseText = base ? base : "GLO_NULL";
    if (isArray)
        print.dbg("%s() [ENTRY]: archivePath = \"%s\", itemPathArraySize = %u, relativeDirPath = %s",
                  function, archive, u32(items.size()), baseText);
    else
        print.dbg("%s() [ENTRY]: archivePath = \"%s\", itemPath = \"%s\", relativeDirPath = %s", function,
                  archive, items[0], baseText);
    bool good = true;
    for (u32 i = 0; good && i < items.size(); ++i)
        good = hasUsableItem(i);
    good = good && hasUsableArchive();
    if (good && !execTarCreateCmd()) {
        print.err("%s(): creating new archive %s failed!", function, archive);
        good = false;
    }
    return conclude(function, good);
}

} // namespace

i32 AaFileTarItemArray(const char* archive, const char* const* items, u32 count, const char* base)
{
    return Creation{__func__, archive, {items, items ? count : 0}, base, false, true}.run();
}

i32 AaFileTarGzipItemArray(const char* archive, const char* const* items, u32 count, const char* base)
{
    return Creation{__func__, archive, {items, items ? count : 0}, base, true, true}.run();
}

i32 AaFileTarItem(const char* archive, const char* item, const char* base)
{
    return Creation{__func__, archive, {&item, 1}, base, false, false}.run();
}

i32 AaFileTarGzipItem(const char* archive, const char* item, const char* base)
{
    return Creation{__func__, archive, {&item, 1}, base, true, false}.run();
}
