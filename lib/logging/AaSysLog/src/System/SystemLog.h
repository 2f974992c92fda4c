// SYSTEM logs: the node's most important prints in files of their own. There is one general log, and one for
// each feature that registers its own. One mutex protects the devices; take it after the service lock.
#pragma once
#include "AaZip.h"
#include "Node/Config.h"

namespace aaSysLog::systemPrinting {

constexpr char tagSystemLogPath[] = SYSLOG_TAG("system.log.path"),
               tagSystemLogStbPath[] = SYSLOG_TAG("system.log.path_stb");
constexpr char runtimeFolderName[] = "sysRuntime";

enum FeatureLogStatus : u32 { featureLogCreated = 0, featureLogExists = 1, featureLogFailed = 2 };

bool activateSystemLog(); // false: not configured
FeatureLogStatus activateFeatureSystemLog(u32 featureId, u32 logSize, u32 logCount, const char* featureName);
void write(u32 featureId, std::string_view line);
void performDeviceTimeout(u32 featureId);
void runtimeHandle(zipFile container); // adds one file for each log
void printActiveDevices();
void shutdownSystemDevices();

} // namespace aaSysLog::systemPrinting
