// The SYSTEM logs of each run. "sysRuntime" holds those of this run, "sysPm1" those of the last run until its
// archive is in place, "sysPm2" those of the first run that is not archived yet. In each folder, the name of
// the file "SystemMeta_<n>.id" gives the number of the next archive at that time.
#pragma once
#include "Files/FileSteps.h"
#include <functional>

namespace aaSysLog {

class SystemFolders {
public:
    SystemFolders(); // as configured
    bool hasSystemLogPath() const { return !path_.empty(); }

    void rotate(u32 archiveId);
    // Joins the files of each log. The Append functions return whether a file is in the archive.
    using Append = std::function<bool(const std::string&)>;
    void archiveLastRun(const Append& append, const Append& appendEarlier);
    void removeArchived(); // once the archive is in place

private:
    void moveLegacySystemRuntimes() const;
    void renameSystemRuntimeDir() const;
    bool hasFallbackOccured() const;

    std::string path_, runtime_, pm1_, pm2_, standbyRuntime_;
    std::vector<std::string> archived_;
};

} // namespace aaSysLog
