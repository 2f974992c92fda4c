#include "AaFileTransfer.h"
#include "AaFileEnclosure.h"
#include "AaFileVolumes.h"
#include <filesystem>

AaTransferFile::AaTransferFile(const char* path, const char* mode, int* error)
{
    const auto isRefused = [path] { return servesPeers && aaTransferLeavesVolume(path); };
    if (!aaFileIsSpecial(path) && !isRefused())
        stream_.reset(error ? AaFileOpenErrno(path, mode, error) : AaFileOpen(path, mode));
    else if (error)
        *error = *mode == 'r' ? ENOENT : EACCES;
    if (stream_ && isRefused()) // the link has just replaced the file
        stream_.reset();
}

size_t AaTransferFile::read(std::span<u8> room) const
{
    return room.empty() ? 0 : AaFileRead(room.data(), 1, room.size(), get());
}

bool AaTransferFile::write(std::span<const u8> bytes) const
{
    return bytes.empty() || AaFileWrite(bytes.data(), 1, bytes.size(), get()) == bytes.size();
}

bool aaTransferLeavesVolume(const std::string& path)
{
    for (size_t begin = 0, end; begin < path.size(); begin = end + 1) {
        end = std::min(path.find_first_of("/\\", begin), path.size());
        if (path.compare(begin, end - begin, "..") == 0)
            return true;
    }
    AaFilePlace place;
    return !path.empty() && aaFileParsePrefix(path.c_str(), place) &&
           !AaFileEnclosure(place.mountPath, true).holds(place.relative);
}

std::string aaTransferResolve(const char* path)
{
    const AaFileText native(aaTransferLeavesVolume(path) ? nullptr : AaFileGetAbsPath(path));
    return native ? std::filesystem::path(native.get()).lexically_normal().string() : std::string();
}
