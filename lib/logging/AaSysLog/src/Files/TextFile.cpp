/*
 * Collects text in pending_ and passes it on in larger pieces to the one output that the
 * constructor opened. isGood_ joins all steps: after the first failure nothing more is written,
 * and close reports the result for the whole file.
 */
#include "TextFile.h"
#include "AaFileTraces.h"
#include "AaSysLogFiles.h"
#include "Lines/SyslogLines.h"
#include <utility>
#include <zlib.h>

zipFile CSyslogCompress_zipOpenSingle(const char* path, const char* suffix)
{
    zipFile archive = path && suffix ? AaZipOpen(path, aaSysLog::Zip::create) : nullptr;
    if (!archive)
        return nullptr;
    const std::string name = aaSysLog::baseName(path);
    // For /ram/runtime.zip and the suffix .log the entry is runtime.log.
    const std::string entry = name.substr(0, name.rfind('.')) + suffix;
    if (AaZipOpenNewFileInZip(archive, entry.c_str(), Z_DEFLATED, Z_DEFAULT_COMPRESSION) == 0)
        return archive;
    AaZipClose(archive);
    return nullptr;
}

namespace aaSysLog {

TextFile::Type TextFile::typeOf(const std::string& path)
{
    return contains(path, ".zip") ? zip : contains(path, ".xz") ? xz : plain;
}

TextFile::TextFile(const std::string& path, Type type)
{
    if (type == zip)
        zip_ = CSyslogCompress_zipOpenSingle(path.c_str(), ".log");
    else if (type == xz)
        xz_ = AaFileXzOpenExt(path.c_str(), "w", largeXzBuffer, fastXz);
    else if ((plain_ = AaFileOpen(path.c_str(), "w")))
        aaFileLeaveUntraced(plain_);
    isGood_ = zip_ || xz_ || plain_;
}

bool TextFile::write(std::string_view text)
{
    constexpr size_t piece = 65536;
    pending_ += text;
    if (pending_.size() >= piece)
        flush();
    return isGood_;
}

bool TextFile::writeLines(std::string_view block, u32 maximumSize)
{
    SyslogLines lines(block.data(), block.size());
    // write is the loop's step, so a line is added only after it has passed the size check. With
    // 90 bytes written and a maximum of 100, a line of 10 still fits and one of 11 ends the loop.
    // The sum is 64 bits wide so that it cannot wrap.
    for (std::string_view line; lines.next(line); write(line))
        if (u64(bytesWritten()) + line.size() > maximumSize)
            return false;
    return true;
}

bool TextFile::flush()
{
    if (const u32 size = u32(pending_.size()); isGood_ && size != 0) {
        isGood_ = zip_  ? AaZipWrite(zip_, pending_.data(), size) == 0
                  : xz_ ? AaFileXzWrite(pending_.data(), size, xz_) == size
                        : AaFileWrite(pending_.data(), 1, size, plain_) == size && AaFileFlush(plain_) == 0;
        bytesWritten_ += isGood_ ? size : 0;
    }
    // Text that could not be written is dropped too, so pending_ does not grow after a failure.
    pending_.clear();
    return isGood_;
}

bool TextFile::close()
{
    flush();
    if (zip_) {
        // The entry must be finished before its archive. Using &= runs each close even after an
        // earlier failure, so no handle stays open.
        isGood_ &= AaZipCloseFileInZip(zip_) == 0;
        isGood_ &= AaZipClose(std::exchange(zip_, nullptr)) == 0;
    }
    if (xz_)
        isGood_ &= AaFileXzClose(std::exchange(xz_, nullptr)) == 0;
    if (plain_)
        isGood_ &= AaFileClose(std::exchange(plain_, nullptr)) == 0;
    return std::exchange(isGood_, false);
}

} // namespace aaSysLog
