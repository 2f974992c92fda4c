// Memory and CPU use of the node's LXC containers, as their tools report it. Each container has a sample
// file.
#pragma once
#include "Files/FileManager.h"

namespace aaSysInfo {

class LxcInfo {
public:
    // The first measurement of a container is only the baseline for the next one.
    void takeMeasurements(u32 sequenceNo);
    bool checkMaxHistory(u32 maxHistory, u32 sequenceNo) const
    {
        return fileManager_.checkMaxHistory(maxHistory, sequenceNo);
    }
    size_t getActiveContainersCount() const { return containers_.size(); }

private:
    struct LxcData {
        explicit LxcData(const std::string& name);

        ExternalFileHandler file;
        u64 previousCpuUse = 0; // nanoseconds; 0 before the first measurement
        Stopwatch sinceMeasurement;
    };
    void manageFileHandlers(const std::set<std::string>& active, u32 sequenceNo);
    static void measure(const std::string& name, LxcData& container);

    FileManager fileManager_{EFileManager_Lxc};
    std::map<std::string, LxcData> containers_;
};

} // namespace aaSysInfo
