// Keeps one monitor's sample files within its history and its quota by removing the oldest.
#pragma once
#include "Files/Generations.h"
#include "Files/SampleFile.h"
#include <optional>

namespace aaSysInfo {

enum EFileManager {
    EFileManager_Memory = 0,
    EFileManager_Cpu = 1,
    EFileManager_Syscom = 2,
    EFileManager_Lxc = 4
};

// Returns the oldest sequence number; the numbers may have wrapped around.
u32 oldestOf(const std::set<u32>& numbers);

// openNo is the number of the files that are being written. They are never removed, nor are the first files
// of a run.
class FileManager {
public:
    explicit FileManager(EFileManager mode);

    // If a series of this run is too long, removes the files with the oldest number. Returns false if there
    // are none.
    bool checkMaxHistory(u32 maxHistory, u32 openNo) const;
    // Removes files until there is room, in the oldest generation first. Returns false if minHistory forbids
    // it.
    bool checkFileQuota(u32 fileQuota, u64 spaceReserved, u32 minHistory, u32 openNo) const;

private:
    u32 getNumberOfSamples(const std::string& folder) const; // the length of the longest series
    std::optional<u64> getFilesSize() const;
    std::optional<u64> removeOldestFiles(const std::string& folder, u32 openNo) const; // returns their size

    Generations generations_;
    // A file belongs to the manager when its name contains one of these.
    const char* systemFilePrefix_ = nullptr;
    const char* processFilePrefix_ = nullptr;
    const char* lxcFilePrefix_ = nullptr; // only counted for the quota
};

} // namespace aaSysInfo
