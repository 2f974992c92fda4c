// Detects overloads of the node's memory, of directories and of single processes. An overload begins above
// the limit. For a directory or a process, it ends only below the limit.
#pragma once
#include "Limits/Publisher.h"
#include "Limits/QuotaFile.h"
#include "Sampling/Memory.h"
#include "SharedData.h"

namespace aaSysInfo {

class MemoryOverloadMsgHandler {
public:
    MemoryOverloadMsgHandler(const SystemMemoryQuota& quota, Publisher publish);
    void monitorUsage(const memory::InfoToMonitorSystemMemory& sample);

private:
    SystemMemoryQuota quota_;
    Publisher publish_;
    u32 measurementId_ = 0;
    bool inOverload_ = false;
};

class FsOverloadMsgHandler {
public:
    FsOverloadMsgHandler(const std::vector<NamedQuota>& quotas, Publisher publish);
    void monitorUsage();

private:
    struct DirQuota {
        std::string path; // native
        u32 quota;
        bool inOverload = false;
        u32 measurementId = 0;
    };
    std::vector<DirQuota> directories_;
    Publisher publish_;
    u32 nextId_ = 1;
};

class ApplicationOverloadMsgHandler {
public:
    ApplicationOverloadMsgHandler(const std::vector<NamedQuota>& quotas, Publisher publish);
    void monitorUsage(const std::vector<ApplicationInfo>& applications);

private:
    u32 limitFor(const std::string& name) const;
    void checkOverloadStatus(const ApplicationInfo& application, u32 limit);
    void publishMesage(const SAaSysInfoApplicationOverloadIndMsg& message) const;

    std::map<std::string, u32> limits_;
    std::map<std::string, u32> shortenedLimits_; // by the names that samples show
    u32 lowWaterMarkPssLimit_ = UINT32_MAX;      // for processes without a limit of their own
    // The last indication of every living process that has had one. When the process ends, one more
    // indication is published, with the status "end".
    std::map<i32, SAaSysInfoApplicationOverloadIndMsg> tracked_;
    Publisher publish_;
    u32 nextId_ = 1;
};

} // namespace aaSysInfo
