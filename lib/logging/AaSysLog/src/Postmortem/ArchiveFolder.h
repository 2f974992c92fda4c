// The folder of the numbered archives. It knows how many are kept, and which number is next.
#pragma once
#include "Files/FileSteps.h"
#include "PathType.h"

namespace aaSysLog {

constexpr char archivePrefix[] = "AaSysLog_", metaPrefix[] = "SystemMeta_";

// The highest number among the folder's files with this prefix, one of the two above; 0 if there are none.
u32 findLastIdInPath(const std::string& folder, const char* prefix);
// The same folder on the standby side; empty if it does not exist.
std::string standbyOf(const std::string& folder);
// Counts, in the folder, how many starts have tried to pack it. Returns true after several of them, so that
// impossible work is not repeated forever.
constexpr char triesName[] = "tries";
bool isTriedOften(const std::string& folder);

class ArchiveFolder {
public:
    explicit ArchiveFolder(const std::string& logFolder); // as configured
    bool initDirectory();                                 // true if the folder existed before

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

// Turns archives in the form of earlier versions, "pm_2_*" and "pm_1_*" in the log folder, into numbered
// ones.
void handleLegacyPostmortems(const std::string& logFolder, ArchiveFolder& archives);

} // namespace aaSysLog
