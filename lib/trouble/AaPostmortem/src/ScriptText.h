// The text of the two backup scripts. All paths are quoted, because any process can add items.
#pragma once
#include "Backup.h"
#include <set>

namespace aaPostmortem {

std::string withoutLastSlash(std::string path);

// Runs the main script with a time limit. Returns its exit status.
std::string guardingScript(const std::string& mainScript, u32 seconds, bool removeMainScript);

// Contains one block for each item. Exits with 1 if an item could not be written.
class MainScript {
public:
    MainScript(const std::string& backupDirectory, u16 node, bool isTimed);
    void add(const std::string& item, bool isDirectory);
    u32 blocks() const { return blocks_; }
    std::string text() const;

private:
    const std::string nodeFolder_; // quoted
    const u16 node_;
    const bool isTimed_;
    std::string body_;
    std::multiset<std::string> targets_;
    u32 blocks_ = 0;
};

} // namespace aaPostmortem
