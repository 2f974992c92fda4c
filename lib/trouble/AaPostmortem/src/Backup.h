#pragma once
#include "AaFeaturePrint.h"
#include "AaPostmortem.h"
#include <string>
#include <vector>

static_assert(sizeof(SAaPostmortemItem) == 248);

namespace aaPostmortem {

inline constexpr AaFeaturePrint print{aaRadKey("AaPostmortem")};
inline constexpr char backupPathTag[] = "qox.service.aapostmortem.backup.path";
constexpr size_t pathSize = sizeof SAaPostmortemItem::path;

// Paths on volumes, in the order in which they were added.
struct BackupLists {
    std::vector<std::string> files, directories;
    bool add(bool isDirectory, const std::string& path); // returns false if the path is already listed
};

// Empties the lists, unless there is no directory for a backup.
bool AaPostmortemHandleScriptGeneration(BackupLists& lists, bool execute);

// Adds the backups on the flash volumes to snapshots.
void AaPostmortemColdResetLogsRegisterToAaTrbl();

} // namespace aaPostmortem
