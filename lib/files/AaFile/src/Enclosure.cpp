#include "AaFileEnclosure.h"
#include "AaBase.h"
#include "AaFileWriteLock.h"
#include <algorithm>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

static constexpr timespec timeOfArchives[] = {{170, 0}, {170, 0}};

bool aaFileIsLinkOfArchive(const std::string& path)
{
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode) &&
           status.st_mtim.tv_sec == timeOfArchives[1].tv_sec;
}

void aaFileMarkLinkOfArchive(const std::string& link)
{
    utimensat(AT_FDCWD, link.c_str(), timeOfArchives, AT_SYMLINK_NOFOLLOW);
}

// If the folder can't be read, folder_ is empty, and no path may be written.
AaFileEnclosure::AaFileEnclosure(const std::string& folder, bool isForPeer) : isForPeer_(isForPeer)
{
    std::error_code unread;
    folder_ = std::filesystem::weakly_canonical(folder, unread) / ""; // weakly: the folder may not exist yet
}

// Returns the target of the link at this place, or an empty text if there is no link. Returns nothing if this
// is unknown, for example because the path is too long for readlink; tar can reach it nevertheless.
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

// Returns where the path leads, with a "/" at its end. Returns an empty text if a link of an archive leads
// out of the folder, or if it is unknown where the links lead.
std::string AaFileEnclosure::resolve(std::string path) const
{
    static constexpr u32 mostSteps = 256; // a hostile archive could contain very many slow paths
    std::string place = folder_;
    bool isLedByArchive = false, isLedByNew = false;
    size_t at = 0;
    for (u32 steps = 0; at < path.size(); ++steps) {
        if (steps == mostSteps || folder_.empty())
            return {};
        const size_t end = std::min(path.find('/', at), path.size());
        const std::string step = path.substr(at, end - at);
        at = end + 1;
        if (step.empty() || step == ".")
            continue;
        if (step == ".." && isLedByNew) // this archive may have put a folder in the link's place
            return {};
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
        isLedByNew |= added_.contains(place + step);
        // The mark is read last, because the unpacking may end meanwhile.
        isLedByArchive |=
            isLedByNew || (isForPeer_ && aaFileIsBeingUnpacked(place)) || aaFileIsLinkOfArchive(place + step);
        followed_.insert(place + step);
        if (target->starts_with('/'))
            place = '/';
        path = *target + '/' + path.substr(std::min(at, path.size()));
        at = 0;
    }
    return isLedByArchive && !place.starts_with(folder_) ? "" : place;
}

// Returns the path of a new entry, which replaces a link of that name. Returns an empty text if it may not be
// unpacked.
std::string AaFileEnclosure::placeOf(const std::string& member) const
{
    if (('/' + member + '/').find("/../") != member.npos)
        return {};
    const std::string name = member.substr(0, member.find_last_not_of('/') + 1); // without a "/" at its end
    const size_t begin = name.rfind('/') + 1;
    const std::string folder = resolve(name.substr(0, begin));
    return folder.empty() ? folder : folder + name.substr(begin);
}

bool AaFileEnclosure::add(const std::string& member, const std::string& target)
{
    static constexpr size_t mostMemory = 64 << 20; // a small archive can hold millions of links
    const std::string place = placeOf(member);
    const std::optional former = linkAt(place);
    const bool isKnown = added_.contains(place);
    if (target.empty() && (isKnown || former == ""))
        return !place.empty();
    if (target.empty() && followed_.contains(place)) {
        added_[place] = former; // the members before need it, so only tar replaces it
    } else if (target.empty()) {
        replaced_.push_back(place);
        added_[place] = "";
    } else {
        std::error_code missing;
        const auto below = added_.lower_bound(place + '/');
        const bool isFree =
            !isKnown && !(below != added_.end() && below->first.starts_with(place + '/')) &&
            std::filesystem::symlink_status(place, missing).type() == std::filesystem::file_type::not_found;
        added_[place] = former == target || isFree ? std::optional(target) : std::nullopt;
    }
    size_ += sizeof *added_.begin() + place.size() + target.size();
    return !place.empty() && size_ < mostMemory;
}

bool AaFileEnclosure::addHardLink(const std::string& member, const std::string& entry)
{
    const std::string place = placeOf(entry);
    const std::optional target = linkAt(place);
    return !place.empty() && target && add(member, *target);
}

bool AaFileEnclosure::removeReplaced() const
{
    return std::ranges::all_of(replaced_, [](const auto& place) { return unlink(place.c_str()) == 0; });
}
