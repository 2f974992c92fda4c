#include "AaFileEnclosure.h"
#include "AaFileVolumes.h"
#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

// With a "/" at its end; empty when it can't be read.
static std::string canonical(const std::string& folder)
{
    std::error_code unread;
    std::string path = std::filesystem::weakly_canonical(folder, unread); // "/safe/" may not be there yet
    if (!path.empty() && !path.ends_with('/'))
        path += '/';
    return path;
}

AaFileEnclosure::AaFileEnclosure(const std::string& folder) : folder_(canonical(folder)) {}

// Empty when there is no link, nothing when that is uncertain: tar reaches paths that are too long for us.
std::optional<std::string> AaFileEnclosure::linkAt(const std::string& place) const
{
    if (const auto added = added_.find(place); added != added_.end())
        return added->second;
    char target[PATH_MAX];
    const ssize_t length = readlink(place.c_str(), target, sizeof target);
    if (length >= 0)
        return std::string(target, size_t(length));
    return errno == ENOENT || errno == ENOTDIR || errno == EINVAL ? std::optional("") : std::nullopt;
}

// tar gives a link the time of its member, which is not the time of the link's last change.
static bool cameWithArchive(const std::string& link)
{
    struct stat status;
    return lstat(link.c_str(), &status) != 0 || status.st_mtim.tv_sec != status.st_ctim.tv_sec ||
           status.st_mtim.tv_nsec != status.st_ctim.tv_nsec;
}

// The folder on a plain volume that a link leads to without further links, with a "/" at its end; else empty.
static std::string volumeFolder(const std::string& target)
{
    const std::string folder = target.ends_with('/') ? target : target + '/', real = canonical(target);
    for (SAaFileMountPath* volume : aaFileStdioMountPaths) {
        char mount[AAFILE_MOUNT_PATH_SIZE] = "";
        if (volume)
            aaFileMountPathRead(*volume, mount);
        if (*mount && folder.starts_with(mount) && real == canonical(mount) + folder.substr(strlen(mount)))
            return real;
    }
    return {};
}

bool AaFileEnclosure::isInside(const std::string& place) const
{
    return !folder_.empty() &&
           (place.starts_with(folder_) || std::ranges::any_of(linkedFolders_, [&](const std::string& folder) {
                return place.starts_with(folder);
            }));
}

// With a "/" at its end. Empty when the links lead nowhere, or it is uncertain where.
std::string AaFileEnclosure::resolve(std::string path)
{
    static constexpr u32 mostSteps = 256; // an archive may have very many paths that cost much time
    std::string place = folder_;
    size_t at = 0;
    for (u32 steps = 0; at < path.size(); ++steps) {
        if (steps == mostSteps)
            return {};
        const size_t end = std::min(path.find('/', at), path.size());
        const std::string step = path.substr(at, end - at);
        at = end + 1;
        if (step.empty() || step == ".")
            continue;
        if (step == "..") {
            place.resize(place.find_last_of('/', place.size() - 2) + 1);
            continue;
        }
        const std::optional target = linkAt(place + step);
        if (!target)
            return {};
        if (target->empty()) {
            place += step + '/';
            continue;
        }
        if (!added_.contains(place + step) && !cameWithArchive(place + step))
            if (const std::string folder = volumeFolder(*target); !folder.empty())
                linkedFolders_.insert(folder);
        if (target->starts_with('/'))
            place = '/';
        path = *target + '/' + path.substr(std::min(at, path.size()));
        at = 0;
    }
    return place;
}

// Where an entry lies that replaces a link of its name. Empty for a name that climbs.
std::string AaFileEnclosure::placeOf(const std::string& member)
{
    if (('/' + member + '/').find("/../") != member.npos)
        return {};
    const std::string name = member.substr(0, member.find_last_not_of('/') + 1); // "folder/"
    const size_t begin = name.rfind('/') + 1;
    const std::string folder = resolve(name.substr(0, begin));
    return folder.empty() ? folder : folder + name.substr(begin);
}

static bool exists(const std::string& path)
{
    struct stat status;
    return lstat(path.c_str(), &status) == 0;
}

// One that does not exist yet comes with the archive.
static bool canChange(const std::string& folder)
{
    return faccessat(AT_FDCWD, folder.c_str(), W_OK, AT_EACCESS) == 0 || errno == ENOENT;
}

bool AaFileEnclosure::add(const std::string& member, const std::optional<std::string>& target)
{
    static constexpr size_t mostMemory = 64 << 20; // a small archive can hold millions of links
    const std::string place = placeOf(member);
    const std::optional former = linkAt(place);
    // Where the link has to stay, a folder's mode would go to what it leads to.
    if (!target && former != "" && !canChange(place.substr(0, place.rfind('/') + 1)))
        return false;
    if (target || former != "") {
        const bool isCertain =
            !target || (!added_.contains(place) && !exists(place)) || (former == target && !target->empty());
        added_[place] = isCertain ? std::optional(target.value_or("")) : std::nullopt;
        size_ += sizeof *added_.begin() + place.size() + target.value_or("").size();
    }
    return isInside(place) && size_ < mostMemory;
}

bool AaFileEnclosure::addName(const std::string& member, const std::string& entry)
{
    const std::string place = placeOf(entry);
    return isInside(place) && add(member, linkAt(place).value_or(""));
}
