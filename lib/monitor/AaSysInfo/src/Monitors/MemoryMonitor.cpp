// The daemon's memory monitor. With each sample it writes the node's row, lets every process that uses the
// library write its own, writes the rows of the other big processes, and checks all against the limits.
#include "AaStartupMode.h"
#include "AaTagValues.h"
#include "Limits/ConsumptionMonitor.h"
#include "Limits/MemoryOverload.h"
#include "Monitors/Threads.h"
#include "Sampling/Containers.h"
#include "Sampling/Review.h"

namespace aaSysInfo {
namespace {

constexpr char thread[] = "MemoryCeThread";
// Requests may come from other threads, so the flag is atomic. However many arrive between two
// samples, takeSample does one reload for them, in the monitor's own thread.
std::atomic<bool> shouldReloadXml;

struct Handlers {
    Handlers(const SystemQuota& quota, const Publisher& publish)
        : memory(quota.memory, publish), fs(quota.fs, publish), applications(quota.processes, publish)
    {
    }
    MemoryOverloadMsgHandler memory;
    FsOverloadMsgHandler fs;
    ApplicationOverloadMsgHandler applications;
};

class MemoryMonitor {
public:
    MemoryMonitor(ThreadParams& params, const MemoryConfigParams& config, bool isHost)
        : params_(params), shared_(*params.sysInfoShared), config_(config), isHost_(isHost)
    {
        // Without the tag, or with the value 0, containers_ stays empty, so each use of it must
        // test it first.
        if (aaTagU32("qox.service.aasysinfo.lxc.monitoring").value_or(0))
            containers_.emplace();
    }
    void run();

private:
    void begin();
    bool takeSample();
    void rotate();
    std::vector<ApplicationInfo> sampleOtherProcesses();
    void sampleNode();
    void awaitProcessThreads();
    bool checkQuota(size_t processThreads);
    void end();

    ThreadParams& params_;
    SharedData& shared_;
    MemoryConfigParams config_;
    const bool isHost_; // otherwise the node's memory is not watched here
    FileManager fileManager_{EFileManager_Memory};
    ConsumptionMonitor<Handlers> limits_;
    FileHandler file_{getRuntimeLogFolder(), systemMemoryFilePrefix};
    const std::string header_ = memory::getSystemInfoHeader();
    std::optional<LxcInfo> containers_;
    // Kept from sample to sample, because each entry carries its open file and the offset that
    // checkQuota reads.
    ReviewList others_;
    Stopwatch discoveryTimer_, fileTimer_;
    QuotaWatch quota_;
    // The values 0 and 1 matter: sample 0 leaves the other processes out and sample 1 forces their
    // first full scan.
    u32 sampleId_ = 0;
};

void MemoryMonitor::run()
{
    begin();
    SamplingTimeFollower follower(memorySamplingTime);
    for (; !params_.terminateThread; ++sampleId_) {
        const Stopwatch sampleTimer;
        // A false result means that the quota checks have failed too often. The loop is left with
        // break, so end() still runs, just as after a stop request.
        if (!takeSample())
            break;
        // Only a nonzero value is taken over. That matters because checkQuota divides by the
        // sampling time. A new time also changes how many rows are still to come, so the space is
        // checked again with the next sample.
        if (const u32 changed = follower.downloadSamplingTime(config_.samplingTime)) {
            print.inf("%s: Memory sampling time changed. samplingTime_=%u (was: %u)", "downloadSamplingTime",
                      changed, config_.samplingTime);
            config_.samplingTime = changed;
            quota_.request();
        }
        sleepUntilNextSample(thread, Inf, params_, sampleId_, sampleTimer, config_.samplingTime);
    }
    end();
}

void MemoryMonitor::begin()
{
    // The folder and the number must be in shared memory before the state becomes Collecting: the
    // process threads wait for that state and then build their files from both.
    snprintf(shared_.runtimeLogFolder, sizeof shared_.runtimeLogFolder, "%s", getRuntimeLogFolder().c_str());
    shared_.SequenceNo = firstSequenceNo;
    if (isHost_ && !file_.open(header_, firstSequenceNo))
        print.err("%s: FAILED to open fileHandler: %s %d", thread, header_.c_str(), firstSequenceNo);
    // A slot that is still taken, or whose process was evicted, keeps its flag, so a thread that
    // was told to stop is not called back to work.
    for (ProcessSlot& slot : shared_.processSlots) // an earlier monitor of this daemon may have set stopEE
        if (!slot.pid && !slot.evictedPid)
            slot.stopEE = false;
    // The state is stored before the ring. A waiting thread reads the bell first and the state
    // second, so it either sees Collecting or is woken by the ring.
    shared_.memoryMonitoringState = MonitoringState::Collecting;
    shared_.ring();
    print.inf("%s: configured wait=%u[s] to collect the first sample", thread, config_.startupTime);
    params_.sleep(config_.startupTime * u64(1000));
    shouldReloadXml = true; // the file could not be put there before the node was up
    // The file period is counted from here and does not include the start-up wait.
    fileTimer_.restart();
}

// The order matters. Rotation comes before the new sampleCount, so that the threads woken by it
// find the right SequenceNo. The node and the other processes are measured while those threads
// work, and their slots are read only after the wait.
bool MemoryMonitor::takeSample()
{
    limits_.dropMessages();
    // Reading and clearing are one step, so a request that arrives during the reload is kept for
    // the next sample.
    if (shouldReloadXml.exchange(false))
        limits_.reloadConfiguration();
    if (fileTimer_.seconds() >= config_.filePeriod())
        rotate();
    ++shared_.sampleCount;
    shared_.ring();
    if (containers_)
        containers_->takeMeasurements(shared_.SequenceNo);
    std::vector<ApplicationInfo> applications = sampleOtherProcesses();
    if (isHost_)
        sampleNode();
    awaitProcessThreads();
    // Read before the wait, the slots could still hold the pss of the previous sample.
    const std::vector<ApplicationInfo> own = shared_.applications();
    applications.insert(applications.end(), own.begin(), own.end());
    if (limits_.handlers)
        limits_.handlers->applications.monitorUsage(applications);
    // The check runs only when one was requested. A failed check stays pending, so it is repeated
    // with each sample until it succeeds or goOn ends the monitor.
    return !quota_.pending() || quota_.goOn(thread, checkQuota(own.size()));
}

// Each thread that writes files changes to the new number with its next row.
void MemoryMonitor::rotate()
{
    const u32 old = shared_.SequenceNo;
    print.inf("%s: systemInfo[%u]: compress files with SequenceNo=%u", thread, sampleId_, old);
    shared_.SequenceNo = nextSequenceNo(old);
    // Restarted before the requested check runs, because checkQuota works out the samples left in
    // the period from this timer.
    fileTimer_.restart();
    quota_.request();
}

std::vector<ApplicationInfo> MemoryMonitor::sampleOtherProcesses()
{
    if (sampleId_ == 0) // the library's processes may still be taking their slots
        return {};
    const bool full = sampleId_ == 1 || discoveryTimer_.seconds() > config_.processDiscoveryInterval;
    if (full) {
        print.inf("%s: start full system scan", thread);
        discoveryTimer_.restart();
        // A full scan can change the list of processes, and each entry adds to the space that
        // checkQuota reserves.
        quota_.request();
    }
    ProcessesInfo(&shared_, config_.reviewThreshold()).reviewMemory(others_, full);
    std::vector<ApplicationInfo> applications;
    for (ReviewInfo& entry : others_) {
        // True for a process that is new in the list and, after a rotation, for the ones already
        // known. The seconds already gone in this period are passed along with the number.
        if (!entry.hasFile(shared_.SequenceNo))
            entry.openExternalFileHandler(processMemoryFilePrefix, memory::getOtherProcessHeader(entry.pid),
                                          shared_.SequenceNo, fileTimer_.seconds());
        const auto [pss, row] = memory::getOtherProcessSnapshot(entry.pid);
        print.dbg("%s: write %s[%d]:%s", "superviseExternalProcesses", entry.name.c_str(), entry.pid,
                  row.c_str());
        entry.file->write(row);
        applications.push_back({entry.pid, pss, entry.name});
    }
    return applications;
}

void MemoryMonitor::sampleNode()
{
    const auto sample = memory::getSystemInfoSnapshot(false);
    // If the file cannot be turned to the current number, the row is dropped, but the limits below
    // are still checked with the sample.
    if (file_.turnTo(header_, shared_.SequenceNo))
        file_.write(sample.row);
    if (limits_.handlers) {
        limits_.handlers->memory.monitorUsage(sample);
        limits_.handlers->fs.monitorUsage();
    }
    for (const std::string* line : {&header_, &sample.row})
        print.dbg("%s: systemInfo[%u]:%s", thread, sampleId_, line->c_str());
}

// The process threads set isMeasuring themselves once they wake. The short head start gives them
// time for that, since the loop passes over a slot whose flag is not yet set.
void MemoryMonitor::awaitProcessThreads()
{
    constexpr u32 headStartMilliseconds = 50, patienceSeconds = 30; // for all of them together
    params_.sleep(headStartMilliseconds);
    shared_.freeSlotsOfDeadProcesses();
    u32 waited = 0;
    for (ProcessSlot& slot : shared_.processSlots)
        while (slot.pid && slot.isMeasuring && !params_.terminateThread) {
            // The count is shared by all slots. If the first one takes 20 seconds, 10 are left for
            // the rest, and once 30 are used up each slot that is still measuring is evicted
            // without a further wait.
            if (waited == patienceSeconds) {
                print.err(
                    "%s: sampleId=%u timeout on collecting memory snapshot, stopping EE sysInfoShared[%u] "
                    "PID=%u name=%.14s",
                    thread, sampleId_, u32(&slot - shared_.processSlots), slot.pid.load(), slot.eeName);
                shared_.evict(slot);
                break;
            }
            print.inf("%s: sampleId=%u waiting 1s for %.14s to finish measurements", thread, sampleId_,
                      slot.eeName);
            params_.sleep(1000);
            // A process that died while measuring can no longer clear its flag. Freeing its slot
            // here ends the wait for it before the time-out.
            shared_.freeSlotsOfDeadProcesses();
            ++waited;
        }
}

// Reserves space for the rows that are still to come in this period.
bool MemoryMonitor::checkQuota(size_t processThreads)
{
    constexpr u64 rowBytes = 70, otherRowBytes = 50;
    const u32 period = config_.filePeriod(), openNo = shared_.SequenceNo;
    const bool history = fileManager_.checkMaxHistory(config_.maxDayHistory, openNo) &&
                         (!containers_ || containers_->checkMaxHistory(config_.maxDayHistory, openNo));
    u64 otherSeconds = 0;
    for (const ReviewInfo& entry : others_)
        otherSeconds += excess(period, entry.offset);
    const u64 samplesLeft = excess(period, fileTimer_.seconds()) / config_.samplingTime;
    const u64 containerFileBytes = period / config_.samplingTime * rowBytes;
    // With a sampling time of 60 s, two other processes with 3000 s left each need 50 * 6000 / 60
    // = 5000 bytes. The node and three process threads with 40 samples left need 4 * 70 * 40 =
    // 11200. For a period of 3600 s, each container adds 60 * 70 = 4200 bytes and a tenth more,
    // 4620.
    const u64 needed = otherRowBytes * otherSeconds / config_.samplingTime +
                       (isHost_ + processThreads) * rowBytes * samplesLeft +
                       (containerFileBytes + containerFileBytes / 10) *
                           (containers_ ? containers_->getActiveContainersCount() : 0);
    // The history result is joined last, so that the file quota is checked even when the history
    // check has failed.
    return fileManager_.checkFileQuota(config_.filesQuota, needed, config_.minDayHistory, openNo) && history;
}

// Stops the free slots too, because no monitor will ask later processes for rows.
void MemoryMonitor::end()
{
    for (ProcessSlot& slot : shared_.processSlots)
        slot.stopEE = true;
    shared_.ring();
    print.inf("%s: OUT", thread);
}

} // namespace

u32 MemoryCeThread(void* argument)
{
    // Declared first and so destroyed last: the end is reported only after the monitor and its
    // files are gone.
    const ExitHandler exit(argument);
    SharedData& shared = *exit.params.sysInfoShared;
    const bool isHost = !AaStartupRatModeEnabled();
    print.inf("%s: isHost is set to %s", thread, isHost ? "TRUE" : "FALSE");
    applyIdlePolicy();
    MemoryConfigParams config;
    config.downloadConfiguration();
    config.printConfiguration();
    shared.setConfig(config);
    if (!config.valid()) {
        print.inf("%s: OUT incorrect configuration", thread);
        // This lets process threads that are waiting in awaitMonitor give up at once instead of
        // staying until their deadline.
        shared.memoryMonitoringState = MonitoringState::Rejected;
        shared.ring();
        return 0;
    }
    exit.params.setStatus(running);
    MemoryMonitor(exit.params, config, isHost).run();
    return 0;
}

void reloadMemoryConfigurationXml()
{
    print.inf("%s: new configuration will be apply when collecting the sample", __func__);
    shouldReloadXml = true;
}

} // namespace aaSysInfo
