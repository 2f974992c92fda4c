// The requests that contain one path and need no entry in the map.
#include "AaFileHelpers.h"
#include "Server.h"

namespace sicftp {

Result Server::aaSicFtpRemoveFile(const Name& name) const
{
    print.dbg("%s(): AAFILE_SICFTP_REMOVE_REQ_MSG: filename=\"%s\"", __func__, name.text);
    const std::string path = resolve(name);
    if (path.empty())
        return print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): invalid path! (filename=\"%s\")", __func__,
                          name.text);
    if (transfers_.lookupForOngoingTransfer(Action::Remove, path))
        return print.fail(EAaFileSicFtpRet_FileNotWritable,
                          "%s(): ongoing SICFTP transfer for \"%s\", thus cannot remove file. Retry later!",
                          __func__, name.text);
    if (!AaTransferFile(name.text, "r"))
        return print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): file \"%s\" does not exist!", __func__,
                          name.text);
    if (const int result = AaFileRemove(name.text))
        return print.fail(EAaFileSicFtpRet_WriteError, "%s(): cannot remove file \"%s\"! (retVal=%d)",
                          __func__, name.text, result);
    return EAaFileSicFtpRet_OK;
}

// Creates or removes a directory. If that fails, the result is DirNotReadable.
Result Server::changeDir(const char* function, const char* request, Action action, const char* change,
                         EAaFileRet (*run)(const char*), const Name& name) const
{
    print.dbg("%s(): AAFILE_SICFTP_%s_REQ_MSG: dirName=\"%s\"", function, request, name.text);
    const std::string path = resolve(name);
    if (path.empty())
        return print.fail(EAaFileSicFtpRet_DirNotFound, "%s(): invalid path! (dirName=\"%s\")", function,
                          name.text);
    if (transfers_.lookupForOngoingTransfer(action, path))
        return print.fail(EAaFileSicFtpRet_DirNotWritable,
                          "%s(): ongoing SICFTP transfer for dir \"%s\", thus cannot %s directory!", function,
                          name.text, change);
    return run(name.text) ? EAaFileSicFtpRet_DirNotReadable : EAaFileSicFtpRet_OK;
}

Result Server::aaSicFtpRemoveDir(const Name& name) const
{
    return changeDir(__func__, "REMOVE_DIR", Action::RemoveDir, "list", AaFileRemoveDir, name);
}

Result Server::aaSicFtpCreateDir(const Name& name) const
{
    return changeDir(__func__, "CREATE_DIR", Action::CreateDir, "create", AaFileCreateDir, name);
}

// Answers even during a transfer.
Result Server::aaSicFtpExists(const Name& name, u32& type) const
{
    print.dbg("%s(): AAFILE_SICFTP_EXISTS_REQ_MSG: path=\"%s\"", __func__, name.text);
    if (resolve(name).empty())
        return print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): invalid path! (path=\"%s\")", __func__,
                          name.text);
    if (AaFileDirExists(name.text)) {
        type = EAaFileSicFtpItemType_Dir;
        return EAaFileSicFtpRet_OK;
    }
    AaTransferFile file(name.text, "r");
    if (!file)
        return EAaFileSicFtpRet_FileNotFound;
    if (const int result = file.close())
        print.wrn("%s(): couldn't close stream related to file \"%s\"! (retVal=%d)", __func__, name.text,
                  result);
    type = EAaFileSicFtpItemType_File;
    return EAaFileSicFtpRet_OK;
}

Result Server::aaFileSicFtpGetSize(const Name& name, u32& size) const
{
    print.dbg("%s(): AAFILE_SICFTP_GET_SIZE_REQ_MSG: path=\"%s\"", __func__, name.text);
    size = unknownSize;
    const std::string path = resolve(name);
    if (path.empty() || aaFileIsSpecial(name.text))
        return print.fail(EAaFileSicFtpRet_FileNotFound, "%s: %s is not valid path!", __func__, name.text);
    if (transfers_.lookupForOngoingTransfer(Action::GetSize, path))
        return print.fail(EAaFileSicFtpRet_FileNotFound, "%s: ongoing SICFTP-transfer for '%s'", __func__,
                          name.text);
    struct stat status;
    if (lstat(path.c_str(), &status)) {
        const int error = errno;
        return print.fail(error == ENOENT ? EAaFileSicFtpRet_FileNotFound : EAaFileSicFtpRet_StatError,
                          "%s: failed call of stat on %s, reason: %s (errno %d)", __func__, path.c_str(),
                          strerror(error), error);
    }
    const bool isDirectory = S_ISDIR(status.st_mode);
    const i64 bytes = isDirectory ? aaFileGetDirSize(name.text) : AaFileGetSizeOf(name.text);
    print.dbg(isDirectory ? "%s: %s directory size=%li" : "%s: %s file size=%li ", __func__, name.text,
              long(bytes));
    if (bytes < 0 || bytes > largestFile)
        return print.fail(bytes < 0 ? EAaFileSicFtpRet_FileNotReadable : EAaFileSicFtpRet_OutOfRange,
                          "%s: failed to get size of \"%s\"!", __func__, name.text);
    size = u32(bytes);
    return EAaFileSicFtpRet_OK;
}

} // namespace sicftp
