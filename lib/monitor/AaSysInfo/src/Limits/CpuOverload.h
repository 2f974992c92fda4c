// Detects overloads of the node's cores, all together and in sets, each with and without niced time.
#pragma once
#include "Limits/Publisher.h"
#include "Limits/QuotaFile.h"
#include "Sampling/Cpu.h"

namespace aaSysInfo {

class CpuOverloadMsgHandler {
public:
    CpuOverloadMsgHandler(const SystemQuota& quota, Publisher publish);
    // Takes half a second for each indication, because it looks for the busiest threads.
    void monitorUsage(const CpuLoad& load);

private:
    class OverloadStatus {
    public:
        // Returns an indication if an overload begins or ends with this sample.
        std::optional<SAaSysInfoCpuOverloadIndMsg> check(u32 type, float load, float limit, u32 samples);

    private:
        u32 measurementId_ = 0;
        bool inOverload_ = false;
        u32 samplesAgainst_ = 0;
    };
    struct Statuses {
        OverloadStatus total, normal;
    };

    void monitorCoreSet(u32 index, const CpuLoad& load);
    void indicate(const SAaSysInfoCpuOverloadIndMsg& message, const CpuLoad& load) const;
    void indicate(const SAaSysInfoCpuOverloadIndMsg& change, const CpuLoad& load, u32 coreSetIndex) const;

    SystemCPUQuota quota_;
    Publisher publish_;
    Statuses node_;
    std::vector<Statuses> coreSets_;
};

} // namespace aaSysInfo
