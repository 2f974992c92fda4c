// The files of a SYSTEM log, "systemlog_[<feature>_]<n>.log[.xz]", and how they become one.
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
// As "runtime_SYSTEM[_<feature>].log.xz".
void addSystemRuntimeLogToContainer(zipFile container, const SystemLogParts& log);

// Makes one file in target of each log in folder, and tells which files are in it.
void joinSystemFiles(const std::string& folder, const std::string& target,
                     const std::function<void(const std::string&)>& isDone);

} // namespace aaSysLog::systemPrinting
