#include "AaFileEnclosure.h"
#include "AaBase.h"
#include <algorithm>
#include <vector>

AaFileEnclosure::AaFileEnclosure(const Path& folder)
{
    std::error_code unread;
    folder_ = std::filesystem::weakly_canonical(folder, unread); // "/safe/" may come with its first file
    if (!folder_.has_filename())
        folder_ = folder_.parent_path();
}

// Empty when there is none.
static std::filesystem::path formerLink(const std::filesystem::path& place)
{
    std::error_code noLink;
    return std::filesystem::read_symlink(place, noLink);
}

// Empty when the links lead nowhere, or one is new.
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
        } else if (const auto added = added_.find(place / step); added != added_.end()) {
            if (added->second)
                return {};
            place /= step;
        } else if (const Path target = formerLink(place / step); target.empty()) {
            place /= step;
        } else if (++links > mostLinks) {
            return {};
        } else {
            prepend(target);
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

bool AaFileEnclosure::add(const Path& member, bool isLink)
{
    const Path place = placeOf(member);
    if (isLink || added_.contains(place) || !formerLink(place).empty())
        added_[place] = isLink;
    return isInside(place);
}

bool AaFileEnclosure::addName(const Path& member, const Path& entry)
{
    return isInside(placeOf(entry)) && add(member, true);
}
