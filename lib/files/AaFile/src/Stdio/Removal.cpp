// Removes a folder and everything below it. Links are removed, never followed.
#include "AaAssert.h"
#include "AaFilePrint.h"
#include "Stdio.h"
#include <cerrno>
#include <climits>
#include <cstring>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr char function[] = "AaFileStdio_RemoveDir";

// Joins a native call with its words for the log, so that removeEntry() can treat all kinds alike.
// The call must return 0 on success and set errno otherwise.
struct Kind {
    const char* name;
    const char* removed;
    int (*remove)(const char*);
};
constexpr Kind directory = {"directory", "Removed directory", rmdir};
constexpr Kind link_ = {"link", "Removed link:", unlink};
constexpr Kind file = {"file", "Removed file", remove};

// An entry that has vanished meanwhile counts as removed.
bool removeEntry(const Kind& kind, const char* path)
{
    if (kind.remove(path) == 0) {
        print.dbg("%s(): %s %s", function, kind.removed, path);
        return true;
    }
    // Saved at once, because printing may change errno before it is tested.
    const int error = errno;
    if (error == ENOENT) {
        print.wrn("%s(): %s %s was already removed. (errno %d: %s)", function, kind.name, path, error,
                  strerror(error));
        errno = 0;
        return true;
    }
    print.wrn("%s(): failed to remove %s %s. (errno %d: %s)", function, kind.name, path, error,
              strerror(error));
    return false;
}

// In the list, the contents of each folder come before the folder.
bool removeEntries(SAaFileDirNode* const* entries, u32 count, const char* mountPath, size_t prefixLength)
{
    char path[PATH_MAX];
    // Nothing is terminated here. A mount path that fills the buffer is caught by the size check
    // below, which then refuses each entry.
    const size_t mountLength = std::string_view(mountPath).copy(path, sizeof path);
    bool good = true;
    for (; count--; ++entries) {
        const SAaFileDirNode& entry = **entries;
        // Swaps the volume prefix for the mount path: with prefix "/raml/", the entry
        // "/raml/rflogs/a" gives "rflogs/a". The entry's path already contains the part below the
        // volume, so it is joined to the mount path and not to the folder being removed.
        const std::string_view relative = std::string_view(entry.path).substr(prefixLength);
        if (mountLength + relative.size() >= sizeof path) {
            print.err("%s(): Absolute path of \"%s\" + \"%s\" is larger than maximum supported one (%d)",
                      function, mountPath, entry.path, PATH_MAX);
            good = false;
            continue;
        }
        path[mountLength + relative.copy(path + mountLength, relative.size())] = '\0';
        // The mode comes from lstat, so a link to a folder counts as a link and is unlinked, and
        // its target stays. Whatever is neither folder nor link is removed as a file.
        const Kind& kind = S_ISDIR(entry.stat.mode) ? directory : S_ISLNK(entry.stat.mode) ? link_ : file;
        // removeEntry() stands on the left so that it still runs after an earlier failure. One
        // failure makes the result false but does not stop the rest.
        good = removeEntry(kind, path) && good;
    }
    return good;
}

// Whether the path is a link to a folder. Call it without a slash at the end.
bool isLinkToDirectory(const char* path)
{
    // With a slash at the end, lstat would follow the link and report the folder. A link whose
    // target is missing gives false, because stat fails.
    struct stat link, target;
    return lstat(path, &link) == 0 && S_ISLNK(link.st_mode) && stat(path, &target) == 0 &&
           S_ISDIR(target.st_mode);
}

EAaFileRet removeLink(const char* path)
{
    print.dbg("%s(): rootPath \"%s\" is a symbolic link to a directory", function, path);
    if (unlink(path) == 0) {
        print.dbg("%s(): Successfully removed symbolic link to directory \"%s\"", function, path);
        return EAaFileRet_Ok;
    }
    return print.fail(EAaFileRet_Error,
                      "%s(): Failed to remove symbolic link to directory \"%s\"! (errno = %d: %m)", function,
                      path, errno);
}

// Whether the path ends with "." or "..". rmdir refuses such a path, but only after everything in the folder
// is gone.
bool endsInDots(std::string_view path)
{
    // Without any slash find_last_of() returns npos, and adding 1 wraps to 0, so the whole text is
    // compared. "/a/.." gives "..".
    const std::string_view last = path.substr(path.find_last_of('/') + 1);
    return last == "." || last == "..";
}

} // namespace

// An empty relative path removes the mount folder itself. The checks for dots and links must come
// before the listing, since after it the contents are deleted.
EAaFileRet AaFileStdio_RemoveDir(const char* mountPath, const char* prefix, const char* relative)
{
    AA_ASSERT(mountPath && *mountPath);
    AA_ASSERT(prefix && *prefix);
    AA_ASSERT(relative != 0);
    // Two copies, because the second is shortened in place while the first keeps its slashes for
    // rmdir and the messages.
    const AaFileText root = aaFileJoin(mountPath, relative), slashFree = aaFileJoin(mountPath, relative);
    if (!root || !slashFree)
        return print.fail(EAaFileRet_Error, "%s(): failed to create root path directory \"%s\" + \"%s\"!",
                          function, mountPath, relative);
    // "/a//" becomes "/a", while a lone "/" stays as it is.
    for (char* end = slashFree.get() + std::strlen(slashFree.get());
         end > slashFree.get() + 1 && end[-1] == '/';)
        *--end = '\0';
    if (endsInDots(slashFree.get()))
        return print.fail(EAaFileRet_Error, "%s(): \"%s%s\" names no directory that can be removed!",
                          function, prefix, relative);
    // The listing opens its top folder through a link, so without this branch the contents of the
    // link's target would be deleted.
    if (isLinkToDirectory(slashFree.get()))
        return removeLink(slashFree.get());

    AaCancelGuard whole;
    SAaFileDirNode** entries = nullptr;
    u32 count = 0;
    // Links and names that are not portable must be in the list too. Anything left out would stay
    // in its folder and make rmdir fail.
    if (AaFileStdio_ListDir(&entries, &count, prefix, mountPath, relative, true, true))
        return print.fail(EAaFileRet_Error, "%s(): Could not get directory listing for %s %s %s", function,
                          mountPath, prefix, relative);
    bool good = removeEntries(entries, count, mountPath, std::strlen(prefix));
    AaFileFreeListDirArray(&entries);
    // Tried even if some entries could not be removed. Unlike for the entries, a folder that is
    // already gone counts as a failure here.
    if (rmdir(root.get())) {
        const int error = errno;
        print.err("%s(): failed to remove directory \"%s\"! (errno = %d: %s)", function, root.get(), error,
                  strerror(error));
        good = false;
    }
    print.dbg("%s(): Removing directory %s: %s.", function, root.get(), outcome(good));
    return good ? EAaFileRet_Ok : EAaFileRet_Error;
}
