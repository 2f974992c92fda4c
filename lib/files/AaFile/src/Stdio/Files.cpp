// Opens, removes and renames files, and creates folders.
#include "AaDescriptor.h"
#include "AaFileHelpers.h"
#include "AaFilePrint.h"
#include "Stdio.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>

namespace {

// Opens every stream as a binary one, and closes it in child programs.
struct NativeMode {
    // Room for the longest result, "wb+e" and the terminating zero. For example, "r+" becomes
    // "rb+e". Other letters are dropped, also the x of "wx", which createExclusively() handles.
    char text[5];
    explicit NativeMode(const char* mode)
    {
        char* end = text;
        *end++ = mode[0];
        *end++ = 'b';
        if (std::strchr(mode, '+'))
            *end++ = '+';
        *end++ = 'e';
        *end = '\0';
    }
};

// Needed because fopen can open a folder for reading without an error, and only later reads would
// fail.
bool isDirectory(FILE* file)
{
    struct stat status;
    return fstat(fileno(file), &status) == 0 && S_ISDIR(status.st_mode);
}

FILE* createExclusively(const char* path, int* error)
{
    // O_EXCL makes the check and the creation one step, so of two callers only one gets the file
    // and the other sees EEXIST.
    AaDescriptor descriptor(open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0777));
    if (FILE* file = descriptor ? fdopen(descriptor.get(), "w") : nullptr) {
        // From here the FILE closes the descriptor. Without the release it would be closed twice,
        // and the second time could hit an unrelated file with the same number.
        descriptor.release();
        return file;
    }
    // Saved at once, because the print below may change errno.
    const int reason = errno;
    if (error)
        *error = reason;
    if (descriptor)
        print.err("%s(): Associating file descriptor %d with stream for %s failed. Reason: %s (errno = %d)",
                  "AaFileStdioOpen", descriptor.get(), path, strerror(reason), reason);
    return nullptr;
}

// For a folder, it returns NULL and does not set *error.
FILE* openNative(const char* path, const char* mode, int* error)
{
    static constexpr char function[] = "AaFileStdioOpen";
    const bool isPrivate = AaFilePrivacy::isActive && *mode == 'w';
    if (isPrivate) // fopen keeps the owner and mode of an existing file
        unlink(path);
    // Creating the file here gives it mode 0660, less the umask. The fopen after it finds an
    // existing file and keeps that mode, where creating it itself would start from 0666.
    FILE* file = isPrivate && !AaDescriptor(open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0660))
                     ? nullptr // another user has just created it again
                     : fopen(path, NativeMode(mode).text);
    const int reason = file ? 0 : errno;
    // Opening a folder for writing fails with EISDIR, while opening it for reading succeeds and is
    // caught by isDirectory().
    if (reason == EISDIR || (file && isDirectory(file))) {
        if (file)
            fclose(file);
        print.dbg("%s(): %s is a directory", function, path);
        return nullptr;
    }
    if (file)
        return file;
    static constexpr char text[] = "%s(): Opening %s failed. Reason: %s (errno = %d)";
    // A missing file is normal when reading, so it appears only in the debug prints. Other
    // failures are printed as errors only if the caller passed no error pointer and so couldn't
    // learn the reason.
    if (reason == ENOENT && *mode == 'r')
        print.dbg(text, function, path, strerror(reason), reason);
    else if (!error)
        print.err(text, function, path, strerror(reason), reason);
    if (error)
        *error = reason;
    return nullptr;
}

// Codes without a case of their own, such as ENOTEMPTY, become the general error.
EAaFileRet renameResult(int error)
{
    switch (error) {
    case ENOENT:
        return EAaFileRet_NotFound;
    case EIO:
        return EAaFileRet_IoError;
    case ENOMEM:
        return EAaFileRet_NoMemory;
    case EACCES:
        return EAaFileRet_AccessDenied;
    case EBUSY:
        return EAaFileRet_Busy;
    case EXDEV:
        return EAaFileRet_CrossVolume;
    case ENOTDIR:
        return EAaFileRet_NotDirectory;
    case EISDIR:
        return EAaFileRet_IsDirectory;
    case EINVAL:
        return EAaFileRet_InvalidParameter;
    case ENOSPC:
        return EAaFileRet_NoSpace;
    case EMLINK:
        return EAaFileRet_TooManyLinks;
    case ENAMETOOLONG:
        return EAaFileRet_NameTooLong;
    case ELOOP:
        return EAaFileRet_LinkLoop;
    default:
        return EAaFileRet_Error;
    }
}

} // namespace

int AaFileStdio_Open(const char* mountPath, SAaFileStream* stream, const char* relative, const char* mode,
                     u32 attributes, int* error)
{
    if (!mountPath)
        return print.fail(0, "%s(): Mount point uninitialized.", __func__);
    AaFileText path = aaFileJoin(mountPath, relative);
    if (!path)
        return print.fail(0, "%s(): Cannot alloc mem to store file name %s%s", __func__, mountPath, relative);
    // The x only counts directly after the w. Such a file is created anew or not at all, so it
    // doesn't need the unlinking in openNative().
    const bool exclusive = mode[0] == 'w' && mode[1] == 'x';
    FILE* file = exclusive ? createExclusively(path.get(), error) : openNative(path.get(), mode, error);
    if (!file)
        return 0;
    print.dbg("%s(): Opening %s with success, fd: %d", "AaFileStdioOpen", path.get(), fileno(file));
    // The stream is filled in only after the file is open, so a failed call leaves it as it was.
    stream->filePtr = file;
    stream->attributes = attributes;
    stream->operations = &stdioStreamOperations;
    // The stream takes over the path's memory, and later prints and lookups use it.
    stream->absPath = path.release();
    return 1;
}

EAaFileRet AaFileStdio_Remove(const char* nativePath)
{
    print.dbg("%s(): Removing file: %s", __func__, nativePath);
    // remove() also deletes empty folders, not only files.
    if (remove(nativePath) == 0)
        return EAaFileRet_Ok;
    const int error = errno;
    if (error == ENOENT)
        print.dbg("%s(): File not found: %s", __func__, nativePath);
    else
        print.err("%s(): Removing file %s failed. Reason: %s (errno = %d)", __func__, nativePath,
                  strerror(error), error);
    // A missing file gives the same result as other failures. Only the print differs.
    return EAaFileRet_Error;
}

EAaFileRet AaFileStdio_Rename(const char* mountPath, const char* source, const char* destination)
{
    if (!mountPath)
        return print.fail(EAaFileRet_NoMemory, "%s(): Mount point uninitialized.", __func__);
    // Both names get the same mount path. EXDEV is still possible if another file system is
    // mounted below it.
    const AaFileText from = aaFileJoin(mountPath, source), to = aaFileJoin(mountPath, destination);
    if (!from || !to)
        return print.fail(EAaFileRet_NoMemory,
                          "%s(): Failed to create %s for \"%s%s\". Failed to allocate memory.", __func__,
                          from ? "destFilePath" : "srcFilePath", mountPath, from ? destination : source);
    print.dbg("%s(): renaming \"%s\" to \"%s\"", __func__, from.get(), to.get());
    // An existing destination file is replaced in one step, without a moment in which the name is
    // missing.
    if (rename(from.get(), to.get()) == 0) {
        print.dbg("%s(): successfully renamed \"%s\" to \"%s\"", __func__, from.get(), to.get());
        return EAaFileRet_Ok;
    }
    const int error = errno;
    print.err("%s(): failed to rename \"%s\" to \"%s\"! (errno=%d, %s)", __func__, from.get(), to.get(),
              error, strerror(error));
    return renameResult(error);
}

EAaFileRet AaFileStdio_CreateDir(const char* nativePath)
{
    // Creates only the last folder of the path. If a parent is missing, mkdir gives ENOENT and the
    // result is the general error.
    if (mkdir(nativePath, 0755) == 0)
        return EAaFileRet_Ok;
    const int error = errno;
    if (error != EEXIST)
        return print.fail(EAaFileRet_Error, "%s(): creating directory %s. Reason: %s (errno = %d)", __func__,
                          nativePath, strerror(error), error);
    struct stat status;
    // Something with this name exists, and stat tells whether it is a folder. It follows symbolic
    // links, so a link to a folder counts as one, while a dangling link ends in the failure below.
    if (stat(nativePath, &status)) {
        const int reason = errno;
        return print.fail(EAaFileRet_Error, "%s(): failed call of stat on %s. Reason: %s (errno %d)",
                          __func__, nativePath, strerror(reason), reason);
    }
    if (S_ISDIR(status.st_mode)) {
        // error still holds the EEXIST of mkdir, as the stat that followed was successful.
        print.inf("%s(): creating directory %s. Reason: %s (errno = %d)", __func__, nativePath,
                  strerror(error), error);
        return EAaFileRet_AlreadyExists;
    }
    return print.fail(
        EAaFileRet_Error,
        "%s(): creating directory %s, file has same name as directory to be created!. Reason: %s "
        "(errno = %d)",
        __func__, nativePath, strerror(error), error);
}
