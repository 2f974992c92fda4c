// The settings of the monitors. Each has a default, which its tag replaces. An R&D parameter that differs
// from its own default replaces both.
#pragma once
#include "Common.h"

namespace aaSysInfo {

struct Setting {
    consteval Setting(const char* tagName, std::string_view parameter)
        : tag(tagName), key(aaRadKey(parameter))
    {
        for (const AaRadParameter& each : aaPlatformParameters)
            if (each.key == key)
                defaultValue = each.defaultValue;
    }
    u32 read() const;

    const char* tag; // may be NULL
    u32 key;
    u32 defaultValue = 0;
};

constexpr Setting memoryFilesQuota{"qox.service.aasysinfo.memory.files.quota", "AaSysInfoMemoryFileQuota"};
constexpr Setting cpuFilesQuota{"qox.service.aasysinfo.cpu.files.quota", "AaSysInfoCpuFileQuota"};
constexpr Setting syscomFilesQuota{"qox.service.aasysinfo.syscom.files.quota", "AaSysInfoSyscomFileQuota"};
constexpr Setting memorySamplingTime{"qox.service.aasysinfo.memory.sampling.time",
                                     "AaSysInfoMemorySamplingTime"};
constexpr Setting cpuSamplingTime{"qox.service.aasysinfo.cpu.sampling.time", "AaSysInfoCpuSamplingTime"};

// True if the monitor should run.
bool isQuotaSet(const Setting& filesQuota);

bool isIdlePolicyActive();
i32 getThreadNiceLevel();

enum RadControlMode : u32 { fullRadControl = 0, limitedRadControl = 1 };
enum class ConfigStatus : u32 { Valid = 0, Invalid = 1 };

// Times are in seconds, histories in files, the quota in bytes.
struct ConfigParams {
    u32 samplingTime = 0;
    u32 radControlMode = limitedRadControl;
    u32 verboseMode = 0;
    u32 processDiscoveryInterval = 3600;
    ConfigStatus status = ConfigStatus::Invalid;
    u32 startupTime = 0;
    u32 minDayHistory = 0;
    u32 maxDayHistory = 0;
    u32 filesQuota = 0;
    u32 compressionInterval = 0;
    u32 compressionSamples = 0;

    bool valid() const { return status == ConfigStatus::Valid; }
    // How long one sample file is written. Under limited R&D control, it gets a fixed number of samples.
    u32 filePeriod() const;
};

// The node's shared state contains a copy.
struct MemoryConfigParams : ConfigParams {
    MemoryConfigParams(); // the defaults, which are not valid
    void downloadConfiguration();
    void printConfiguration() const;
    u32 reviewThreshold() const { return verboseMode == 1 ? 0 : processUssThreshold; }

    char listedDirs[255] = "/ffs/ /var/tmp/ /var/log/ /tmp/ /opt/";
    u32 processUssThreshold = 0; // bytes
};
static_assert(sizeof(ConfigParams) == 44 && sizeof(MemoryConfigParams) == 304);

struct CpuConfigParams : ConfigParams {
    CpuConfigParams();
    void printConfiguration() const;

    u32 threadMonitoring;
};

struct SyscomConfigParams : ConfigParams {
    SyscomConfigParams();
    void printConfiguration() const;

    std::string reportThreshold;
    u32 reportInterval;
    u32 maxReports;
    u32 entriesInReport = 5;
};

// Lets the sampling time follow its R&D parameter while a monitor runs. Only a change of the parameter
// counts, because a parameter that stays at its default must not replace the tag.
class SamplingTimeFollower {
public:
    explicit SamplingTimeFollower(const Setting& setting) : key_(setting.key), seen_(setting.defaultValue) {}
    // Returns the new sampling time, or 0 if it stays the same.
    u32 downloadSamplingTime(u32 current);

private:
    u32 key_;
    u32 seen_;
};

} // namespace aaSysInfo
