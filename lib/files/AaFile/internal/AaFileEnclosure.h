// The folder that an archive is unpacked into, and the links that lead out of it. One archive can bring a
// link, and the next a member below it.
#pragma once
#include <filesystem>
#include <map>
#include <optional>

class AaFileEnclosure {
public:
    explicit AaFileEnclosure(const std::filesystem::path& folder); // a native one

    // Whether the path, relative to the folder, still lies in it when all links are resolved, the last one
    // too.
    bool holds(const std::filesystem::path& relative) const { return isInside(resolve(relative)); }
    // Whether a new entry lies in it: a link with its target, or what replaces whatever is there. Below a
    // link that meets something else in its place nothing may follow, because it may fail and leave that.
    bool add(const std::filesystem::path& member, const std::optional<std::filesystem::path>& target = {});
    // The same for one more name of an entry.
    bool addName(const std::filesystem::path& member, const std::filesystem::path& entry);

private:
    using Path = std::filesystem::path;
    std::optional<Path> linkAt(const Path& place) const;
    Path resolve(const Path& relative) const;
    Path placeOf(const Path& member) const;
    bool isInside(const Path& place) const;

    Path folder_;
    std::map<Path, std::optional<Path>>
        added_; // links; empty for what replaces one, none where that is uncertain
};
