// Downloads and uploads, one block per request. The entry in the map stays until the last block or the first
// failure.
#include "Server.h"
#include <unistd.h>

namespace sicftp {
namespace {

constexpr char getting[] = "aaSicFtpGetFileBlock", putting[] = "aaSicFtpPutFileBlock";

Result seek(const char* function, Transfer& transfer, const char* name, u32 offset)
{
    if (const int result =
            offset == transfer.offset ? 0 : AaFileSeek(transfer.file.get(), offset, AAFILE_SEEK_SET))
        return print.fail(EAaFileSicFtpRet_SeekError,
                          "%s(): cannot seek in  file \"%s\" to offset %u! (retVal=%d)", function, name,
                          offset, result);
    transfer.offset = offset;
    return EAaFileSicFtpRet_OK;
}

Result restartUpload(Transfer& transfer)
{
    const char* temporary = transfer.tmpFileName.c_str();
    if (const int result = transfer.file.close())
        return print.fail(EAaFileSicFtpRet_AccessViolation,
                          "%s(): cannot close file \"%s\" with truncation! (retVal=%d)", putting, temporary,
                          result);
    if (!(transfer.file = AaTransferFile(temporary, "w")))
        return print.fail(EAaFileSicFtpRet_AccessViolation, "%s(): cannot open file \"%s\" with truncation!",
                          putting, temporary);
    transfer.offset = 0;
    return EAaFileSicFtpRet_OK;
}

Result writeBlock(const PutRequest& request, std::span<const u8> data, Transfer& transfer)
{
    const char* temporary = transfer.tmpFileName.c_str();
    if (const Result result = seek(putting, transfer, temporary, request.offset))
        return result;
    // The flush shows whether the volume is full. Otherwise, the client would learn this only from a later
    // block.
    const size_t written = AaFileWrite(data.data(), 1, data.size(), transfer.file.get());
    if (written < data.size() || AaFileFlush(transfer.file.get())) {
        transfer.file.close();
        AaFileRemove(temporary); // otherwise, the volume would stay full
        return print.fail(
            EAaFileSicFtpRet_WriteError,
            "%s(): cannot write file \"%s\"! (offset=%u, length to write=%u, items written=%zu)", putting,
            temporary, request.offset, request.length, written);
    }
    transfer.offset += written;
    if (!request.last)
        return EAaFileSicFtpRet_OK;
    const int closed = transfer.file.close();
    const Result result = closed ? print.fail(EAaFileSicFtpRet_AccessViolation,
                                              "%s(): cannot close file \"%s\" before renaming! (retVal=%d)",
                                              putting, temporary, closed)
                                 : renamePart(putting, temporary, request.name.text);
    if (result)
        AaFileRemove(temporary);
    return result;
}

} // namespace

// Finds or creates the download's entry. Transfers of other requesters never prevent a download.
Result Server::openDownload(const GetRequest& request, TAaSysComSicad requester, std::optional<Handle>& entry)
{
    const char* name = request.name.text;
    const TransferMap::Key key{requester, resolve(request.name)};
    if (key.path.empty())
        return print.fail(EAaFileSicFtpRet_FileNotReadable, "%s(): invalid path! (filename=\"%s\")", getting,
                          name);
    const std::optional own = transfers_.find(key);
    if (own && (*own)->second.action != Action::Read)
        return print.fail(
            EAaFileSicFtpRet_FileNotReadable,
            "%s(): ongoing write SICFTP transfer for \"%s\", thus cannot read file. Retry later!", getting,
            name);
    if (own && request.offset) {
        entry = own;
        return access(key.path.c_str(), R_OK)
                   ? print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): file \"%s\" no longer exists!", getting,
                                name)
                   : EAaFileSicFtpRet_OK;
    }
    if (own) // from an earlier download; the name may now belong to another file
        transfers_.remove(*own);

    if (transfers_.isFull(getting))
        return EAaFileSicFtpRet_NoMemory;
    AaTransferFile file(name, "r");
    if (!file)
        return print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): file \"%s\" does not exist!", getting, name);
    const i64 size = AaFileGetSize(file.get());
    if (size < 0)
        return print.fail(
            EAaFileSicFtpRet_FileNotFound,
            "%s(): cannot determine size of source file \"%s\"! (Perhaps non supported volume or "
            "stream type? Check syslogs above.)",
            getting, name);
    if (size > largestFile)
        return print.fail(EAaFileSicFtpRet_OutOfRange, "%s(): file \"%s\" is too large!", getting, name);
    entry = transfers_.add(key, Action::Read);
    Transfer& transfer = (*entry)->second;
    transfer.file = std::move(file);
    transfer.filesize = u32(size);
    transfer.blockSize = std::min(transfer.filesize, sizes_.block);
    return EAaFileSicFtpRet_OK;
}

Result Server::readBlock(const GetRequest& request, Transfer& transfer, GetResponse& response)
{
    if (const Result result = seek(getting, transfer, request.name.text, request.offset))
        return result;
    block_.resize(transfer.blockSize);
    const u32 length = u32(transfer.file.read(block_));
    if (transfer.file.hasFailed())
        return print.fail(EAaFileSicFtpRet_ReadError, "%s(): cannot read file \"%s\"!", getting,
                          request.name.text);
    transfer.offset += length;
    response.filesize = transfer.filesize;
    response.offset = request.offset;
    response.length = length;
    response.last = transfer.offset >= transfer.filesize || length < transfer.blockSize; // it may have shrunk
    return EAaFileSicFtpRet_OK;
}

void Server::aaSicFtpGetFileBlock(const AaMessage& message)
{
    const auto request = decode<GetRequest>(message);
    print.dbg("%s(): AAFILE_SICFTP_GET_REQ_MSG: filename=\"%s\" offset=%u", __func__, request.name.text,
              request.offset);
    transfers_.dump();
    std::optional<Handle> entry;
    GetResponse response{request.name, openDownload(request, message.sender(), entry)};
    if (!response.retcode)
        response.retcode = readBlock(request, (*entry)->second, response);
    answer(message, response, std::span(block_).first(response.length), padding);

    if (!response.retcode && !response.last) {
        (*entry)->second.lastStep = aaNow();
    } else if (entry) {
        if (const int result = (*entry)->second.file.close())
            print.err("%s(): cannot close file \"%s\" after finished GET operation! (retVal=%d)", __func__,
                      request.name.text, result);
        transfers_.remove(*entry);
    }
}

// Finds or creates the upload's entry.
Result Server::openUpload(const PutRequest& request, TAaSysComSicad requester, std::optional<Handle>& entry)
{
    const char* name = request.name.text;
    const TransferMap::Key key{requester, resolve(request.name)};
    if (key.path.empty())
        return print.fail(EAaFileSicFtpRet_FileNotWritable, "%s(): invalid path! (filename=\"%s\")", putting,
                          name);
    const std::optional own = transfers_.find(key);
    if (own && (*own)->second.action == Action::Write) {
        entry = own;
        return request.offset ? EAaFileSicFtpRet_OK : restartUpload((*own)->second);
    }
    if (own || transfers_.lookupForOngoingTransfer(Action::Write, key.path))
        return print.fail(EAaFileSicFtpRet_FileNotWritable,
                          "%s(): ongoing SICFTP transfer for \"%s\", thus cannot truncate file. Retry later!",
                          putting, name);
    if (request.offset) {
        print.dbg("%s(): No instantiation of file transfer requested AND no ongoing transfer found for "
                  "\"%s\". Perhaps the previous transfer was aborted due to timeout.",
                  putting, name);
        return EAaFileSicFtpRet_NoTransferInProgress;
    }
    if (aaFileIsSpecial(name) || AaTransferFile(name, "r"))
        return print.fail(EAaFileSicFtpRet_FileAlreadyExists,
                          "%s(): file \"%s\" already exists, must be removed first!", putting, name);
    std::string temporary = createTmpFileName(name, partSuffix);
    if (temporary.empty())
        return print.fail(EAaFileSicFtpRet_NoMemory,
                          "%s(): cannot allocate memory for temporary file name \"%s%s\"!", putting, name,
                          partSuffix);
    if (transfers_.isFull(putting))
        return EAaFileSicFtpRet_NoMemory;
    AaFileWriteLock lock = lockPart(temporary, name);
    AaTransferFile file;
    if (lock)
        file = AaTransferFile(temporary.c_str(), "w");
    if (!file)
        return print.fail(EAaFileSicFtpRet_AccessViolation, "%s(): cannot open file \"%s\" for writing!",
                          putting, temporary.c_str());
    entry = transfers_.add(key, Action::Write);
    (*entry)->second.file = std::move(file);
    (*entry)->second.tmpFileName = std::move(temporary);
    (*entry)->second.lock = std::move(lock);
    return EAaFileSicFtpRet_OK;
}

void Server::aaSicFtpPutFileBlock(const AaMessage& message)
{
    const auto request = decode<PutRequest>(message);
    print.dbg("%s(): AAFILE_SICFTP_PUT_REQ_MSG: filename=\"%s\" filesize=%u offset=%u last=%u length=%u",
              __func__, request.name.text, request.filesize, request.offset, request.last, request.length);
    const std::span data = message.bytes().subspan(sizeof request);
    std::optional<Handle> entry;
    Result result =
        request.length > data.size()
            ? print.fail(EAaFileSicFtpRet_OutOfRange, "%s(): block of %u bytes in a message that holds %zu!",
                         __func__, request.length, data.size())
            : openUpload(request, message.sender(), entry);
    if (!result)
        result = writeBlock(request, data.first(request.length), (*entry)->second);

    if (!result && !request.last)
        (*entry)->second.lastStep = aaNow();
    else if (entry)
        transfers_.remove(*entry);
    answer(message, result ? PutResponse{request.name, result}
                           : PutResponse{request.name, result, request.offset, request.last, request.length});
}

} // namespace sicftp
