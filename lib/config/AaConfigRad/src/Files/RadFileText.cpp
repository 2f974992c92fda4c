#include "AaConfigRadFileText.h"
#include "AaFileHelpers.h"
#include <cerrno>

RadFile::RadFile(const char* path) : error_(ENOENT)
{
    if (path && !aaFileIsSpecial(path)) // opening a FIFO would block every process at its start
        stream_ = AaFileOpenErrno(path, "r", &error_);
    if (stream_)
        size_ = AaFileGetSize(stream_);
}

RadFile::~RadFile()
{
    if (stream_)
        AaFileClose(stream_);
}

bool RadFile::next()
{
    if (!stream_ || !aaConfigRadReadLine(line_, sizeof line_, stream_))
        return false;
    kind_ = aaConfigRadParseLine(line_, &index_, &value_, &domain_);
    return true;
}

bool RadFile::wasReadWhole() const
{
    return size_ >= 0 && AaFileTell(stream_) >= size_;
}

bool RadFile::hasReadError() const
{
    return aaFileHasFailed(stream_);
}
