// A download requests one block after the other. The server chooses their size.
#include "AaFileXz.h"
#include "Exchange.h"
#include "Pace.h"
#include <optional>

using namespace sicftp;

namespace {

struct Compression {
    u32 bufferSize, preset;
};

// The temporary file, plain or compressed. It is removed unless it gets its final name.
class Part {
public:
    Part(const char* function, std::string name, const char* destination, std::optional<Compression> xz)
        : function_(function), name_(std::move(name)), lock_(lockPart(name_, destination)), exists_(lock_)
    {
        if (!lock_)
            return;
        if (xz)
            compressed_ = AaFileXzOpenExt(name_.c_str(), "w", xz->bufferSize, xz->preset);
        else
            plain_ = AaTransferFile(name_.c_str(), "w");
    }
    ~Part()
    {
        const AaCancelGuard cancel;
        close();
        if (exists_)
            AaFileRemove(name_.c_str());
    }
    Part(const Part&) = delete;
    Part& operator=(const Part&) = delete;

    explicit operator bool() const { return plain_ || compressed_; }

    Result write(std::span<const u8> data)
    {
        const u32 length = u32(data.size());
        if (compressed_ && length && !AaFileXzWrite(data.data(), length, compressed_))
            return print.fail(EAaFileSicFtpRet_WriteError, "%s(): failed to write to file \"%s\"!", function_,
                              name_.c_str());
        if (plain_ && !plain_.write(data))
            return print.fail(EAaFileSicFtpRet_WriteError, "%s(): failed to write %u bytes to file \"%s\"!",
                              function_, length, name_.c_str());
        print.dbg("%s(): wrote %zu of requested %u bytes to file \"%s\"", function_, data.size(), length,
                  name_.c_str());
        return EAaFileSicFtpRet_OK;
    }

    Result become(const char* destination)
    {
        if (const int result = close())
            return print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): cannot close file \"%s\"! (retVal=%d)",
                              function_, name_.c_str(), result);
        if (const Result result = renamePart(function_, name_.c_str(), destination))
            return result;
        exists_ = false;
        return EAaFileSicFtpRet_OK;
    }

private:
    int close() { return compressed_ ? AaFileXzClose(std::exchange(compressed_, nullptr)) : plain_.close(); }

    const char* function_;
    std::string name_;
    AaFileWriteLock lock_;
    bool exists_;
    AaTransferFile plain_;
    TAaXzFile* compressed_ = nullptr;
};

Result fetch(const char* function, Exchange& exchange, const Pace& pace, const char* source, Part& part)
{
    GetRequest request{source};
    GetResponse response;
    for (;; pace.pause()) {
        if (const Result result = exchange.ask(request, response))
            return result;
        const std::span data = exchange.dataOf(response);
        if (response.length > data.size() || response.length > largestFile - request.offset ||
            (!response.length && !response.last))
            return print.fail(EAaFileSicFtpRet_OutOfRange,
                              "%s(): impossible block from SICFTP server! (offset=%u, length=%u)", function,
                              request.offset, response.length);
        if (const Result result = part.write(data.first(response.length)))
            return result;
        request.offset += response.length;
        if (response.last)
            break;
        print.dbg("%s(): in total %u of filesize %u are written", function, request.offset,
                  response.filesize);
    }
    print.dbg("%s(): last get response (filesize=%u, written bytes=%u)", function, response.filesize,
              request.offset);
    if (request.offset != response.filesize)
        print.wrn("%s(): source file size changed during transfer! (bytes_written=%u, filesize=%u)", function,
                  request.offset, response.filesize);
    return EAaFileSicFtpRet_OK;
}

Result download(const char* function, TAaSysComNid node, const char* source, const char* destination,
                std::optional<Compression> xz)
{
    const Pace pace(function, "Get", "qox.service.aafile.sicftp.client.get.delay");
    if (aaFileIsSpecial(destination) || AaTransferFile(destination, "r"))
        return print.fail(EAaFileSicFtpRet_FileAlreadyExists,
                          "%s(): %sfile \"%s\" already exists, must be removed first!", function,
                          xz ? "destination " : "", destination);
    const std::string temporary = createTmpFileName(destination, partSuffix);
    if (temporary.empty())
        return print.fail(EAaFileSicFtpRet_NoMemory,
                          "%s(): cannot allocate memory for temporary file name \"%s%s\"!", function,
                          destination, partSuffix);
    Part part(function, temporary, destination, xz);
    if (!part)
        return print.fail(EAaFileSicFtpRet_AccessViolation, "%s(): cannot open file \"%s\" for writing!",
                          function, temporary.c_str());
    Exchange exchange(function, node, {AAFILE_SICFTP_GET_REQ_MSG, "GET"});
    print.dbg("%s(): Getting file \"%s\" to \"%s\"", function, source, destination);
    const Result result = fetch(function, exchange, pace, source, part);
    return result ? result : part.become(destination);
}

Result get(const char* function, TAaSysComNid node, const char* source, const char* destination,
           std::optional<Compression> xz)
{
    return finish(function, download(function, node, source, destination, xz),
                  "Failed to get file \"%s\" from remote node 0x%04X to \"%s\"!", source, node, destination);
}

} // namespace

Result AaFileSicFtpGet(TAaSysComNid remoteNode, const char* srcFilePath, const char* destFilePath)
{
    print.dbg("%s() [ENTRY]: remoteNode=0x%X, src=\"%s\", dest=\"%s\"", __func__, remoteNode,
              shown(srcFilePath), shown(destFilePath));
    if (const Result result = checkPaths(__func__, "file", srcFilePath, destFilePath))
        return leave(__func__, result);
    return get(__func__, remoteNode, srcFilePath, destFilePath, std::nullopt);
}

Result AaFileSicFtpGetXzExt(TAaSysComNid remoteNode, const char* srcFilePath, const char* destFilePath,
                            u32 bufferSize, u32 xzPreset)
{
    static constexpr u32 highestPreset = 9;
    print.dbg("%s() [ENTRY]: remoteNode=0x%X, src=\"%s\", dest=\"%s\", bufferSize=%u, xzPreset=%u", __func__,
              remoteNode, shown(srcFilePath), shown(destFilePath), bufferSize, xzPreset);
    if (isEmpty(srcFilePath))
        return print.fail(EAaFileSicFtpRet_InvalidParameter, "%s(): source file path is NULL or empty",
                          __func__);
    if (isEmpty(destFilePath))
        return print.fail(EAaFileSicFtpRet_InvalidParameter,
                          "%s(): destination file path is NULL or not given", __func__);
    if (!bufferSize)
        return print.fail(EAaFileSicFtpRet_InvalidParameter,
                          "%s(): Given internal buffer size=%u for destFilePath=\"%s\" is invalid!", __func__,
                          bufferSize, destFilePath);
    if (xzPreset > highestPreset) {
        print.inf("%s(): given xzPreset is invalid! Allowed range is [0..9], used=%u", __func__, xzPreset);
        return EAaFileSicFtpRet_InvalidParameter;
    }
    return get(__func__, remoteNode, srcFilePath, destFilePath, Compression{bufferSize, xzPreset});
}

Result AaFileSicFtpGetXz(TAaSysComNid remoteNode, const char* srcFilePath, const char* destFilePath)
{
    static constexpr Compression fastest{16384, 0};
    return AaFileSicFtpGetXzExt(remoteNode, srcFilePath, destFilePath, fastest.bufferSize, fastest.preset);
}
