// The files of a SYSTEM log, "systemlog_[<feature>_]<n>.log[.xz]". These functions join them to one file.
#pragma once
#include "Files/FileSteps.h"
#include <functional>

namespace aaSysLog::systemPrinting {

constexpr char filePrefix[] = "systemlog";

std::string featureOf(const std::string& fileName); // empty for the general log

struct SystemLogParts {
    std::string feature;
    std::vector<std::string> files; // oldest first
    std::string newestText;
};
// Adds the log as "runtime_SYSTEM[_<feature>].log.xz".
void addSystemRuntimeLogToContainer(zipFile container, const SystemLogParts& log);

// Joins the files of each log in folder to one file in target. Calls isDone for each file that is in it.
void joinSystemFiles(const std::string& folder, const std::string& target,
                     const std::function<void(const std::string&)>& isDone);

} // namespace aaSysLog::systemPrinting
