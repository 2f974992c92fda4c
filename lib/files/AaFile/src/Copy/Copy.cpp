// Copies files and trees between volume paths.
#include "AaFileCopy.h"
#include "AaFileEnclosure.h"
#include "AaFileHelpers.h"
#include "AaFileVolumes.h"
#include "AaFileWriteLock.h"
#include "Entry.h"
#include "AaFilePrint.h"
#include "Secure/Stream.h"
#include <climits>
#include <filesystem>
#include <ranges>
#include <string>

namespace {

// The source or the destination of a copy.
struct End {
    // The path as the caller gave it. check() fills in place from it, and resolve() then builds
    // native from place, so the order is fixed.
    const char* path;
    bool isForPeer = false; // no link of an archive may lead a file out of the volume
    AaFilePlace place;
    std::string native;

    // Replaces several slashes by one, as in the paths of a listing. Returns false if the path is too long.
    bool resolve()
    {
        // With the mount path "/data" and the relative path "//a///b", the result is "/data/a/b".
        // A single slash at the end is kept.
        native = place.mountPath;
        for (const char c : std::string_view(place.relative))
            if (c != '/' || !native.ends_with('/'))
                native += c;
        // The size must be below PATH_MAX, not equal to it, to leave room for the terminating
        // zero.
        return native.size() < PATH_MAX;
    }
    // The slash at the end lets callers append a name directly.
    std::string folder() const { return native.ends_with('/') ? native : native + '/'; }
    // The canonical path, without links and dots.
    std::string realFolder() const
    {
        // The weak form also accepts a path whose last parts don't exist yet, as is normal for a
        // destination.
        std::error_code error;
        const auto real = std::filesystem::weakly_canonical(native, error);
        // Joining with an empty name adds the slash at the end, so "/a" becomes "/a/". If the path
        // can't be resolved, the unresolved one has to do.
        return error ? folder() : (real / "").string();
    }
};

// Fills in the place of both ends. The source comes first, and if it is invalid, the destination's
// place stays unset.
EAaFileRet check(const char* function, End& source, End& destination)
{
    if (const EAaFileRet result = aaFileCheckPathPortable(function, source.path, source.place))
        return print.fail(result, "%s(): srcPath \"%s\" is invalid!", function, shown(source.path));
    const EAaFileRet result = aaFileCheckPathPortable(function, destination.path, destination.place);
    if (result)
        print.err("%s(): destPath \"%s\" is invalid!", function, shown(destination.path));
    return result;
}

// Copies the stored bytes as they are. Therefore, a file may be copied to the encrypted volume only if it is
// encrypted: any program could read a plain file there, except the volume's own streams.
EAaFileRet copyTo(const End& destination, const char* from, const char* to, const SAaFileStat& status,
                  bool preserve)
{
    // Only regular files are tested. A link is copied as a link and has no content of its own to
    // protect.
    if (destination.place.volume == EAaFileVolume_Safe && S_ISREG(status.mode) && aaFileSecureIsPlain(from))
        return print.fail(EAaFileRet_Error,
                          "%s(): \"%s\" is not encrypted and is not copied to the secure volume!", "copyFile",
                          from);
    return copyFile(from, to, status, preserve);
}

// Takes both ends by value, because checking and resolving fill them in.
EAaFileRet aaFileCopy(End source, End destination, bool preserve)
{
    if (const EAaFileRet result = check(__func__, source, destination))
        return result;
    if (!destination.resolve())
        return print.fail(EAaFileRet_Error, "%s(): Could not alloc rootDst(%s, %s)", __func__,
                          destination.place.mountPath, destination.place.relative);
    if (!source.resolve())
        return print.fail(EAaFileRet_Error, "%s(): Could not alloc rootSrc (%s, %s)", __func__,
                          source.place.mountPath, source.place.relative);
    // These pointers stay valid because neither native string is changed from here on.
    const char *from = source.native.c_str(), *to = destination.native.c_str();
    struct stat native, existing;
    // Looks at the link itself and not at its target. A link to a directory is therefore not
    // refused as a directory.
    if (lstat(from, &native)) {
        // Made directly after the failed call, before another call can change errno.
        const Failure failure;
        return print.fail(EAaFileRet_Error,
                          "%s(): Failed call of stat() for source path (%s) . Reason %s (errno %d)", __func__,
                          from, failure.reason, failure.error);
    }
    if (S_ISDIR(native.st_mode))
        return print.fail(EAaFileRet_Error, "%s(): Source path \"%s\" refers to a directory, not a file.",
                          __func__, from);
    // A missing destination is the normal case, so ENOENT is the one error that is accepted. An
    // existing entry is fine unless it is a directory.
    if (lstat(to, &existing) == 0) {
        if (S_ISDIR(existing.st_mode))
            return print.fail(EAaFileRet_Error,
                              "%s(): Destination path \"%s\" refers to a directory, not a file.", __func__,
                              to);
    } else if (const Failure failure; failure.error != ENOENT) {
        return print.fail(EAaFileRet_Error,
                          "%s(): Failed call of stat() for dest path (%s). Reason %s (errno %d)", __func__,
                          to, failure.reason, failure.error);
    }
    SAaFileStat status;
    aaFileConvertStat(&native, &status);
    // Taken after the checks, which change nothing, and held until the copy is done.
    const AaFileWriteLock lock(destination.native);
    const EAaFileRet result = copyTo(destination, from, to, status, preserve);
    // An attribute error is passed on to the caller, but is not reported as a failed copy.
    if (result && result != EAaFileRet_AttributeError)
        print.err("%s(): Could not copy %s to %s", __func__, from, to);
    return result;
}

// Copies from the last entry to the first, so that a directory comes before its contents. A failed change of
// the owner never hides a failed copy.
EAaFileRet copyEntries(const char* function, const AaFileEntries& entries, const End& source,
                       const End& destination, bool preserve, EAaFileRet result)
{
    const std::string fromFolder = source.folder(), toFolder = destination.folder();
    const AaFileEnclosure volume(destination.place.mountPath);
    // Finds where the part below the source starts in a listed path, which has the volume's prefix
    // instead of the mount path. With the prefix "AA:", the mount path "/data" and the folder
    // "/data/x/", it is 3 + 8 - 5 = 6, and "AA:/x/f" gives "f". This works only if the slashes
    // match those of the listing, as resolve() makes sure.
    const size_t belowAt =
        std::strlen(source.place.prefix()) + fromFolder.size() - std::strlen(source.place.mountPath);
    for (const SAaFileDirNode* entry : entries.all() | std::views::reverse) {
        std::string below = entry->path + belowAt;
        const mode_t mode = entry->stat.mode;
        if (S_ISDIR(mode))
            below.pop_back(); // with a slash at the end, a link in its place would be followed
        const std::string from = fromFolder + below, to = toFolder + below;
        // Entries such as pipes, sockets and devices are left out with a warning. They don't
        // change the result.
        if (!S_ISDIR(mode) && !S_ISREG(mode) && !S_ISLNK(mode)) {
            print.wrn("%s(): %s is not a regular file and is not copied", function, from.c_str());
            continue;
        }
        // Tested for each file right before its copy, because a link that was copied earlier in
        // this loop may lie on its path. The enclosure wants the path below the mount: "/data/y/f"
        // is tested as "/y/f".
        const bool isRefused = destination.isForPeer && S_ISREG(mode) &&
                               !volume.holds(to.substr(std::strlen(destination.place.mountPath)));
        // A refused file counts as a failed copy. It is reported below, and the loop goes on with
        // the other entries.
        const EAaFileRet step = S_ISDIR(mode) ? createDirectoryNode(to.c_str(), entry->stat, preserve)
                                : isRefused
                                    ? EAaFileRet_Error
                                    : copyTo(destination, from.c_str(), to.c_str(), entry->stat, preserve);
        // Keeps the first attribute error, and a later success doesn't erase it. A failed copy
        // replaces it with EAaFileRet_Error, which then stays. A failed directory ends the whole
        // copy, because its contents would have no place to go. A file that vanished after the
        // listing only causes a warning and leaves the result unchanged.
        if (step == EAaFileRet_Ok || step == EAaFileRet_AttributeError)
            result = result ? result : step;
        else if (S_ISDIR(mode))
            return print.fail(EAaFileRet_Error, "%s(): Unable to copy directory node \"%s\"", function,
                              to.c_str());
        else if (step == EAaFileRet_NotFound)
            print.wrn("%s(): Could not copy %s to %s (source file was removed during copy-dir operation)",
                      function, from.c_str(), to.c_str());
        else
            result = print.fail(EAaFileRet_Error, "%s(): Could not copy %s to %s. Check previous traces.",
                                function, from.c_str(), to.c_str());
    }
    return result;
}

EAaFileRet aaFileCopyDir(End source, End destination, bool withAllItems, bool preserve)
{
    if (const EAaFileRet result = check(__func__, source, destination))
        return result;
    const AaFilePlace& place = source.place;
    AaFileEntries entries;
    // The tree is listed before anything is created. The copy works from this list, so entries
    // that appear later are not included.
    const EAaFileRet listed = place.operations().listDir(&entries.array, &entries.count, place.prefix(),
                                                         place.mountPath, place.relative, true, withAllItems);
    // EAaFileRet_NotPortable doesn't stop the copy; the entries listed are used.
    if (listed && listed != EAaFileRet_NotPortable)
        return print.fail(listed, "%s(): aaFileListDir() failed to list \"%s\"! (rc=%d)", __func__,
                          source.path, listed);
    for (End* end : {&destination, &source})
        if (!end->resolve())
            return print.fail(
                EAaFileRet_Error,
                "%s(): createPathNode() failed! (%s=GLO_NULL, prefix=\"%s\", mnt=\"%s\", barePath=\"%s\")",
                __func__, end == &source ? "rootSrc" : "rootDst", end->place.prefix(), end->place.mountPath,
                end->place.relative);
    const char *from = source.native.c_str(), *to = destination.native.c_str();
    // Otherwise, the copy would grow inside its own source. Both sides end with a slash, so
    // "/data/ab/" is not taken for a part of "/data/a/", while equal folders are found. Links are
    // resolved first, so a destination that leads into the source through a link is refused too.
    if (destination.realFolder().starts_with(source.realFolder()))
        return print.fail(EAaFileRet_Error,
                          "%s(): destination path (%s) is either equal to or located into source path (%s)",
                          __func__, to, from);
    struct stat native;
    // Follows a link, unlike the check in aaFileCopy(). If the source path itself is a link, the
    // new root directory gets the status of the link's target.
    if (stat(from, &native)) {
        const Failure failure;
        return print.fail(EAaFileRet_Error,
                          "%s(): Failed call of stat(%s) for source dir. Reason %s (errno %d)", __func__,
                          from, failure.reason, failure.error);
    }
    SAaFileStat status;
    aaFileConvertStat(&native, &status);
    const AaFileWriteLock lock(destination.native);
    // The root has to exist before its entries. If only its attributes could not be set, the copy
    // goes on, and that error is the starting value for copyEntries().
    const EAaFileRet result = createDirectoryNode(to, status, preserve);
    if (result && result != EAaFileRet_AttributeError)
        return print.fail(EAaFileRet_Error, "%s(): Unable to copy root directory node \"%s\"", __func__, to);
    return copyEntries(__func__, entries, source, destination, preserve, result);
}

// Replaces only null. An empty path is printed as it is.
const char* orInvalid(const char* path)
{
    return path ? path : "INVALID";
}

// Wraps a copy function in its entry and exit traces and passes the flags on unchanged. The
// destination comes as an End, so that a caller can mark it as meant for a peer.
EAaFileRet traced(const char* function, const char* source, const End& destination, auto copy, auto... flags)
{
    const AaCancelGuard whole;
    print.dbg("%s() [ENTRY]: srcPath = \"%s\", destPath = \"%s\"", function, orInvalid(source),
              orInvalid(destination.path));
    const EAaFileRet result = copy({source}, destination, flags...);
    traceCallstack(function);
    // Only EAaFileRet_Ok is traced as a success. A copy with an attribute error appears as failed,
    // and rc shows the difference.
    print.dbg("%s() [EXIT]: %s src \"%s\", dst \"%s\", rc = %d ", function, outcome(result == EAaFileRet_Ok),
              orInvalid(source), orInvalid(destination.path), result);
    return result;
}

} // namespace

// The flag decides whether attributes are preserved.
EAaFileRet AaFileCopy(const char* source, const char* destination)
{
    return traced(__func__, source, {destination}, aaFileCopy, false);
}

EAaFileRet AaFileCopyPreserve(const char* source, const char* destination)
{
    return traced(__func__, source, {destination}, aaFileCopy, true);
}

// The flags are withAllItems and preserve, in this order.
EAaFileRet AaFileCopyDir(const char* source, const char* destination)
{
    return traced(__func__, source, {destination}, aaFileCopyDir, false, false);
}

// Differs from AaFileCopyDir() in the mark on the destination, which makes copyEntries() refuse
// files that would end up outside the volume. The traces use the public name.
EAaFileRet aaFileCopyDirForPeer(const char* source, const char* destination)
{
    return traced("AaFileCopyDir", source, {destination, true}, aaFileCopyDir, false, false);
}

EAaFileRet AaFileCopyDirExt(const char* source, const char* destination)
{
    return traced(__func__, source, {destination}, aaFileCopyDir, true, false);
}

// Doesn't use traced(), because its traces also contain copyAllItems. Any value other than 0 turns
// the option on, so 2 works like 1.
EAaFileRet AaFileCopyDirPreserve(const char* source, const char* destination, u32 copyAllItems)
{
    const AaCancelGuard whole;
    print.dbg("%s() [ENTRY]: srcPath = \"%s\", destPath = \"%s\", copyAllItems = %u", __func__,
              orInvalid(source), orInvalid(destination), copyAllItems);
    const EAaFileRet result = aaFileCopyDir({source}, {destination}, copyAllItems, true);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s src \"%s\", dst \"%s\", rc = %d, copyAllItems = %u", __func__,
              outcome(result == EAaFileRet_Ok), orInvalid(source), orInvalid(destination), result,
              copyAllItems);
    return result;
}
