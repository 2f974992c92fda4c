#include "AaFileWriteLock.h"
#include "AaShm.h"
#include <fcntl.h>
#include <filesystem>

static constexpr char objectName[] = "AAFILE_WRITERS";

// Returns false if another process or thread has the lock. command is F_OFD_SETLK, F_OFD_SETLKW, or
// F_OFD_GETLK, which takes nothing.
static bool take(const AaDescriptor& places, std::string_view path, short type, int command)
{
    struct flock range = {};
    range.l_type = type;
    range.l_start = off_t(std::hash<std::string_view>()(path) >> 2);
    range.l_len = 1;
    if (TEMP_FAILURE_RETRY(fcntl(places.get(), command, &range)))
        return errno != EAGAIN;
    return command != F_OFD_GETLK || range.l_type == F_UNLCK;
}

AaFileWriteLock::AaFileWriteLock(const std::string& file, bool waits) : places_(CreateShmObj(objectName, 0))
{
    std::error_code unread;
    const std::filesystem::path path = std::filesystem::weakly_canonical(file, unread);
    // A path that is too long has no canonical form.
    if (!take(places_, unread ? file : path.native(), F_WRLCK, waits ? F_OFD_SETLKW : F_OFD_SETLK))
        places_.reset();
}

AaFileWriteLock::~AaFileWriteLock()
{
    struct flock all = {};
    all.l_type = F_UNLCK;
    if (places_) // otherwise, a child forked meanwhile would keep the lock
        fcntl(places_.get(), F_OFD_SETLK, &all);
}

// The folders above are locked for reading, so that other archives can be unpacked next to this one. An
// archive for "/" takes no lock.
AaFileUnpacking::AaFileUnpacking(const std::string& folder)
{
    places_.reset(CreateShmObj(objectName, 0));
    std::error_code unread;
    const std::string path = std::filesystem::weakly_canonical(folder, unread) / "";
    for (size_t end = path.find('/', 1); end < path.size(); end = path.find('/', end + 1))
        take(places_, std::string_view(path).substr(0, end), end + 1 == path.size() ? F_WRLCK : F_RDLCK,
             F_OFD_SETLKW);
}

bool aaFileIsBeingUnpacked(std::string_view folder)
{
    const AaDescriptor places(CreateShmObj(objectName, 0));
    while (!(folder = folder.substr(0, folder.rfind('/'))).empty())
        if (!take(places, folder, F_RDLCK, F_OFD_GETLK))
            return true;
    return false;
}
