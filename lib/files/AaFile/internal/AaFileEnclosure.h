// The folder that an archive is unpacked into, and the links that lead out of it. One archive can bring a
// link, and the next a member below it, so the links of archives are marked and lead nothing out. A link that
// was made on the node may lead to another of its volumes.
#pragma once
#include <map>
#include <optional>
#include <string>

// The mark is the link's time, which renaming and most copies keep.
bool aaFileCameWithArchive(const std::string& link);
void aaFileMarkAsArchives(const std::string& link);

class AaFileEnclosure {
public:
    explicit AaFileEnclosure(const std::string& folder); // a native one

    // Whether the path, relative to the folder, still lies in it when all links are resolved, the last one
    // too.
    bool holds(const std::string& relative) const { return !resolve(relative).empty(); }
    // Whether a new entry lies in it: a link with its target, or what replaces whatever is there. Below a
    // link that meets something else in its place nothing may follow, because it may fail and leave that.
    bool add(const std::string& member, const std::optional<std::string>& target = {});
    // The same for one more name of an entry.
    bool addName(const std::string& member, const std::string& entry);

private:
    std::optional<std::string> linkAt(const std::string& place) const;
    std::string resolve(std::string path) const;
    std::string placeOf(const std::string& member) const;

    std::string folder_; // ends with "/"
    // Links by their place; empty for what replaces one, none where that is uncertain.
    std::map<std::string, std::optional<std::string>> added_;
    size_t size_ = 0; // in memory
};
