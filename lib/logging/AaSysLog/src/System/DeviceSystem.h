// One SYSTEM log. Prints gather for a time window and are written together at its end. Prints that exceed the
// window's size are discarded, and a line in the file gives their number. Full files are compressed; the
// first file of the run is always kept.
#pragma once
#include "AaBase.h"
#include <deque>
#include <string>

namespace aaSysLog::systemPrinting {

class DeviceSystem {
public:
    struct Settings {
        std::string path;
        u32 logSize, logCount;
        u32 timeWindow; // microseconds
        u32 timeWindowSize;
    };

    DeviceSystem(const Settings& settings, u32 featureId,
                 std::string featureName); // 0 and "": the general log
    ~DeviceSystem();
    DeviceSystem(const DeviceSystem&) = delete;
    DeviceSystem& operator=(const DeviceSystem&) = delete;

    bool isConstructed() const { return !currentFile_.empty(); }
    void write(std::string_view line);
    void timeWindowTimeout();
    void flushBuffer();

    u32 getFeatureId() const { return featureId_; }
    const std::string& getFeatureName() const { return featureName_; }
    const std::string& getCurrentFilename() const { return currentFile_; }
    const std::deque<std::string>& getFileList() const { return closedFiles_; } // oldest first

private:
    std::string description() const;
    bool prepareFolder();
    void createTimer();
    void saveOverloadInfo();
    void fileWrite(std::string_view text);
    void openNextFile();
    void closeAndCompressFile();
    void removeLastFile();

    Settings settings_;
    u32 featureId_;
    std::string featureName_, folder_, currentFile_;
    u32 fileSequenceNumber_ = 1, activeFileSize_ = 0;
    std::deque<std::string> closedFiles_;
    std::string window_;
    u32 discardedPrints_ = 0;
    u32 timer_ = 0; // 0: no window is open
};

} // namespace aaSysLog::systemPrinting
