// An upload reads its file in chunks and sends each chunk in blocks. While blocks are sent, the file is
// closed, so that a slow peer does not keep the volume busy.
#include "Exchange.h"
#include "Pace.h"

using namespace sicftp;

namespace {

constexpr char function[] = "AaFileSicFtpPut";

class Source {
public:
    explicit Source(const char* path) : path_(path), file_(path, "r"), isEncrypted_(aaFileIsEncrypted(path))
    {
    }

    Result measure(u32& size) const
    {
        if (!file_)
            return print.fail(EAaFileSicFtpRet_FileNotFound,
                              "%s(): cannot open source file \"%s\" for reading (file does not exist)",
                              function, path_);
        const i64 bytes = AaFileGetSize(file_.get());
        if (bytes < 0)
            return print.fail(
                EAaFileSicFtpRet_FileNotFound,
                "%s(): cannot determine size of source file \"%s\"! (Perhaps non supported volume or "
                "stream type? Check syslogs above.)",
                function, path_);
        if (bytes > largestFile)
            return print.fail(EAaFileSicFtpRet_OutOfRange, "%s(): source file \"%s\" is too large!", function,
                              path_);
        size = u32(bytes);
        return EAaFileSicFtpRet_OK;
    }

    // Reads a chunk, and shortens it if the file ends earlier.
    Result read(u32 offset, std::span<u8>& chunk)
    {
        if (const Result result = file_ ? EAaFileSicFtpRet_OK : reopen(offset))
            return result;
        const size_t length = file_.read(chunk);
        if (file_.hasFailed() || (!length && !chunk.empty() && !isEncrypted_))
            return print.fail(EAaFileSicFtpRet_ReadError, "%s(): cannot read source file \"%s\"!", function,
                              path_);
        chunk = chunk.first(length);
        if (const int result = isEncrypted_ ? 0 : file_.close())
            return print.fail(EAaFileSicFtpRet_FileNotFound, "%s(): cannot close file \"%s\"! (retVal=%d)",
                              function, path_, result);
        return EAaFileSicFtpRet_OK;
    }

private:
    Result reopen(u32 offset)
    {
        if (!(file_ = AaTransferFile(path_, "r")))
            return print.fail(EAaFileSicFtpRet_FileNotFound,
                              "%s(): cannot open source file \"%s\" (file does not exist)!", function, path_);
        if (const int result = AaFileSeek(file_.get(), offset, AAFILE_SEEK_SET))
            return print.fail(EAaFileSicFtpRet_SeekError, "%s(): AaFileSeek() in \"%s\" failed! (retVal=%d)",
                              function, path_, result);
        return EAaFileSicFtpRet_OK;
    }

    const char* path_;
    AaTransferFile file_;
    bool isEncrypted_; // then the file stays open, because it can't seek
};

// Afterwards, request.offset is the end of the chunk. An empty chunk is sent as one empty block.
Result sendChunk(Exchange& exchange, const Pace& pace, PutRequest& request, std::span<const u8> chunk,
                 bool endsFile)
{
    const u32 block = pace.sizes.block;
    print.dbg("%s(): blocks=%u, block_remainder=%u, block_size=%u", function,
              u32((chunk.size() + block - 1) / block), u32(chunk.size() % block), block);
    u32 number = 0;
    do {
        request.length = u32(std::min<size_t>(block, chunk.size()));
        request.last = endsFile && request.length == chunk.size();
        print.dbg("%s(): Put block#%u, block_size=%u (bytes_written=%u)", function, ++number, request.length,
                  request.offset);
        PutResponse response;
        if (const Result result = exchange.ask(request, response, chunk.first(request.length),
                                               block - request.length + padding))
            return result;
        if (!request.last)
            pace.pause();
        request.offset += request.length;
        chunk = chunk.subspan(request.length);
    } while (!chunk.empty());
    return EAaFileSicFtpRet_OK;
}

Result upload(TAaSysComNid node, const char* path, const char* destination)
{
    if (node == AaSysComGetOwnNid() && std::strcmp(path, destination) == 0)
        return print.fail(
            EAaFileSicFtpRet_FileAlreadyExists,
            "%s(): It is not allowed to copy a file to itself! (src=\"%s\", dest=\"%s\", node=0x%X)",
            function, path, destination, node);
    Pace pace(function, "Put", "qox.service.aafile.sicftp.client.put.delay");
    Sizes& sizes = pace.sizes;
    if (sizes.chunk < sizes.block) {
        print.dbg("%s(): maximum size of blocks (SIC transfer) is larger than maximum size of file read "
                  "chunks (%u > %u). This misdesign will be corrected now",
                  function, sizes.block, sizes.chunk);
        sizes.block = sizes.chunk;
    }
    print.dbg("%s(): assigned chunk_max_size=%u, block_max_size=%u", function, sizes.chunk, sizes.block);

    Source source(path);
    PutRequest request{destination};
    if (const Result result = source.measure(request.filesize))
        return result;
    const u32 size = request.filesize, room = std::min(size, sizes.chunk);
    print.dbg("%s(): filesize=%u chunks=%u chunk_size=%u chunk_remainder=%u", function, size,
              size ? (size - 1) / sizes.chunk + 1 : 1, room, size % sizes.chunk);
    const std::unique_ptr<u8[]> buffer(new (std::nothrow) u8[room]);
    if (!buffer)
        return print.fail(EAaFileSicFtpRet_NoMemory,
                          "%s(): cannot allocate %u bytes for transfer buffer (perhaps memory exhausted).",
                          function, room);

    Exchange exchange(function, node, {AAFILE_SICFTP_PUT_REQ_MSG, "PUT"});
    print.dbg("%s(): Putting file \"%s\" to \"%s\"", function, path, destination);
    for (u32 number = 1; !request.last; ++number) {
        const u32 rest = size - request.offset, planned = std::min(room, rest);
        std::span chunk(buffer.get(), planned);
        if (const Result result = source.read(request.offset, chunk))
            return result;
        print.dbg("%s(): Put chunk#%u, chunk_size=%u", function, number, u32(chunk.size()));
        if (const Result result =
                sendChunk(exchange, pace, request, chunk, planned == rest || chunk.size() < planned))
            return result;
    }
    return EAaFileSicFtpRet_OK;
}

} // namespace

Result AaFileSicFtpPut(TAaSysComNid remoteNode, const char* srcFilePath, const char* destFilePath)
{
    print.dbg("%s() [ENTRY]: remoteNode=0x%X, src=\"%s\", dest=\"%s\"", __func__, remoteNode,
              shown(srcFilePath), shown(destFilePath));
    if (const Result result = checkPaths(__func__, "file", srcFilePath, destFilePath))
        return leave(__func__, result);
    return finish(__func__, upload(remoteNode, srcFilePath, destFilePath),
                  "Failed to put file \"%s\" to remote node 0x%04X as \"%s\"!", srcFilePath, remoteNode,
                  destFilePath);
}
