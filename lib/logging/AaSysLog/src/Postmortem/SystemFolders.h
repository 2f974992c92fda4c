// The SYSTEM logs of the runs: "sysRuntime" holds those of this one, "sysPm1" those of the last until they
// are in an archive, "sysPm2" what did not get there. A file "SystemMeta_<n>.id" in each tells which archive
// was next then.
#pragma once
#include "Files/FileSteps.h"
#include <functional>

namespace aaSysLog {

class SystemFolders {
public:
    SystemFolders(); // as configured
    bool hasSystemLogPath() const { return !path_.empty(); }

    void rotate(u32 archiveId);
    // Makes one file of each log of the last run. append tells whether the file is in the archive.
    void archiveLastRun(const std::function<bool(const std::string&)>& append) const;

private:
    void moveLegacySystemRuntimes() const;
    void renameSystemRuntimeDir() const;
    bool hasFallbackOccured() const;

    std::string path_, runtime_, pm1_, pm2_, standbyRuntime_;
};

} // namespace aaSysLog
