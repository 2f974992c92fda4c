// The folder that an archive is unpacked into, and the links that lead out of it. One archive can bring a
// link, and the next a member below it.
#pragma once
#include <filesystem>
#include <map>

class AaFileEnclosure {
public:
    explicit AaFileEnclosure(const std::filesystem::path& folder); // a native one

    // Whether the path, relative to the folder, still lies in it when all links are resolved, the last one
    // too.
    bool holds(const std::filesystem::path& relative) const { return isInside(resolve(relative)); }
    // Whether a new entry lies in it. Nothing that follows may lie below a new link: should it fail, a former
    // one is still there.
    bool add(const std::filesystem::path& member, bool isLink);
    // The same for one more name of an entry.
    bool addName(const std::filesystem::path& member, const std::filesystem::path& entry);

private:
    using Path = std::filesystem::path;
    Path resolve(const Path& relative) const;
    Path placeOf(const Path& member) const;
    bool isInside(const Path& place) const;

    Path folder_;
    std::map<Path, bool> added_; // links, and with false what replaces one
};
