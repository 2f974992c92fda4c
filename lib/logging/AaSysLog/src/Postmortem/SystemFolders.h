// The SYSTEM logs of the runs: "sysRuntime" holds those of this one, "sysPm1" those of the last until their
// archive is in place, "sysPm2" those of the first run for which no start has come so far. A file
// "SystemMeta_<n>.id" in each tells which archive was next then.
#pragma once
#include "Files/FileSteps.h"
#include <functional>

namespace aaSysLog {

class SystemFolders {
public:
    SystemFolders(); // as configured
    bool hasSystemLogPath() const { return !path_.empty(); }

    void rotate(u32 archiveId);
    // Makes one file of each log. They tell whether it is in the archive.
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
