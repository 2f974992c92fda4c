// The folder that an archive is unpacked into, and the links that lead out of it. One archive can bring a
// link, and the next a member below it.
#pragma once
#include "AaDescriptor.h"
#include <map>
#include <optional>
#include <string>

// Others wait for their turn at the same file or folder. It is kept in the node's shared memory, as a stranger
// could lock a file that he can only read.
class AaFileTurn {
public:
    // A program that has this open keeps the others waiting even when its caller was killed.
    int held() const { return places_.get(); }

protected:
    AaFileTurn();
    ~AaFileTurn();
    AaFileTurn(const AaFileTurn&) = delete;
    bool take(std::string_view path, bool alone, int command);

private:
    AaDescriptor places_; // a byte for each path
};

// Held while an archive is written: two programs would mix theirs in one file.
struct AaFilePacking : AaFileTurn {
    explicit AaFilePacking(const std::string& archive); // a native one
};

// Held from the first look at an archive until it is unpacked: another one that is unpacked into the same
// folder, one below or one above would bring links meanwhile.
struct AaFileUnpacking : AaFileTurn {
    explicit AaFileUnpacking(const std::string& folder); // a native one
};

class AaFileEnclosure {
public:
    explicit AaFileEnclosure(const std::string& folder); // a native one

    // Whether the path, relative to the folder, still lies in it when all links are resolved, the last one
    // too.
    bool holds(const std::string& relative) const { return isInside(resolve(relative)); }
    // Whether a new entry lies in it: a link with its target, or what replaces whatever is there. Below a
    // link that meets something else in its place nothing may follow, because it may fail and leave that.
    bool add(const std::string& member, const std::optional<std::string>& target = {});
    // The same for one more name of an entry.
    bool addName(const std::string& member, const std::string& entry);

private:
    std::optional<std::string> linkAt(const std::string& place) const;
    std::string resolve(std::string path) const;
    std::string placeOf(const std::string& member) const;
    bool isInside(const std::string& place) const { return !folder_.empty() && place.starts_with(folder_); }

    std::string folder_; // ends with "/"
    // Links by their place; empty for what replaces one, none where that is uncertain.
    std::map<std::string, std::optional<std::string>> added_;
    size_t size_ = 0; // in memory
};
