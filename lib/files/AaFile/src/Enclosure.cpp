#include "AaFileEnclosure.h"
#include "AaFileVolumes.h"
#include <algorithm>
#include <cerrno>
#include <climits>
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

static constexpr timespec timeOfArchives[] = {{170, 0}, {170, 0}};

bool aaFileCameWithArchive(const std::string& link)
{
    struct stat status;
    return lstat(link.c_str(), &status) != 0 || status.st_mtim.tv_sec == timeOfArchives[1].tv_sec;
}

void aaFileMarkAsArchives(const std::string& link)
{
    utimensat(AT_FDCWD, link.c_str(), timeOfArchives, AT_SYMLINK_NOFOLLOW);
}

static bool isOnPlainVolume(const std::string& place)
{
    return std::ranges::any_of(aaFileStdioMountPaths, [&](SAaFileMountPath* volume) {
        char mount[AAFILE_MOUNT_PATH_SIZE] = "";
        if (volume)
            aaFileMountPathRead(*volume, mount);
        const std::string folder = canonical(mount);
        return !folder.empty() && place.starts_with(folder);
    });
}

// With a "/" at its end. Empty when the links lead nowhere or out, or it is uncertain where.
std::string AaFileEnclosure::resolve(std::string path) const
{
    static constexpr u32 mostSteps = 256; // an archive may have very many paths that cost much time
    std::string place = folder_;
    bool isLedByArchive = false;
    size_t at = 0;
    for (u32 steps = 0; at < path.size(); ++steps) {
        if (steps == mostSteps || folder_.empty())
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
        isLedByArchive |= added_.contains(place + step) || aaFileCameWithArchive(place + step);
        if (target->starts_with('/'))
            place = '/';
        path = *target + '/' + path.substr(std::min(at, path.size()));
        at = 0;
    }
    return place.starts_with(folder_) || (!isLedByArchive && isOnPlainVolume(place)) ? place : "";
}

// Where an entry lies that replaces a link of its name. Empty when that is outside.
std::string AaFileEnclosure::placeOf(const std::string& member) const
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
    return !place.empty() && size_ < mostMemory;
}

bool AaFileEnclosure::addName(const std::string& member, const std::string& entry)
{
    const std::string place = placeOf(entry);
    return !place.empty() && add(member, linkAt(place).value_or(""));
}
