// The operations that move no file between the nodes.
#include "AaMem.h"
#include "Exchange.h"

using namespace sicftp;

namespace {

void enter(const char* function, TAaSysComNid node, const char* path)
{
    print.dbg("%s() [ENTRY]: remoteNode=0x%X, path=\"%s\"", function, node, shown(path));
}

Result changeDirectory(const char* function, TAaSysComNid node, Kind kind, const char* path, const char* verb)
{
    enter(function, node, path);
    if (isEmpty(path))
        return leave(function, print.fail(EAaFileSicFtpRet_FileNotFound,
                                          "%s(): directory path is NULL or empty", function));
    NameResponse response;
    const Result result = Exchange(function, node, kind).ask(NameRequest{path}, response);
    return finish(function, result, "Failed to %s directory \"%s\" on remote node 0x%04X!", verb, path, node);
}

Result copy(const char* function, TAaSysComNid node, Kind kind, u32& timeout, const char* what,
            const char* source, const char* destination)
{
    print.dbg("%s() [ENTRY]: remoteNode=0x%X, src=\"%s\", dest=\"%s\"", function, node, shown(source),
              shown(destination));
    if (const Result result = checkPaths(function, what, source, destination))
        return leave(function, result);
    CopyResponse response;
    const Result result =
        Exchange(function, node, kind, timeout).ask(CopyRequest{source, destination}, response);
    return finish(function, result, "Failed to copy %s \"%s\" to \"%s\" on remote node 0x%04X!", what, source,
                  destination, node);
}

Name directoryName(const char* function, const char* path)
{
    if (std::strlen(path) + sizeof "/" <= nameSize)
        return (std::string(path) + '/').c_str();
    print.wrn("%s(): truncated path \"%s\"!", function, path);
    return path;
}

Result fetchListing(const char* function, TAaSysComNid node, const char* path, bool recursive,
                    SAaFileSicFtpListResult& listing)
{
    static constexpr u32 entriesPerRequest = 5;
    listing.count = 0;
    ListRequest request{directoryName(function, path), 0, entriesPerRequest};
    print.dbg("%s(): Getting %s listing for directory \"%s\"", function, recursive ? "recursive" : "flat",
              request.name.text);
    Exchange exchange(function, node,
                      recursive ? Kind{AAFILE_SICFTP_LIST_REC_REQ_MSG, "LIST_REC"}
                                : Kind{AAFILE_SICFTP_LIST_REQ_MSG, "LIST"});
    std::string text;
    ListResponse response;
    do {
        if (const Result result = exchange.ask(request, response))
            return result;
        if (response.offset != request.offset)
            return print.fail(EAaFileSicFtpRet_OutOfRange,
                              "%s(): error in offset %s from SICFTP server (expected=%u, received=%u)",
                              function, recursive ? "retrned" : "returned", request.offset, response.offset);
        const std::span data = exchange.dataOf(response);
        const std::span lines(data.begin(), std::ranges::find(data, '\0'));
        if (std::ranges::count(lines, '\n') < response.entries ||
            (!response.entries && request.offset < response.entriesWritten))
            return print.fail(EAaFileSicFtpRet_OutOfRange,
                              "%s(): listing from SICFTP server lacks entries at offset %u", function,
                              request.offset);
        text.append(lines.begin(), lines.end());
        request.offset += response.entries;
    } while (request.offset < response.entriesWritten);

    const u32 size = u32(text.size() + 1);
    void* list = AaMemAlloc(AAMEM_POOL_BDM, size);
    if (!list)
        return print.fail(EAaFileSicFtpRet_NoMemory,
                          "%s(): cannot allocate %u bytes during buffer allocation for %sdirectory listing!",
                          function, size, recursive ? "recursive " : "");
    listing = {request.offset, static_cast<char*>(std::memcpy(list, text.c_str(), size))};
    return EAaFileSicFtpRet_OK;
}

Result list(const char* function, TAaSysComNid node, const char* path, bool recursive,
            SAaFileSicFtpListResult* listing)
{
    enter(function, node, path);
    if (isEmpty(path))
        return leave(function,
                     print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): path is NULL or empty", function));
    const Result result =
        listing ? fetchListing(function, node, path, recursive, *listing) : EAaFileSicFtpRet_NoMemory;
    return finish(function, result, "Failed to %slist directory \"%s\" on remote node 0x%04X!",
                  recursive ? "recursively " : "", path, node);
}

} // namespace

Result AaFileSicFtpGetSize(TAaSysComNid remoteNode, const char* path, u32* size)
{
    static constexpr TAaSysComNid highestNode = 0xFFFD;
    enter(__func__, remoteNode, path);
    if (isEmpty(path))
        return print.fail(EAaFileSicFtpRet_InvalidParameter, "%s(): path is NULL or empty", __func__);
    if (!size)
        return print.fail(EAaFileSicFtpRet_InvalidParameter, "%s: ptrSize is NULL", __func__);
    if (!remoteNode || remoteNode > highestNode)
        return print.fail(EAaFileSicFtpRet_InvalidParameter, "%s(): remoteNode=%d is invalid", __func__,
                          remoteNode);
    ValueResponse response;
    const Result result = Exchange(__func__, remoteNode, {AAFILE_SICFTP_GET_SIZE_REQ_MSG, "GET_SIZE"})
                              .ask(NameRequest{path}, response);
    *size = result ? 0 : response.value;
    return finish(__func__, result, "Failed to get size of file \"%s\" on remote node 0x%04X!", path,
                  remoteNode);
}

Result AaFileSicFtpExists(TAaSysComNid remoteNode, const char* path, u32* type)
{
    enter(__func__, remoteNode, path);
    if (!type)
        return leave(__func__, print.fail(EAaFileSicFtpRet_FileNotFound,
                                          "%s(): pointer to type reference is NULL!", __func__));
    *type = EAaFileSicFtpItemType_Undefined;
    if (isEmpty(path))
        return leave(__func__,
                     print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): item path is NULL or empty", __func__));
    ValueResponse response;
    const Result result = Exchange(__func__, remoteNode, {AAFILE_SICFTP_EXISTS_REQ_MSG, "EXISTS"})
                              .ask(NameRequest{path}, response);
    if (result == EAaFileSicFtpRet_FileNotFound) {
        print.inf("%s(): \"%s\" does not exist on remote node 0x%04X", __func__, path, remoteNode);
        return leave(__func__, result);
    }
    if (!result)
        *type = response.value;
    return finish(__func__, result, "Failed to check the existence of \"%s\" on remote node 0x%04X!", path,
                  remoteNode);
}

Result AaFileSicFtpRemove(TAaSysComNid remoteNode, const char* destFilePath)
{
    enter(__func__, remoteNode, destFilePath);
    if (isEmpty(destFilePath))
        return leave(__func__,
                     print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): path is NULL or empty", __func__));
    print.dbg("%s(): Remove file \"%s\" from SICFTP server", __func__, destFilePath);
    NameResponse response;
    const Result result = Exchange(__func__, remoteNode, {AAFILE_SICFTP_REMOVE_REQ_MSG, "REMOVE"})
                              .ask(NameRequest{destFilePath}, response);
    return finish(__func__, result, "Failed to remove file \"%s\" on remote node 0x%04X!", destFilePath,
                  remoteNode);
}

Result AaFileSicFtpCreateDir(TAaSysComNid remoteNode, const char* dirPath)
{
    return changeDirectory(__func__, remoteNode, {AAFILE_SICFTP_CREATE_DIR_REQ_MSG, "CREATE_DIR"}, dirPath,
                           "create");
}

Result AaFileSicFtpRemoveDir(TAaSysComNid remoteNode, const char* dirPath)
{
    return changeDirectory(__func__, remoteNode, {AAFILE_SICFTP_REMOVE_DIR_REQ_MSG, "REMOVE_DIR"}, dirPath,
                           "remove");
}

Result AaFileSicFtpCopy(TAaSysComNid remoteNode, const char* srcFilePath, const char* destFilePath)
{
    return copy(__func__, remoteNode, {AAFILE_SICFTP_COPY_REQ_MSG, "COPY"}, aaFileSicFtpCopyTimeout, "file",
                srcFilePath, destFilePath);
}

Result AaFileSicFtpCopyDir(TAaSysComNid remoteNode, const char* srcDirPath, const char* destDirPath)
{
    return copy(__func__, remoteNode, {AAFILE_SICFTP_COPY_DIR_REQ_MSG, "COPY_DIR"},
                aaFileSicFtpCopyDirTimeout, "directory", srcDirPath, destDirPath);
}

Result AaFileSicFtpList(TAaSysComNid remoteNode, const char* path, SAaFileSicFtpListResult* result)
{
    return list(__func__, remoteNode, path, false, result);
}

Result AaFileSicFtpListRecursive(TAaSysComNid remoteNode, const char* path, SAaFileSicFtpListResult* result)
{
    return list(__func__, remoteNode, path, true, result);
}
