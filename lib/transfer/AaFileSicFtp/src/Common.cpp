#include "Common.h"

namespace {
constexpr u32 defaultChunkSize = 20480, defaultBlockSize = 10240;
}

u32 aaFileSicFtpMaxChunkSize = defaultChunkSize;
u32 aaFileSicFtpMaxBlockSize = defaultBlockSize;
u32 aaFileSicFtpClientTimeout = sicftp::defaultClientTimeout;
u32 aaFileSicFtpCopyTimeout = 1800 * sicftp::microsecondsPerSecond;
u32 aaFileSicFtpCopyDirTimeout = 4294 * sicftp::microsecondsPerSecond;

void AaFileSicFtpPrintCallstack(u32 severity, u32 featureId, const char* functionName)
{
    AaFilePrintCallstack(severity, featureId, functionName);
}

namespace sicftp {
namespace {

struct Words {
    const char *name, *text;
};
constexpr Words results[] = {
    // in the order 0, -1, -2, ...
    {"OK", "No error"},
    {"Timeout", "Timeout happened"},
    {"AccessViolation", "Cannot open file, perhaps permissions are wrong"},
    {"FileAlreadyExists", "File already exists. It is not allowed to copy a file to itself"},
    {"FileNotFound", "File could not be found, either wrong volume, path or file does not exist"},
    {"FileNotReadable",
     "There is an ongoing SICFTP-write transfer, read access is not permitted on target file."},
    {"FileNotWritable",
     "There is an ongoing SICFTP-read transfer, write access is not permitted on target file."},
    {"FileCopyError", "Error during file copying on SICFTP server."},
    {"DirNotFound", "Directory could not be found, either wrong volume, path or directory does not exist"},
    {"DirNotReadable",
     "There is an ongoing SICFTP-write transfer, read access is not permitted on target directory."},
    {"DirNotWritable",
     "There is an ongoing SICFTP-read transfer, write access is not permitted on target directory."},
    {"DirCopyError", "Error during directory copying on SICFTP server."},
    {"NoMemory", "No memory for dynamic memory allocation available"},
    {"ReadError", "Read error during reading file"},
    {"WriteError", "Write error during writing file"},
    {"SeekError", "Seek error previous to write action"},
    {"RenameError", "Cannot rename file from temporary filename to destination filename"},
    {"StatError", "Call of stat()-function returned with an error during listing directory"},
    {"AddressFailure", "Cannot register for SIC-messaging, perhaps wrong nid or cpid used"},
    {"MessageFailure", "Cannot create SIC-message, AaSysComMsgCreate() failed"},
    {"NoTransferInProgress", "No ongoing transfer found for the desired file. Perhaps the previous transfer "
                             "was aborted due to timeout."},
    {"OutOfRange", "The SICFTP-server either returned a different offset from the one requested, or the "
                   "requested offset is out of range."},
    {"UndefinedError", "Undefined error"},
    {"NotPortable", "NotPortable"},
    {"InvalidParameter", "InvalidParameter"},
};

Words wordsOf(i32 code)
{
    return code <= 0 && code > -i32(std::size(results)) ? results[-code]
                                                        : Words{"Unknown", "Unknown result code"};
}

u32 sizeSetting(const char* tag, u32 fallback)
{
    const u32 size = aaTransferSetting(tag, 0);
    return size ? size : fallback;
}

} // namespace

const char* resultName(i32 code)
{
    return wordsOf(code).name;
}

const char* resultText(i32 code)
{
    return wordsOf(code).text;
}

Sizes readSizes()
{
    const Sizes sizes{
        sizeSetting("qox.service.aafile.sicftp.chunksize", defaultChunkSize),
        std::min(sizeSetting("qox.service.aafile.sicftp.blocksize", defaultBlockSize), largestBlock)};
    shared(aaFileSicFtpMaxChunkSize) = sizes.chunk;
    shared(aaFileSicFtpMaxBlockSize) = sizes.block;
    return sizes;
}

std::string createTmpFileName(const std::string& name, const char* suffix)
{
    std::string temporary = name + suffix;
    if (temporary.size() < nameSize)
        return temporary;
    print.err("%s(): filename \"%s\" is %u chars too long to create temporary file!", __func__, name.c_str(),
              u32(temporary.size() + 1 - nameSize));
    return {};
}

AaFileWriteLock lockPart(const std::string& name, const char* destination)
{
    AaFileWriteLock lock = aaTransferLock(name.c_str());
    if (!lock || AaTransferFile(destination, "r"))
        return {};
    // The volume may have no room for both the abandoned upload and this transfer.
    if (const std::string outdated = name + outdatedSuffix; outdated.size() < nameSize)
        AaFileRemove(outdated.c_str());
    return lock;
}

Result renamePart(const char* function, const char* name, const char* destination)
{
    if (AaTransferFile(destination, "r")) // another transfer has created it meanwhile
        return print.fail(EAaFileSicFtpRet_FileAlreadyExists,
                          "%s(): file \"%s\" already exists, must be removed first!", function, destination);
    if (const int result = AaFileRename(name, destination))
        return print.fail(EAaFileSicFtpRet_RenameError, "%s(): cannot rename \"%s\" to \"%s\"! (retVal=%d)",
                          function, name, destination, result);
    return EAaFileSicFtpRet_OK;
}

} // namespace sicftp
