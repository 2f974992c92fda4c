#include "AaFileWriteLock.h"
#include "AaShm.h"
#include <fcntl.h>
#include <filesystem>

static constexpr char objectName[] = "AAFILE_WRITERS";

bool AaFileWriteLock::take(std::string_view path, short type, int command)
{
    struct flock range = {};
    range.l_type = type;
    range.l_start = off_t(std::hash<std::string_view>()(path) >> 2);
    range.l_len = 1;
    return TEMP_FAILURE_RETRY(fcntl(places_.get(), command, &range)) == 0 || errno != EAGAIN;
}

AaFileWriteLock::AaFileWriteLock(const std::string& file, bool waits) : places_(CreateShmObj(objectName, 0))
{
    std::error_code unread;
    const std::filesystem::path path = std::filesystem::weakly_canonical(file, unread);
    // A path that is too long has no canonical form.
    if (!take(unread ? file : path.native(), F_WRLCK, waits ? F_OFD_SETLKW : F_OFD_SETLK))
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
        take(std::string_view(path).substr(0, end), end + 1 == path.size() ? F_WRLCK : F_RDLCK, F_OFD_SETLKW);
}
