/*
 * Loads the settings of the memory, CPU and syscom monitors from RAD parameters and configuration
 * tags. Setting::read decides which source wins for a single value, and the parameter classes fill
 * most of their fields through it. They then run validateConfiguration and become valid only if
 * all checks pass. The memory settings stand in a table and can be downloaded again, while the
 * other two classes read theirs on construction. The nice level and the quota check have their own
 * rules for reading.
 */
#include "Settings.h"
#include "AaConfigRad.h"
#include "AaTagValues.h"

namespace aaSysInfo {
namespace {

constexpr u32 minimumQuota = 8192;
// One above 19, the highest nice level of Linux, so it can stand for the idle policy.
constexpr i32 idleLevel = 20;
constexpr char validating[] = "validateConfiguration";

constexpr Setting radControl{"qox.service.aasysinfo.rad.control.mode", "AaSysInfoRadControlMode"};
// Without a tag, read() returns the RAD parameter alone.
constexpr Setting verbosity{nullptr, "AaSysInfoVerboseMode"};
constexpr Setting discoveryInterval{"qox.service.aasysinfo.process.discovery.interval",
                                    "AaSysInfoProcessDiscoveryInterval"};

// Ties each field to its setting, so that the constructor and the download run over the same rows.
// A new memory setting needs a row here, or it gets neither its default nor its downloaded value.
// The member type is that of the derived class, so that its own fields and the inherited ones fit
// into one table.
constexpr struct {
    u32 MemoryConfigParams::*member;
    Setting setting;
} memorySettings[] = {
    {&ConfigParams::startupTime, {"qox.service.aasysinfo.memory.startup.time", "AaSysInfoMemoryStartupTime"}},
    {&ConfigParams::samplingTime, memorySamplingTime},
    {&ConfigParams::maxDayHistory,
     {"qox.service.aasysinfo.memory.maximum.days.history", "AaSysInfoMemoryMaxHistory"}},
    {&ConfigParams::minDayHistory,
     {"qox.service.aasysinfo.memory.minimum.days.history", "AaSysInfoMemoryMinHistory"}},
    {&ConfigParams::filesQuota, memoryFilesQuota},
    {&ConfigParams::radControlMode, radControl},
    {&ConfigParams::verboseMode, verbosity},
    {&MemoryConfigParams::processUssThreshold,
     {"qox.service.aasysinfo.process.uss.threshold", "AaSysInfoProcessUssThreshold"}},
    {&ConfigParams::processDiscoveryInterval, discoveryInterval},
    {&ConfigParams::compressionInterval, {nullptr, "AaSysInfoMemoryCompressionInterval"}},
};

// Logs only the first rule that is broken. The limits themselves are allowed: equal minimum and
// maximum history pass, and so does a quota of exactly 8192.
bool validateConfiguration(const ConfigParams& params, const char* monitor)
{
    if (params.samplingTime == 0)
        print.wrn("%s: OUT failed params.samplingTime=%u", validating, params.samplingTime);
    else if (params.minDayHistory == 0)
        print.wrn("%s: OUT failed params.minDayHistory=%u", validating, params.minDayHistory);
    else if (params.maxDayHistory < params.minDayHistory)
        print.wrn("%s: OUT failed params.maxDayHistory=%u params.minDayHistory=%u", validating,
                  params.maxDayHistory, params.minDayHistory);
    else if (params.filesQuota < minimumQuota)
        print.wrn("%s: OUT failed %s params.filesQuota=%u MINIMUM_QUOTA=%u", validating, monitor,
                  params.filesQuota, minimumQuota);
    else if (params.compressionInterval == 0)
        print.wrn("%s: OUT failed params.compressionInterval=%u", validating, params.compressionInterval);
    else
        return true;
    return false;
}

i32 getRAWThreadNiceLevel()
{
    // Read on first use and then kept, so a later change of the tag has no effect on a running
    // process.
    static const i32 level = [] {
        const std::string text = aaTagText("qox.service.aasysinfo.rad.thread.nice.level").value_or("");
        // A missing tag or text without a number gives 0, and so does a level out of range: "-5"
        // gives -5, "idle" gives 20 and "35" gives 0.
        const long number = text.starts_with("idle") ? idleLevel : strtol(text.c_str(), nullptr, 10);
        const i32 chosen = number < -idleLevel || number > idleLevel ? 0 : i32(number);
        print.dbg("%s: thread nice level = %d", "getRAWThreadNiceLevel", chosen);
        return chosen;
    }();
    return level;
}

} // namespace

u32 Setting::read() const
{
    const u32 parameter = AaConfigRadGetValue(key);
    // A parameter that differs from its default wins; one equal to it counts as not set and gives
    // way to the tag. With a default of 60, a parameter of 30 gives 30 whatever the tag says, and
    // a parameter of 60 with a tag of 15 gives 15. If there is no usable tag either, the result is
    // 60.
    return parameter != defaultValue || !tag ? parameter : aaTagU32(tag).value_or(defaultValue);
}

bool isQuotaSet(const Setting& filesQuota)
{
    // Full control looks only at the parameter, and any other mode only at the tag. Unlike read(),
    // neither falls back to the other source or to the default.
    if (AaConfigRadGetValue(radControl.key) == fullRadControl) {
        print.dbg("%s: Full RAD control mode", __func__);
        const u32 quota = AaConfigRadGetValue(filesQuota.key);
        print.dbg("%s: Rad flag quota set to %d", __func__, quota);
        return quota != 0;
    }
    print.dbg("%s: Limited RAD control mode", __func__);
    const auto quota = aaTagU32(filesQuota.tag);
    if (quota)
        print.dbg("%s: Config tag quota set to %d", __func__, *quota);
    // A tag of 0 counts the same as a missing one.
    if (quota.value_or(0))
        return true;
    print.inf("%s: Could not get tag value", __func__);
    return false;
}

bool isIdlePolicyActive()
{
    return getRAWThreadNiceLevel() == idleLevel;
}

i32 getThreadNiceLevel()
{
    // 20 is only a marker and no real nice level, so under the idle policy the caller gets 19.
    return isIdlePolicyActive() ? idleLevel - 1 : getRAWThreadNiceLevel();
}

u32 ConfigParams::filePeriod() const
{
    // Only limited control with a sample count lets the period follow the sampling time, so that
    // each file holds the same number of samples. A samplingTime of 900 with 96 samples gives
    // 86400.
    if (radControlMode != limitedRadControl || compressionSamples == 0)
        return compressionInterval;
    // The product is formed in 64 bits and capped, because a wrapped value would make the period
    // far too short.
    return u32(std::min<u64>(u64(samplingTime) * compressionSamples, UINT32_MAX));
}

MemoryConfigParams::MemoryConfigParams()
{
    // These are only the defaults. The parameters and tags are first read in
    // downloadConfiguration().
    for (const auto& [member, setting] : memorySettings)
        this->*member = setting.defaultValue;
    // Has no row in the table, so a download leaves it alone.
    compressionSamples = 96;
}

void MemoryConfigParams::downloadConfiguration()
{
    for (const auto& [member, setting] : memorySettings)
        this->*member = setting.read();
    // Without the tag, the list keeps what it had before.
    if (auto folders = aaTagText("qox.service.aasysinfo.memory.listed.dirs")) {
        std::ranges::replace(*folders, ';', ' ');
        // copy writes no terminating zero but returns the number of characters written. This is at
        // most one less than the size of the array, so the zero fits and longer text is cut.
        // "/a;/b" is stored as "/a /b".
        listedDirs[folders->copy(listedDirs, sizeof listedDirs - 1)] = '\0';
    }
    // Set before the checks, so that each early return leaves the configuration invalid, even if
    // an earlier download was valid.
    status = ConfigStatus::Invalid;
    if (!validateConfiguration(*this, "memory"))
        return;
    // These characters have a special meaning in a shell. A list that contains one is refused as a
    // whole.
    if (strpbrk(listedDirs, "|`$&"))
        return print.wrn("%s: OUT failed params.listedDirs=%s", validating, listedDirs);
    status = ConfigStatus::Valid;
}

void MemoryConfigParams::printConfiguration() const
{
    print.inf("%s:startupTime=%u samplingTime=%u maxDayHistory=%u minDayHistory=%u filesQuota=%u "
              "compressionInterval=%u compressionInterval()=%uradControlMode=%u verboseMode=%u "
              "processUssThreshold=%u processDiscoveryInterval=%u listedDirs=%s",
              __func__, startupTime, samplingTime, maxDayHistory, minDayHistory, filesQuota,
              compressionInterval, filePeriod(), radControlMode, verboseMode, processUssThreshold,
              processDiscoveryInterval, listedDirs);
}

CpuConfigParams::CpuConfigParams()
{
    startupTime = Setting("qox.service.aasysinfo.cpu.startup.time", "AaSysInfoCpuStartupTime").read();
    samplingTime = cpuSamplingTime.read();
    maxDayHistory =
        Setting("qox.service.aasysinfo.cpu.maximum.files.history", "AaSysInfoCpuMaxHistory").read();
    minDayHistory =
        Setting("qox.service.aasysinfo.cpu.minimum.files.history", "AaSysInfoCpuMinHistory").read();
    threadMonitoring =
        Setting("qox.service.aasysinfo.cpu.thread.monitoring", "AaSysinfoCpuThreadMonitoring").read();
    filesQuota = cpuFilesQuota.read();
    radControlMode = radControl.read();
    verboseMode = verbosity.read();
    compressionInterval = Setting(nullptr, "AaSysInfoCpuCompressionInterval").read();
    // Under limited control a samplingTime of 120 gives a period of 120 * 720 = 86400.
    compressionSamples = 720;
    processDiscoveryInterval = discoveryInterval.read();
    // If the check fails, status keeps the value it was created with.
    if (validateConfiguration(*this, "cpu"))
        status = ConfigStatus::Valid;
}

void CpuConfigParams::printConfiguration() const
{
    print.inf("%s:startupTime=%u samplingTime=%u maxDayHistory=%u minDayHistory=%u threadMonitoring=%u "
              "filesQuota=%u compressionInterval=%u compressionInterval()=%u radControlMode=%u "
              "verboseMode=%u processDiscoveryInterval=%u",
              __func__, startupTime, samplingTime, maxDayHistory, minDayHistory, threadMonitoring, filesQuota,
              compressionInterval, filePeriod(), radControlMode, verboseMode, processDiscoveryInterval);
}

SyscomConfigParams::SyscomConfigParams()
{
    samplingTime =
        Setting("qox.service.aasysinfo.syscom.sampling.time", "AaSysInfoSyscomSamplingTime").read();
    maxDayHistory =
        Setting("qox.service.aasysinfo.syscom.maximum.files.history", "AaSysInfoSyscomMaxHistory").read();
    minDayHistory =
        Setting("qox.service.aasysinfo.syscom.minimum.files.history", "AaSysInfoSyscomMinHistory").read();

    constexpr Setting threshold("qox.service.aasysinfo.syscom.report.threshold",
                                "AaSysInfoSyscomReportThreshold");
    constexpr size_t longestText = 256, levelDigits = 2;
    // The threshold is kept as text. The tag is taken as it stands, up to 256 characters, and is
    // not parsed here.
    reportThreshold =
        aaTagText(threshold.tag).value_or(std::to_string(threshold.defaultValue)).substr(0, longestText);
    // Here 0 counts as not set, just like the default. Other levels replace the text of the tag,
    // padded to two places, so 5 becomes " 5".
    if (const u32 level = AaConfigRadGetValue(threshold.key); level && level != threshold.defaultValue)
        reportThreshold = aaFormat("%2d", level).substr(0, levelDigits);

    reportInterval =
        Setting("qox.service.aasysinfo.syscom.report.interval", "AaSysInfoSyscomReportInterval").read();
    filesQuota = syscomFilesQuota.read();
    compressionInterval = Setting(nullptr, "AaSysInfoSyscomCompressionInterval").read();
    maxReports = Setting(nullptr, "AaSysInfoSyscomMaxReports").read();
    if (!validateConfiguration(*this, "syscom"))
        return;
    // The common check does not cover the report interval, so it is tested here before the status
    // changes.
    if (reportInterval == 0)
        print.wrn("%s: OUT failed params.reportInterval=%u", validating, reportInterval);
    else
        status = ConfigStatus::Valid;
}

void SyscomConfigParams::printConfiguration() const
{
    print.inf("%s:samplingTime=%u maxDayHistory=%u minDayHistory=%u filesQuota=%u compressionInterval=%u "
              "compressionInterval()=%uradControlMode=%u verboseMode=%u",
              __func__, samplingTime, maxDayHistory, minDayHistory, filesQuota, compressionInterval,
              filePeriod(), radControlMode, verboseMode);
}

u32 SamplingTimeFollower::downloadSamplingTime(u32 current)
{
    const u32 value = AaConfigRadGetValue(key_);
    // Reports a change once; 0 means that there is nothing to do. If seen_ is 60 and the parameter
    // is now 30, the first call returns 30 and the next one 0. The exchange stands first in the
    // condition, so seen_ is updated even when the value equals the current time.
    return std::exchange(seen_, value) == value || value == current ? 0 : value;
}

} // namespace aaSysInfo
