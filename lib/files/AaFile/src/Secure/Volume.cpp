// The volume "/safe/". Each process reads its mount path from the tags when it starts, and creates the folder
// when it opens the first file.
#include "AaAssert.h"
#include "AaConfigTag.h"
#include "AaFileKeys.h"
#include "AaFilePrint.h"
#include "AaPEXO.h"
#include "Stdio/Stdio.h"
#include "Stream.h"
#include <sys/stat.h>

namespace {

// readTag() refuses lengths from 240 on, so a text has at most 239 characters and fits into
// volumeName with its terminating zero.
constexpr size_t textSize = 240;

SAaFileMountPath aaFileSecureMountPoint;
SAaFileMountPath* const aaFileSecureMountPointPtr = &aaFileSecureMountPoint;
char volumeName[textSize]; // for prints only
// Set by the first open that finds or creates the folder, and not reset. Removing and renaming
// depend on it, so they fail in a process that has not yet opened a secure file.
std::atomic<bool> isMounted{false};

// Does not change the text if the tag is not set.
bool readTag(const char* function, const char* tag, const char* what, std::string& text)
{
    void* value = nullptr;
    u32 length = 0;
    if (AaConfigTagGet(tag, &value, &length) || !value)
        return true;
    // Takes over the tag's memory before the length is checked, so that both ways out release it.
    const AaFileText copy(static_cast<char*>(value));
    if (length == 0 || length >= textSize)
        return print.fail(false, "%s(): given length %u of %s exceeds internal buffer-size %zu", function,
                          length, what, textSize);
    // The length may or may not include a terminating zero. For "/safe/" stored with 7 bytes,
    // strnlen gives 6 and the zero doesn't become part of the text.
    text.assign(copy.get(), strnlen(copy.get(), length));
    return true;
}

int AaFileSecureInitVars()
{
    // If a tag is refused below, the mount path stays empty instead of keeping an earlier value.
    aaFileMountPathWrite(aaFileSecureMountPoint, "");
    std::string mountPoint = "/safe/", name = "/safe";
    if (!readTag(__func__, aaFileVolumes[EAaFileVolume_Safe].mountPathTag, "mount-point", mountPoint) ||
        !readTag(__func__, "sys.fs.secure.volume", "secure volume", name))
        return -1;
    // Paths are made by simply appending the relative name. Without the slash, "/safe" and "a.txt"
    // would give "/safea.txt".
    if (!mountPoint.empty() && !mountPoint.ends_with('/'))
        mountPoint += '/';
    aaFileMountPathWrite(aaFileSecureMountPoint, mountPoint);
    std::strcpy(volumeName, name.c_str());

    u32 available = 0;
    // A board without an agent also ends with -1. The startup code asks for the agent again to
    // decide whether that is logged as an error.
    if (const EAaPEXORet error = AaPEXO_security_isCryptoAgentAvailable(&available)) {
        print.wrn("%s(): Failed to check if CryptoAgent is available! (pexoRet = %u)", __func__, u32(error));
        return -1;
    }
    if (!available) {
        print.inf("%s(): CryptoAgent is not available!", __func__);
        return -1;
    }
    try {
        // This function serves both startup levels, so it can run twice in a process. The second
        // call keeps the existing connection.
        aaFileConnectEngine();
        return 0;
    } catch (const Except& except) {
        return print.fail(
            -1,
            "%s(): caught exception when trying to establish connnection with CryptoAgent! (Exception: %s)",
            __func__, except.Text());
    }
}

bool aaFileSecureMount(std::string folder)
{
    // "/safe/" becomes "/safe", while "/" stays as it is, because nothing would be left of it.
    if (folder.size() > 1)
        folder.pop_back(); // with a slash at the end, stat would not find a file of that name
    const char* path = folder.c_str();
    if (struct stat status; stat(path, &status) == 0) {
        if (!S_ISDIR(status.st_mode))
            print.err("%s(): the given mount-point '%s' is already available, but no directory.", __func__,
                      path);
        return S_ISDIR(status.st_mode);
    }
    // Has to be taken before mkdir, which sets errno anew.
    const bool isMissing = errno == ENOENT;
    // EEXIST means that someone else created the folder after the stat above, for example another
    // process opening its first file.
    if (isMissing && (mkdir(path, 0755) == 0 || errno == EEXIST))
        return true;
    const Failure failure;
    return print.fail(false,
                      isMissing ? "%s(): Failed call to create mountpoint ('%s'), Reason: %s (errno = %d)"
                                : "%s(): Failed call of stat('%s'), Reason: %s (errno = %d)",
                      __func__, path, failure.reason, failure.error);
}

int AaFileSecure_Open(const char* mountPath, SAaFileStream* streamObj, const char* filename, const char* mode,
                      u32 attributes, int* error)
{
    AA_ASSERT(0 != streamObj);
    AA_ASSERT(0 != filename);
    AA_ASSERT(0 != mode);
    // Checked before anything touches the disk, so without a connection not even the folder is
    // created.
    if (!aaFileHasEngine())
        return print.fail(0, "%s(): no connection to CryptoAgent! file %s, fd %d", __func__, filename, -1);
    // Two threads may both get past this check. That does no harm, as the second one finds the
    // folder or gets EEXIST, and both count as mounted.
    if (!isMounted && !aaFileSecureMount(mountPath)) {
        print.err("AaFileInitSecure(): Cannot mount secure-volume '%s' at mount-point '%s'", volumeName,
                  mountPath);
        return print.fail(0, "%s(): AaFileSecureMount() failed! (ret=%d)", __func__, -1);
    }
    isMounted = true;
    // A stream has one cipher context that runs in one direction, so reading and writing can't be
    // mixed. AaFileSecureOpen() relies on this check, as it takes every value other than write for
    // reading.
    if (attributes != AAFILE_ATTR_READ && attributes != AAFILE_ATTR_WRITE)
        return print.fail(
            0,
            "%s(): invalid mode %s, attributes %d, for secure file %s. Read-only or write-only modes are "
            "allowed.",
            __func__, mode, int(attributes), filename);
    // The cast needs an object of streamSize bytes, as given in the table below, and not just a
    // plain SAaFileStream.
    return AaFileSecureOpen(mountPath, *static_cast<SecureStream*>(streamObj), filename, mode, attributes,
                            error);
}

EAaFileRet AaFileSecureRemove(const char* absPath)
{
    AA_ASSERT(0 != absPath);
    if (isMounted)
        return AaFileStdio_Remove(absPath);
    return print.fail(EAaFileRet_Error,
                      "%s(): Found not mounted secure-storage volume while removing file %s", __func__,
                      absPath);
}

EAaFileRet AaFileSecureRename(const char* mountPath, const char* source, const char* destination)
{
    if (isMounted)
        return AaFileStdio_Rename(mountPath, source, destination);
    return print.fail(EAaFileRet_Error, "AaFileRenameSecure(): secure-storage volume is not mounted yet");
}

} // namespace

// The folder functions are the plain ones, so unlike remove and rename they don't ask whether the
// volume is mounted.
constexpr SAaFileVolumeOperations aaFileSecureVolume = {
    .mountPath = &aaFileSecureMountPointPtr,
    .ceInit = AaFileSecureInitVars,
    .init = AaFileSecureInitVars,
    .open = AaFileSecure_Open,
    .remove = AaFileSecureRemove,
    .rename = AaFileSecureRename,
    .createDir = AaFileStdio_CreateDir,
    .listDir = AaFileStdio_ListDir,
    .removeDir = AaFileStdio_RemoveDir,
    .streamSize = sizeof(SecureStream),
};
