#include "AaFileTransfer.h"
#include "AaFileStreams.h"
#include <sys/stat.h>

AaTransferFile::AaTransferFile(const char* path, const char* mode, int* error)
{
    if (!aaTransferIsSpecial(path))
        stream_.reset(error ? AaFileOpenErrno(path, mode, error) : AaFileOpen(path, mode));
    else if (error)
        *error = *mode == 'r' ? ENOENT : EACCES;
}

size_t AaTransferFile::read(std::span<u8> room) const
{
    return room.empty() ? 0 : AaFileRead(room.data(), 1, room.size(), get());
}

bool AaTransferFile::hasFailed() const
{
    return stream_->filePtr && ferror(stream_->filePtr);
}

bool AaTransferFile::write(std::span<const u8> bytes) const
{
    return bytes.empty() || AaFileWrite(bytes.data(), 1, bytes.size(), get()) == bytes.size();
}

bool aaTransferPathClimbs(std::string_view path)
{
    for (size_t begin = 0, end; begin < path.size(); begin = end + 1) {
        end = std::min(path.find_first_of("/\\", begin), path.size());
        if (path.substr(begin, end - begin) == "..")
            return true;
    }
    return false;
}

bool aaTransferIsSpecial(const char* path)
{
    AaFilePlace place;
    struct stat status;
    return *path && aaFileParsePrefix(path, place) &&
           stat((std::string(place.mountPath) + aaFileSkipSlashes(place.relative)).c_str(), &status) == 0 &&
           !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode);
}

bool aaTransferIsEncrypted(const char* path)
{
    AaFilePlace place;
    return *path && aaFileParsePrefix(path, place) && place.volume == EAaFileVolume_Safe;
}
