// Where the numbered archives lie, how many are kept, and which number is next.
#pragma once
#include "Files/FileSteps.h"
#include "PathType.h"

namespace aaSysLog {

constexpr char archivePrefix[] = "AaSysLog_", metaPrefix[] = "SystemMeta_";

// The highest number among the files of a folder that have one of the two prefixes; 0 when there is none.
u32 findLastIdInPath(const std::string& folder, const char* prefix);
// The twin of a folder on the standby side; empty when it is not there.
std::string standbyOf(const std::string& folder);
// Counts, in the folder, the starts that have tried to pack it: what cannot be done is not tried for ever.
constexpr char triesName[] = "tries";
bool isTriedOften(const std::string& folder);

class ArchiveFolder {
public:
    explicit ArchiveFolder(const std::string& logFolder); // as configured
    bool initDirectory();                                 // true when it was there before

    const std::string& path() const { return path_; }
    EPathType type() const { return PathType(path_).getType(); }
    u32 getCurrId() const { return lastId_ + 1; }
    std::string nextName() const { return archivePrefix + std::to_string(getCurrId()) + ".zip"; }

    bool take(const char* caller, const std::string& file); // moves it here as the next archive
    void takeArchivesOf(const std::string& folder);
    void removeOldestFiles(); // makes room for one more
    void registerFilesToSnapshot() const;
    std::string newest() const; // empty when there is none

private:
    void setPath(const std::string& folder);
    std::vector<ListedFile> archives() const; // with those of the standby side, oldest first

    std::string logFolder_, path_, pathStb_;
    u32 maxCount_;
    u32 lastId_ = 0;
};

// Archives in the form of earlier versions, "pm_2_*" and "pm_1_*" in the log folder, become numbered ones.
void handleLegacyPostmortems(const std::string& logFolder, ArchiveFolder& archives);

} // namespace aaSysLog
