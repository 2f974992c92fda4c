// The daemon's monitor of the message pool. It writes how full the pool is. When the usage rises to a higher
// level, it also writes a report on the messages in the pool; above the lowest level the report is repeated.
#include "AaFileHelpers.h"
#include "AaSysCom.h"
#include "Files/FileManager.h"
#include "IPC.h"
#include "Monitors/Threads.h"
#include <deque>

namespace aaSysInfo {
namespace {

constexpr char thread[] = "SyscomCeThread";
constexpr char usageHeader[] = "time stamp;Syscom usage[%];\n";

// Reads numbers separated by ';'. If one is wrong, only those before it are used.
std::set<u32> parseThresholdString(const char* text)
{
    std::set<u32> levels;
    do {
        text += *text == ';';
        char* end;
        // strtol sets errno on overflow but does not clear it on success, so an old error would
        // make a good number look wrong.
        errno = 0;
        const long level = strtol(text, &end, 0);
        if (end == text || errno) {
            print.err("%s: value parsing failed (%s)", __func__, text);
            break;
        }
        levels.insert(u32(level));
        text = end;
    } while (*text == ';');
    return levels;
}

// The report is first produced as a file under /ram, then copied piece by piece into the open
// report file and removed. On failure the report keeps just the lines written before this call.
void appendTransportReport(FileHandler& report, u32 entries)
{
    static constexpr char function[] = "generateReport", path[] = "/ram/ipcAaSysInfoReport.csv";
    if (IPC_generateAaSysInfoReport(path, entries) != 1)
        return print.err("%s: Failed in IPC_generateAaSysInfoReport", function);
    const AaFileStream file(AaFileOpen(path, "r"));
    if (!file)
        return print.err("%s: Failed in opening file from IPC_generateAaSysInfoReport to read", function);
    for (char buffer[4096]; const size_t length = AaFileRead(buffer, 1, sizeof buffer, file.get());)
        report.write({buffer, length});
    AaFileRemove(path);
}

class PoolMonitor {
public:
    PoolMonitor(ThreadParams& params, const SyscomConfigParams& config) : params_(params), config_(config) {}
    void run();

private:
    void followLevel(u32 usage);
    void generateReport(const std::string& reason);
    bool checkQuota();

    ThreadParams& params_;
    // Only a reference, so the configuration must outlive the monitor. SyscomCeThread holds it for
    // the whole run.
    const SyscomConfigParams& config_;
    FileManager fileManager_{EFileManager_Syscom};
    ExternalFileHandler file_{getRuntimeLogFolder(), systemSyscomFilePrefix};
    // Built from config_, which must therefore be declared before it.
    const std::set<u32> levels_ = parseThresholdString(config_.reportThreshold.c_str());
    u32 level_ = 0, lastLevel_ = 0;   // 0: below the lowest level
    // Holds only the reports of this run; files left by an earlier run do not count towards
    // maxReports.
    std::deque<std::string> reports_; // the oldest first
    Stopwatch reportTimer_, fileTimer_;
    QuotaWatch quota_;
    u32 sequenceNo_ = firstSequenceNo;
    u32 sampleId_ = 0;
};

void PoolMonitor::run()
{
    params_.setStatus(running);
    for (; !params_.terminateThread; ++sampleId_) {
        const u32 usage = AaSysComGetIpcMessagePoolUsage();
        // Called before the rotation below, so a report triggered in the last sample of a period
        // still gets the old number.
        followLevel(usage);
        if (fileTimer_.seconds() >= config_.compressionInterval) {
            print.inf("%s: messagePoolUsage[%u]: compress files with SequenceNo=%u", thread, sampleId_,
                      sequenceNo_);
            sequenceNo_ = nextSequenceNo(sequenceNo_);
            fileTimer_.restart();
            quota_.request();
        }
        if (file_.turnTo(usageHeader, sequenceNo_))
            file_.write(aaFormat("%s;%d;\n", TimeFormat::getTime(false).c_str(), usage));
        // Done after the report and the rotation, so that requests from both are served within the
        // same sample.
        if (quota_.pending() && !quota_.goOn(thread, checkQuota()))
            break;
        print.dbg("%s: collected sampleId=%u value=%d", thread, sampleId_, usage);
        params_.sleep(config_.samplingTime * u64(1000));
    }
}

void PoolMonitor::followLevel(u32 usage)
{
    // With levels 50, 70 and 90, a usage of 75 finds 90 as the next higher level and steps back to
    // 70. A usage of exactly 50 already counts as level 50, and 40 gives 0. An empty set also
    // gives 0, because its begin and end are the same.
    const auto higher = levels_.upper_bound(usage);
    lastLevel_ = std::exchange(level_, higher == levels_.begin() ? 0 : *std::prev(higher));
    if (level_ != lastLevel_) {
        print.inf("%s: messagePoolUsage[%u]: threshold changed, threshold: %d, prevThreshold: %d, setting "
                  "periodical reports to %s",
                  thread, sampleId_, level_, lastLevel_, level_ ? "TRUE" : "FALSE");
        // The interval restarts on a fall too. Going from 90 to 70 writes no report at once; the
        // first periodic one follows a full interval later.
        reportTimer_.restart();
    }
    if (level_ > lastLevel_) {
        print.inf("%s: messagePoolUsage[%u]: threshold changed, threshold: %d, prevThreshold: %d, triggering "
                  "report",
                  thread, sampleId_, level_, lastLevel_);
        generateReport(aaFormat("threshold(%d)", level_));
    } else if (level_ && reportTimer_.seconds() >= config_.reportInterval) {
        print.inf(
            "%s: messagePoolUsage[%u]: periodic report, threshold: %d, prevThreshold: %d, triggering report",
            thread, sampleId_, level_, lastLevel_);
        generateReport("periodic");
        reportTimer_.restart();
    }
}

void PoolMonitor::generateReport(const std::string& reason)
{
    quota_.request();
    ExternalFileHandler report(getRuntimeLogFolder(), systemSyscomReportFilePrefix);
    // Opened before the oldest report is removed, so a failed open does not cost an existing
    // report.
    if (!report.open("timestamp;reason for generating report;\n", sequenceNo_))
        return;
    print.dbg("%s: reportList: %zd, maxReports: %d", "checkReportQuota", reports_.size(), config_.maxReports);
    // Each call adds one report and removes at most one first. With maxReports at 3, the fourth
    // report pushes out the first. The test for empty protects front() when the limit is 0.
    if (!reports_.empty() && reports_.size() >= config_.maxReports) {
        print.inf("%s: remove %s", "checkReportQuota", reports_.front().c_str());
        AaFileRemove(reports_.front().c_str());
        reports_.pop_front();
    }
    reports_.push_back(report.getActiveCompressedFileName());
    report.write(TimeFormat::getCompactTime() + ';' + reason + ";\n\n");
    appendTransportReport(report, config_.entriesInReport);
}

bool PoolMonitor::checkQuota()
{
    constexpr u64 rowSize = 24, reportReserve = 1000;
    // The first period may have more reports than the history allows, and they are never removed. That must
    // not end the monitor just when the pool is in trouble, so the result is ignored: reports have their own
    // limit.
    fileManager_.checkMaxHistory(config_.maxDayHistory, sequenceNo_);
    const u64 fileBytes = config_.compressionInterval / config_.samplingTime * rowSize;
    // For an interval of 3600 s and a sampling time of 60 s, the rows take 60 * 24 = 1440 bytes.
    // With the reserve of 1000 and a second 1440 plus a tenth, 144, the result is 4024.
    const u64 needed = config_.compressionInterval * rowSize / config_.samplingTime + reportReserve +
                       fileBytes + fileBytes / 10;
    return fileManager_.checkFileQuota(config_.filesQuota, needed, config_.minDayHistory, sequenceNo_);
}

} // namespace

u32 SyscomCeThread(void* argument)
{
    const ExitHandler exit(argument);
    const SyscomConfigParams config;
    config.printConfiguration();
    // With a wrong configuration the status never becomes running; it goes straight to notActive
    // when exit is destroyed.
    if (config.valid())
        PoolMonitor(exit.params, config).run();
    else
        print.inf("%s: OUT incorrect configuration: %d", thread, int(config.status));
    return 0;
}

} // namespace aaSysInfo
