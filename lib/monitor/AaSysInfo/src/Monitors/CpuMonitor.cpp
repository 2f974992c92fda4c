// The daemon's CPU monitor. With each sample it writes the load of the cores and checks it against the
// limits. From time to time it looks for busy processes; each of them then gets its own file.
#include "AaConfigRad.h"
#include "AaStartupMode.h"
#include "Files/FileManager.h"
#include "Limits/ConsumptionMonitor.h"
#include "Limits/CpuOverload.h"
#include "Monitors/Threads.h"
#include "Sampling/Review.h"

namespace aaSysInfo {
namespace {

constexpr char thread[] = "CPUCeThread";
// Passes a reload request to the monitor's loop. Several requests before the next sample result in
// one reload.
std::atomic<bool> shouldReloadXml;

// Runs as one loop in the CPU thread. Its state carries over from sample to sample: the supervised
// processes with their files, the timers for scans and file changes, and a pending quota check.
class CpuMonitor {
public:
    CpuMonitor(ThreadParams& params, const CpuConfigParams& config) : params_(params), config_(config) {}
    void run();

private:
    void reviewProcesses(bool first);
    void superviseBusyCandidates();
    void writeRows(const CpuLoad& load);
    bool checkQuota();

    ThreadParams& params_;
    // A copy, because run changes the sampling time while the thread is at work.
    CpuConfigParams config_;
    ConsumptionMonitor<CpuOverloadMsgHandler> limits_;
    FileManager fileManager_{EFileManager_Cpu};
    ExternalFileHandler file_{getRuntimeLogFolder(), systemCpuFilePrefix};
    CpuHandler cpu_;
    // Built from cpu_ and must therefore be declared after it.
    const std::string header_ = cpu_.header();
    ProcessesInfo review_;
    // Candidates come from the last full scan. A busy one moves to the supervised list, and from
    // then on it is measured with every sample and gets a row in its own file.
    ReviewList candidates_, supervised_;
    Stopwatch discoveryTimer_, fileTimer_;
    QuotaWatch quota_;
    u32 sequenceNo_ = firstSequenceNo;
    u32 sampleId_ = 0;
};

void CpuMonitor::run()
{
    SamplingTimeFollower follower(cpuSamplingTime);
    for (bool first = true; !params_.terminateThread; first = false) {
        const Stopwatch sampleTimer;
        limits_.dropMessages();
        if (shouldReloadXml.exchange(false))
            limits_.reloadConfiguration();
        // The new sequence number has to be set before the files are turned and the rows written,
        // so that this sample already goes to the new files.
        if (fileTimer_.seconds() >= config_.filePeriod()) {
            print.inf("%s: systemInfo[%u]: compress files with SequenceNo=%u", thread, sampleId_,
                      sequenceNo_);
            sequenceNo_ = nextSequenceNo(sequenceNo_);
            fileTimer_.restart();
            quota_.request();
        }
        file_.turnTo(header_, sequenceNo_);
        reviewProcesses(first);
        const CpuLoad load = cpu_.getCpuLoad();
        if (load.state == CpuLoad::valid) {
            writeRows(load);
            // Without handlers the loads are still written, just not checked.
            if (limits_.handlers)
                limits_.handlers->monitorUsage(load);
        } else if (load.state == CpuLoad::firstMeasurement) {
            print.dbg("%s: First measurement, continuing", thread);
        } else {
            print.err("%s: Failed to validate cpuLoad data", thread);
        }
        // Runs after the rows of this sample have been written. If goOn returns false, monitoring
        // ends for good.
        if (quota_.pending() && !quota_.goOn(thread, checkQuota()))
            break;
        // 0 means no change. A new time already applies to the sleep below, and as it changes the
        // number of rows to expect, the quota is checked again with the next sample.
        if (const u32 changed = follower.downloadSamplingTime(config_.samplingTime)) {
            print.inf("%s: CPU sampling time changed. _samplingTime=%u (was: %u)", "downloadSamplingTime",
                      changed, config_.samplingTime);
            config_.samplingTime = changed;
            quota_.request();
        }
        sleepUntilNextSample(thread, Dbg, params_, sampleId_, sampleTimer, config_.samplingTime);
        // Adds 1 for a valid load and 0 otherwise, so the id counts the samples that were written.
        sampleId_ += load.state == CpuLoad::valid;
    }
}

// Measures the supervised processes before new ones join them: those are measured when they are found.
void CpuMonitor::reviewProcesses(bool first)
{
    review_.reviewCPU(supervised_, false, false);
    // The first pass scans at once, later ones when the interval has run out. The first scan just
    // fills the candidate list; supervision can start with the second.
    if (!first && discoveryTimer_.seconds() <= config_.processDiscoveryInterval)
        return;
    print.inf("%s: start full system scan", thread);
    review_.reviewCPU(candidates_, true, config_.threadMonitoring != 0);
    discoveryTimer_.restart();
    // Processes already under supervision are dropped, or they would be taken a second time and
    // written twice.
    std::erase_if(candidates_, [this](const ReviewInfo& candidate) {
        return std::ranges::count(supervised_, candidate.pid, &ReviewInfo::pid) != 0;
    });
    if (!first)
        superviseBusyCandidates();
    quota_.request();
}

// Relies on candidates_ being sorted by falling CPU usage: the loop stops at the first entry that
// is not above the threshold.
void CpuMonitor::superviseBusyCandidates()
{
    const u32 most = AaConfigRadGetValue(aaRadKey("AaSysinfoProcessCpuCount"));
    const float threshold = float(AaConfigRadGetValue(aaRadKey("AaSysinfoProcessCpuThreshold")));
    size_t taken = 0;
    for (ReviewInfo& entry : candidates_) {
        if (entry.cpu.cpuUsage <= threshold)
            break;
        // Once the list is full it stays full during this loop, so the entries taken are the first
        // ones without gaps. With room for two and usages of 40, 30, 20 and 2 against a threshold
        // of 10, the first two are taken, the third is logged and the fourth ends the loop.
        if (supervised_.size() >= most) {
            print.wrn(
                "%s: Process %s[%u] cpuUsage=%.1f%% exceeded monitoring threshold but supervised processes "
                "list is full",
                thread, entry.name.c_str(), entry.pid, entry.cpu.cpuUsage);
            continue;
        }
        if (entry.tid && std::ranges::count(supervised_, entry.name, &ReviewInfo::name))
            entry.name += std::to_string(entry.tid); // two threads with the same name must not share a file
        print.inf("%s: CPU usage monitoring started for %s[%u] cpuUsage=%.1f%%", thread, entry.name.c_str(),
                  entry.pid, entry.cpu.cpuUsage);
        supervised_.push_back(std::move(entry));
        ++taken;
    }
    // Removes the entries that were moved from above.
    candidates_.erase(candidates_.begin(), candidates_.begin() + ptrdiff_t(taken));
}

void CpuMonitor::writeRows(const CpuLoad& load)
{
    for (ReviewInfo& entry : supervised_) {
        // After a change of the sequence number an entry has no file for it yet, so each process
        // gets a new one along with the system file.
        if (!entry.hasFile(sequenceNo_))
            entry.openExternalFileHandler(processCpuFilePrefix, "time stamp;User mode[%];Kernel mode[%];\n",
                                          sequenceNo_, fileTimer_.seconds());
        const std::string row = aaFormat("%s;%.1lf;%.1lf;\n", TimeFormat::getTime(false).c_str(),
                                         entry.cpu.userCpuUsage, entry.cpu.systemCpuUsage);
        print.dbg("%s: %s[%d]: %s", "writeLogs", entry.name.c_str(), entry.pid, row.c_str());
        entry.file->write(row);
    }
    file_.write(load.row(false));
}

// Reserves space for the rows that are still to come in this period.
bool CpuMonitor::checkQuota()
{
    constexpr u32 coreBytes = 35, timeBytes = 22, processRowBytes = 32;
    // With 4 cores a row is reckoned at 4 * 35 + 22 = 162 bytes.
    const u32 period = config_.filePeriod(),
              maxSizeOfOnePrint = cpu_.getNumberOfCores() * coreBytes + timeBytes;
    // Evaluated here and combined last, so that both checks run even if one of them fails.
    const bool history = fileManager_.checkMaxHistory(config_.maxDayHistory, sequenceNo_);
    u64 processSeconds = 0;
    for (const ReviewInfo& entry : supervised_)
        processSeconds += excess(period, entry.offset);
    // With 3000 seconds left and a sample every 10 seconds, 300 rows are still to come, or 48600
    // bytes at 162 each. The sampling time is a divisor here and must not be 0.
    const u64 samplesLeft = excess(period, fileTimer_.seconds()) / config_.samplingTime;
    const u64 needed =
        samplesLeft * maxSizeOfOnePrint + processRowBytes * processSeconds / config_.samplingTime;
    print.dbg("%s: checkingQuota sampleId=%u numberOfSamplesLeft=%u timeFromStart=%u maxSizeOfOnePrint=%u "
              "neededBufferSize=%u",
              thread, sampleId_, u32(samplesLeft), u32(fileTimer_.seconds()), maxSizeOfOnePrint, u32(needed));
    return fileManager_.checkFileQuota(config_.filesQuota, needed, config_.minDayHistory, sequenceNo_) &&
           history;
}

} // namespace

// Leaves early in rat mode or with an invalid configuration, in both cases before the status is
// set to running.
u32 CPUCeThread(void* argument)
{
    const ExitHandler exit(argument);
    applyIdlePolicy();
    print.dbg("%s: IN", thread);
    if (AaStartupRatModeEnabled()) {
        print.inf("%s: OUT rat mode enabled - CPU will not be monitored", thread);
        return 0;
    }
    const CpuConfigParams config;
    config.printConfiguration();
    if (!config.valid()) {
        print.inf("%s: OUT incorrect configuration", thread);
        return 0;
    }
    exit.params.setStatus(running);
    print.inf("%s: configured wait=%u[s] to collect the first sample", thread, config.startupTime);
    exit.params.sleep(config.startupTime * u64(1000));
    // Created after the wait, so the startup time does not count towards its timers. The loop
    // tests for termination before its first sample.
    CpuMonitor(exit.params, config).run();
    print.inf("%s: OUT", thread);
    return 0;
}

// Just sets the flag. The reload itself happens in run between two samples, so the limits are not
// exchanged while a sample is being checked.
void reloadCPUConfigurationXml()
{
    print.inf("%s: new configuration will be apply when collecting the sample", __func__);
    shouldReloadXml = true;
}

} // namespace aaSysInfo
