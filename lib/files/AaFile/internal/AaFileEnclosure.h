// The folder that an archive is unpacked into. One archive can bring a link, and the next one a member below
// it. So the links of archives are marked, and no member may leave the folder through one. Links that were
// made on the node are followed, wherever they lead.
#pragma once
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

// The mark is the link's modification time, which renaming and most copies keep.
bool aaFileIsLinkOfArchive(const std::string& path);
void aaFileMarkLinkOfArchive(const std::string& link);

class AaFileEnclosure {
public:
    // Takes a native path. An archive's links are marked only after it has been unpacked. Until then, all
    // links below its folder count as its own for a peer.
    explicit AaFileEnclosure(const std::string& folder, bool isForPeer = false);

    // Whether a file with this path, relative to the folder, may be written.
    bool holds(const std::string& relative) const { return !resolve(relative).empty(); }

    // Call these for each member of an archive before tar unpacks it. They return whether tar may unpack it.
    // For a symbolic link, target is not empty.
    bool add(const std::string& member, const std::string& target = "");
    bool addHardLink(const std::string& member, const std::string& entry);
    // Removes the links of earlier archives that members replace, so that tar can't follow them.
    bool removeReplaced() const;

private:
    std::optional<std::string> linkAt(const std::string& place) const;
    std::string resolve(std::string path) const;
    std::string placeOf(const std::string& member) const;

    std::string folder_; // ends with "/"
    bool isForPeer_;
    // The targets of the archive's links, by their paths. No target means that something else was in the
    // link's place before and may stay there.
    std::map<std::string, std::optional<std::string>> added_;
    std::vector<std::string> replaced_;
    mutable std::set<std::string> followed_; // links that some path has led through
    size_t size_ = 0; // of the texts in added_
};
