#include "AaFileEnclosure.h"
#include "AaBase.h"
#include <algorithm>
#include <fcntl.h>
#include <unistd.h>
#include <vector>

AaFileEnclosure::AaFileEnclosure(const Path& folder)
{
    std::error_code unread;
    folder_ = std::filesystem::weakly_canonical(folder, unread); // "/safe/" may come with its first file
    if (!folder_.has_filename())
        folder_ = folder_.parent_path();
}

// Empty when there is no link.
std::optional<AaFileEnclosure::Path> AaFileEnclosure::linkAt(const Path& place) const
{
    std::error_code noLink;
    const auto added = added_.find(place);
    return added == added_.end() ? std::filesystem::read_symlink(place, noLink) : added->second;
}

// Empty when the links lead nowhere, or it is uncertain where.
AaFileEnclosure::Path AaFileEnclosure::resolve(const Path& relative) const
{
    static constexpr u32 mostLinks = 40; // as the kernel
    Path place = folder_;
    std::vector<Path> left;
    const auto prepend = [&left](const Path& path) {
        const std::vector<Path> steps(path.begin(), path.end());
        left.insert(left.end(), steps.rbegin(), steps.rend());
    };
    prepend(relative);
    for (u32 links = 0; !left.empty();) {
        const Path step = std::move(left.back());
        left.pop_back();
        if (step.empty() || step == ".")
            continue;
        if (step == "..") {
            place = place.parent_path();
        } else if (step.is_absolute()) {
            place = step;
        } else if (const std::optional target = linkAt(place / step); !target) {
            return {};
        } else if (target->empty()) {
            place /= step;
        } else if (++links > mostLinks) {
            return {};
        } else {
            prepend(*target);
        }
    }
    return place;
}

// Where an entry lies that replaces a link of its name. Empty for a name that climbs.
AaFileEnclosure::Path AaFileEnclosure::placeOf(const Path& member) const
{
    if (std::ranges::find(member, "..") != member.end())
        return {};
    const Path relative = member.relative_path();
    const Path name = relative.has_filename() ? relative : relative.parent_path(); // "folder/"
    const Path folder = resolve(name.parent_path());
    return folder.empty() ? folder : folder / name.filename();
}

bool AaFileEnclosure::isInside(const Path& place) const
{
    return !place.empty() && !folder_.empty() && std::ranges::mismatch(folder_, place).in1 == folder_.end();
}

static bool canChange(const std::filesystem::path& folder)
{
    return faccessat(AT_FDCWD, folder.c_str(), W_OK, AT_EACCESS) == 0;
}

bool AaFileEnclosure::add(const Path& member, const std::optional<Path>& target)
{
    const Path place = placeOf(member);
    const std::optional former = linkAt(place);
    std::error_code unread;
    const auto isFree = [&] { return !added_.contains(place) && !exists(symlink_status(place, unread)); };
    if (!target && former != Path())
        added_[place] = canChange(place.parent_path()) ? std::optional(Path()) : std::nullopt;
    else if (target)
        added_[place] = isFree() || (former == target && !target->empty()) ? target : std::nullopt;
    return isInside(place);
}

bool AaFileEnclosure::addName(const Path& member, const Path& entry)
{
    const Path place = placeOf(entry);
    return isInside(place) && add(member, linkAt(place).value_or(Path()));
}
