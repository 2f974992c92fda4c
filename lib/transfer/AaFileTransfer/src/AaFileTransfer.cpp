#include "AaFileTransfer.h"
#include "AaFileVolumes.h"
#include <fcntl.h>
#include <filesystem>

AaTransferFile::AaTransferFile(const char* path, const char* mode, int* error)
{
    if (!aaFileIsSpecial(path))
        stream_.reset(error ? AaFileOpenErrno(path, mode, error) : AaFileOpen(path, mode));
    else if (error)
        *error = *mode == 'r' ? ENOENT : EACCES;
}

size_t AaTransferFile::read(std::span<u8> room) const
{
    return room.empty() ? 0 : AaFileRead(room.data(), 1, room.size(), get());
}

bool AaTransferFile::write(std::span<const u8> bytes) const
{
    return bytes.empty() || AaFileWrite(bytes.data(), 1, bytes.size(), get()) == bytes.size();
}

// Who may only read a file can lock it against writers, for ever. That lock does not count.
static bool isTaken(int file)
{
    struct flock whole;
    do {
        whole = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
        if (fcntl(file, F_OFD_SETLK, &whole) == 0 || errno != EAGAIN)
            return false;
    } while (fcntl(file, F_OFD_GETLK, &whole) == 0 && whole.l_type == F_UNLCK);
    return whole.l_type == F_WRLCK;
}

AaTransferLock::AaTransferLock(const char* path)
{
    static constexpr mode_t everybody = 0666;
    if (aaFileIsEncrypted(path))
        AaTransferFile(path, "r"); // the volume's folder may come with its first stream
    AaFilePlace place;
    AaFileText native;
    if (!aaFileIsSpecial(path) && !aaFileCheckGivenPath(__func__, path, place))
        native = place.nativePath(__func__);
    if (!native) {
        errno = EACCES;
        return;
    }
    struct stat locked, named;
    file_.reset(open(native.get(), O_WRONLY | O_CREAT | O_CLOEXEC, everybody));
    // Its last owner may have renamed or removed it in the meantime.
    if (file_ && (isTaken(file_.get()) || fstat(file_.get(), &locked) || stat(native.get(), &named) ||
                  named.st_ino != locked.st_ino))
        file_.reset();
}

AaTransferLock::~AaTransferLock()
{
    struct flock whole = {};
    whole.l_type = F_UNLCK;
    if (file_) // a child forked meanwhile would keep a lock that is only closed
        fcntl(file_.get(), F_OFD_SETLK, &whole);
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

std::string aaTransferResolve(const char* path)
{
    const AaFileText native(aaTransferPathClimbs(path) ? nullptr : AaFileGetAbsPath(path));
    return native ? std::filesystem::path(native.get()).lexically_normal().string() : std::string();
}
