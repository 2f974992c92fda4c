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

// Volume paths in the order of their addition.
struct BackupLists {
    std::vector<std::string> files, directories;
    bool add(bool isDirectory, const std::string& path); // false for one that is there
};

// Empties the lists, unless there is no place for a backup.
bool generateBackup(BackupLists& lists, bool execute);

// Offers the backups on the flash volumes to snapshots.
void registerColdResetLogs();

} // namespace aaPostmortem
