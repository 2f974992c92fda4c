// Lists, creates, removes and renames folders and files, and checks whether they exist.
#include "AaFileVolumes.h"
#include "AaFilePrint.h"
#include <cerrno>
#include <cstring>
#include <sys/stat.h>

static EAaFileRet listDir(SAaFileDirNode*** dirArray, u32* nfilesp, const AaFilePlace& place, bool recursive,
                          bool withAllItems)
{
    return place.operations().listDir(dirArray, nfilesp, place.prefix(), place.mountPath, place.relative,
                                      recursive, withAllItems);
}

static EAaFileRet finish(const char* function, const char* path, EAaFileRet result)
{
    traceCallstack(function);
    print.dbg("%s() [EXIT]: %s path %s", function, outcome(result == EAaFileRet_Ok), path);
    return result;
}

static bool canAnswer(const char* function, SAaFileDirNode*** array, u32* count)
{
    if (!array)
        print.err("%s(): given reference pointer to directory array is NULL.", function);
    else if (!count)
        print.err("%s(): given reference pointer to number of files is NULL.", function);
    return array && count;
}

EAaFileRet AaFileListDir(SAaFileDirNode*** array, u32* count, const char* path, u32 recursive)
{
    AaFilePlace place;
    if (const EAaFileRet result = aaFileCheckGivenPath(__func__, path, place))
        return result;
    if (!canAnswer(__func__, array, count))
        return EAaFileRet_InvalidParameter;
    print.dbg("%s() [ENTRY]: path = \"%s\", recursive = %s", __func__, path, truth(recursive));
    EAaFileRet result = listDir(array, count, place, recursive, false);
    if (result == EAaFileRet_NotPortable)
        result = EAaFileRet_Ok;
    return finish(__func__, path, result);
}

EAaFileRet AaFileListDirExt(SAaFileDirNode*** array, u32* count, const char* path, u32 recursive)
{
    if (!canAnswer(__func__, array, count))
        return EAaFileRet_Error;
    AaFilePlace place;
    if (const EAaFileRet result = aaFileCheckPath(__func__, path, place))
        return print.fail(result, "%s(): Provided path \"%s\" is invalid!", __func__, shown(path));
    print.dbg("%s() [ENTRY]: path = \"%s\", recursive = %s", __func__, path, truth(recursive));
    const EAaFileRet result = listDir(array, count, place, recursive, true);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(result == EAaFileRet_Ok));
    return result;
}

void AaFileFreeListDirArray(SAaFileDirNode*** array)
{
    if (!array) {
        print.err("%s(): given reference pointer to directory array is NULL.", __func__);
        return;
    }
    if (!*array)
        return;
    for (SAaFileDirNode* node = **array; node;) {
        SAaFileDirNode* next = node->next;
        AaMemUnRef(&node);
        node = next;
    }
    AaMemUnRef(array);
}

EAaFileRet AaFileCreateDir(const char* path)
{
    AaFilePlace place;
    if (const EAaFileRet result = aaFileCheckGivenPath(__func__, path, place))
        return result;
    print.dbg("%s() [ENTRY]: path = \"%s\"", __func__, path);
    const AaFileText native = place.nativePath(__func__);
    return finish(__func__, path, native ? place.operations().createDir(native.get()) : EAaFileRet_NoMemory);
}

EAaFileRet AaFileRemoveDir(const char* path)
{
    AaFilePlace place;
    if (const EAaFileRet result = aaFileCheckGivenPath(__func__, path, place))
        return result;
    print.dbg("%s() [ENTRY]: path = \"%s\"", __func__, path);
    return finish(__func__, path,
                  place.operations().removeDir(place.mountPath, place.prefix(), place.relative));
}

EAaFileRet AaFileRemove(const char* path)
{
    AaFilePlace place;
    if (const EAaFileRet result = aaFileCheckGivenPath(__func__, path, place))
        return result;
    print.dbg("%s() [ENTRY]: path = \"%s\"", __func__, path);
    const AaFileText native = place.nativePath(__func__);
    const EAaFileRet result = native ? place.operations().remove(native.get()) : EAaFileRet_NoMemory;
    traceCallstack(__func__);
    print.dbg("%s(): [EXIT]: %s", __func__, outcome(result == EAaFileRet_Ok));
    return result;
}

EAaFileRet AaFileRename(const char* source, const char* destination)
{
    AaFilePlace from, to;
    if (const EAaFileRet result = aaFileCheckPathPortable(__func__, source, from))
        return print.fail(result, "%s(): Provided srcPath \"%s\" is invalid!", __func__, shown(source));
    if (const EAaFileRet result = aaFileCheckPathPortable(__func__, destination, to))
        return print.fail(result, "%s(): Provided destPath \"%s\" is invalid!", __func__, shown(destination));
    print.dbg("%s() [ENTRY]: srcPath = \"%s\", destPath = \"%s\"", __func__, source, destination);
    EAaFileRet result = EAaFileRet_CrossVolume;
    if (from.volume == to.volume)
        result = from.operations().rename(from.mountPath, aaFileSkipSlashes(from.relative),
                                          aaFileSkipSlashes(to.relative));
    else
        print.err("%s(): Volumes of %s and %s are not allowed to be different.", __func__, source,
                  destination);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s src %s, dst %s", __func__, outcome(result == EAaFileRet_Ok), source,
              destination);
    return result;
}

// The native path of an entry, and its status from lstat or stat.
struct Entry {
    AaFileText path;
    struct stat status;
    bool exists = false;

    Entry(const char* function, const char* name, int (*read)(const char*, struct stat*))
    {
        AaFilePlace place;
        if (aaFileCheckGivenPath(function, name, place))
            return;
        print.dbg("%s() [ENTRY]: path = \"%s\"", function, name);
        path = place.nativePath(function);
        if (!path)
            return;
        exists = read(path.get(), &status) == 0;
        if (exists)
            return;
        const int error = errno;
        print(error == ENOENT ? Dbg : Err, "%s(): Failed call of stat(%s). Reason %s (errno %d)", function,
              path.get(), strerror(error), error);
    }
};

bool AaFileExists(const char* path)
{
    const Entry entry(__func__, path, lstat);
    if (!entry.path)
        return false;
    const bool isFile = entry.exists && !S_ISDIR(entry.status.st_mode);
    if (entry.exists && !isFile)
        print.dbg("%s(): Path \"%s\" refers to a directory, not a file.", __func__, path);
    print.dbg("%s() [EXIT]: %s %s", __func__, entry.path.get(), outcome(isFile));
    return isFile;
}

bool AaFileDirExists(const char* path)
{
    const Entry entry(__func__, path, stat);
    if (!entry.path)
        return false;
    const bool isDirectory = entry.exists && S_ISDIR(entry.status.st_mode);
    if (entry.exists && !isDirectory)
        print.dbg("%s(): Path \"%s\" does not refer to a directory.", __func__, path);
    print.dbg("%s() %s [EXIT]: %s", __func__, entry.path.get(), outcome(isDirectory));
    return isDirectory;
}
