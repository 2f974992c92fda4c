/*
 * Checks samples of memory, directories and processes against fixed limits, and reports the moment
 * when a state changes, not how long it lasts. The three handlers follow one scheme: they compare
 * a value with its limit, compare the outcome with the remembered state, and log and publish when
 * the two differ. The remembered state changes before the publishing, so a change is reported
 * once. A measurement id ties the end of an overload to its begin. Directories are measured here,
 * while memory and process figures come in with the caller's sample.
 */
#include "Limits/MemoryOverload.h"
#include "AaGuards.h"
#include "AaNativePath.h"
#include "Sampling/Review.h"
#include <dirent.h>
#include <sys/stat.h>

namespace aaSysInfo {
namespace {

// A status other than overloadBegin gives "END".
const char* getOverloadStatusName(u32 status)
{
    return status == overloadBegin ? "BEGIN" : "END";
}

// Logs the first ten entries in the order in which processesByUss returns them. With four
// processes the loop stops after [4/10].
void printMemoryOverload(u32 severity)
{
    constexpr u32 top = 10;
    const ReviewList list = processesByUss();
    overloadPrint(severity, "START memory usage report for top %u processes", top);
    for (u32 i = 0; i < std::min<size_t>(top, list.size()); ++i) {
        const MemoryReviewInfo& memory = list[i].memory;
        overloadPrint(severity,
                      "top memory usage processes [%u/%u] process=%s pid=%u uss=%ldkB rss=%ldkB pss=%ldkB",
                      i + 1, top, list[i].name.c_str(), list[i].pid, long(memory.uss / kiB),
                      long(memory.rss / kiB), long(memory.pss / kiB));
    }
    overloadPrint(severity, "END memory usage report");
}

// Publishes no indication, but logs every sample that exceeds the limit.
void monitorVolume(const char* type, const memory::VolumeSpace& space, u32 percent)
{
    // A limit of 0, from an unknown total or from 0 percent, switches the check off and also keeps
    // the division below from dividing by zero. With a total of 500000 and 80 percent the limit is
    // 400000, so 450000 in use is logged as 90%.
    if (const u64 limit = space.total * percent / 100; limit && space.used > limit)
        overloadPrint.err(
            "Memory quota exceeded type=%s value=%lld[kB] %lld[%%] totalMemory=%lld[kB] limit=%u[%%]", type,
            ull(space.used), ull(space.used * 100 / space.total), ull(space.total), percent);
}

// If no native path can be found, the name comes back unchanged, so the directory keeps its place
// in the list and its quota.
std::string getAbsPath(const std::string& name)
{
    if (!AaFileIsValidPathNotation(name.c_str()))
        return name;
    if (std::string native = aaNativePath(name); !native.empty())
        return native;
    print.err("%s: FAILED in AaFileGetAbsPath path=%s", __func__, name.c_str());
    return name;
}

// Returns the size in bytes. Any process may have made these folders, so deep ones must not exhaust the stack
// or the descriptors.
u64 getDirSize(const std::string& root)
{
    // A longer path is skipped together with everything below it.
    constexpr size_t longestPath = 999;
    const AaCancelGuard cancel;
    u64 sum = 0;
    // Folders still to be read wait in a list instead of in recursive calls. Each is closed before
    // the next is opened, so one descriptor is enough at any depth. A folder that cannot be opened
    // adds nothing to the sum.
    for (std::vector<std::string> ahead{root}; !ahead.empty();) {
        const std::string path = std::move(ahead.back());
        ahead.pop_back();
        DIR* folder = opendir(path.c_str());
        if (!folder)
            continue;
        while (const dirent* entry = readdir(folder)) {
            const std::string_view name = entry->d_name;
            std::string child = path + '/' + entry->d_name;
            struct stat state;
            // lstat describes a link itself, not its target. So a link to a folder does not count
            // as a folder below and is never entered, and links that form a circle cannot keep the
            // loop running.
            if (name == "." || name == ".." || child.size() > longestPath || lstat(child.c_str(), &state))
                continue;
            if (S_ISDIR(state.st_mode)) {
                // The path is moved away here, so child must not be used after this in the same
                // pass.
                ahead.push_back(std::move(child));
            } else if (!S_ISLNK(state.st_mode) || stat(child.c_str(), &state) == 0) {
                // For a link, stat replaces the link's own state with that of its target, whose
                // size is then added. A link without a reachable target adds nothing.
                print.dbg("%s: file=%s size=%llu [B]", __func__, child.c_str(), ull(state.st_size));
                // ~sum is the room left up to the largest u64, so the sum stops there instead of
                // wrapping round. With 5 bytes of room, a file of 9 bytes adds 5.
                sum += std::min(u64(state.st_size), ~sum);
            }
        }
        closedir(folder);
    }
    return sum;
}

} // namespace

MemoryOverloadMsgHandler::MemoryOverloadMsgHandler(const SystemMemoryQuota& quota, Publisher publish)
    : quota_(quota), publish_(std::move(publish))
{
    // This snapshot serves the log lines below, which show each percentage as an amount too. The
    // limits are kept as percentages and applied to the totals of each later sample.
    const auto now = memory::getSystemInfoSnapshot(false);
    const auto tell = [](const char* name, u32 percent, u64 total) {
        overloadPrint.inf("%s: %s=%u%% %llukB", "MemoryOverloadMsgHandler", name, percent,
                          ull(total * percent / 100));
    };
    tell("maxUsedSystemMemory", quota.maxUsedSystemMemory, now.system.memTotal);
    tell("maxUsedRam", quota.maxUsedRam, now.volumes.ram.total);
    tell("maxUsedRom", quota.maxUsedRom, now.volumes.rom.total);
    tell("maxUsedRpram", quota.maxUsedRpram, now.volumes.rpram.total);
}

void MemoryOverloadMsgHandler::monitorUsage(const memory::InfoToMonitorSystemMemory& sample)
{
    monitorVolume("ram", sample.volumes.ram, quota_.maxUsedRam);
    monitorVolume("rom", sample.volumes.rom, quota_.maxUsedRom);
    monitorVolume("rpram", sample.volumes.rpram, quota_.maxUsedRpram);
    // Without a total there is no percentage. The state stays as it was, so an overload that has
    // begun remains open.
    if (sample.system.memTotal == 0)
        return;
    // The division drops the fraction: with a limit of 85, a load of 85.9% counts as 85 and is not
    // yet above.
    const u32 load = u32(sample.system.usedMemory * 100 / sample.system.memTotal);
    const bool above = load > quota_.maxUsedSystemMemory;
    // Stores the new state and compares it with the old one in one step. A first sample within the
    // limit changes nothing and so stays silent.
    if (std::exchange(inOverload_, above) == above)
        return;
    const SAaSysInfoMemoryOverloadIndMsg message{measurementId_, above ? overloadBegin : overloadEnd, load,
                                                 quota_.maxUsedSystemMemory};
    overloadPrint(above ? Err : Inf,
                  "Memory overload %s measurementId=%u currentLoad=%u%% definedThreshold=%u%%",
                  above ? "START" : "END", measurementId_, load, message.definedThreshold);
    printMemoryOverload(above ? Err : Inf);
    publish_(AASYSINFO_MEMORY_OVERLOAD_IND_MSG, &message, sizeof message);
    // The id moves on after the end has been published, so begin and end carry the same one. The
    // first overload has id 0.
    if (!above)
        ++measurementId_;
}

FsOverloadMsgHandler::FsOverloadMsgHandler(const std::vector<NamedQuota>& quotas, Publisher publish)
    : publish_(std::move(publish))
{
    for (const auto& [name, limit] : quotas) {
        directories_.push_back({getAbsPath(name), limit});
        overloadPrint.inf("%s: quota=%u [KiB] path=%s absPath=%s", __func__, limit, name.c_str(),
                          directories_.back().path.c_str());
    }
}

void FsOverloadMsgHandler::monitorUsage()
{
    for (DirQuota& directory : directories_) {
        // Whole KiB, rounded down, to match the unit of the quota.
        const u64 size = getDirSize(directory.path) / kiB;
        print.dbg("%s: quota=%u dirSize=%llu [KiB] overloadStatus=%d dir=%s", __func__, directory.quota,
                  ull(size), directory.inOverload ? overloadBegin : overloadEnd, directory.path.c_str());
        const bool above = size > directory.quota;
        // Equality must be tested first, because the exchange would already store "not above".
        // With a quota of 100, a size of 101 begins an overload, 100 leaves it open and 99 ends
        // it.
        if (size == directory.quota || std::exchange(directory.inOverload, above) == above)
            continue;
        // A new id is drawn at the begin and stays in the entry, so the end can repeat it.
        if (above)
            directory.measurementId = nextId_++;
        SAaSysInfoFsOverloadIndMsg message{directory.measurementId, above ? overloadBegin : overloadEnd, size,
                                           directory.quota};
        // copy writes no terminator. The message starts zeroed and its last byte is left alone, so
        // a longer path is cut but still ends with a zero.
        directory.path.copy(message.fsPath, sizeof message.fsPath - 1);
        overloadPrint(above ? Err : Vip,
                      "%s: AASYSINFO_FS_OVERLOAD_IND_MSG measurementId=%u overloadStatus=%s currentLoad=%llu "
                      "[KiB] definedThreshold=%u [KiB] fsPath=%s",
                      "publishMesage", message.measurementId, getOverloadStatusName(message.overloadStatus),
                      ull(size), directory.quota, directory.path.c_str());
        publish_(AASYSINFO_FS_OVERLOAD_IND_MSG, &message, sizeof message);
    }
}

ApplicationOverloadMsgHandler::ApplicationOverloadMsgHandler(const std::vector<NamedQuota>& quotas,
                                                             Publisher publish)
    : publish_(std::move(publish))
{
    for (const auto& [name, limit] : quotas)
        if (name == "???") {
            lowWaterMarkPssLimit_ = limit;
            overloadPrint.inf("%s: lowWaterMarkPssLimit=%u [KiB]", __func__, limit);
        } else {
            limits_.try_emplace(name, limit);
            shortenedLimits_.try_emplace(name.substr(0, sizeof ProcessSlot::eeName - 1), limit);
            shortenedLimits_.try_emplace(listedName(name), limit);
            overloadPrint.inf("%s: processName=%s PssLimit=%u [KiB]", __func__, name.c_str(), limit);
        }
}

// An exact match with a configured name goes before a match with a shortened one. The default
// comes last.
u32 ApplicationOverloadMsgHandler::limitFor(const std::string& name) const
{
    for (const auto* limits : {&limits_, &shortenedLimits_})
        if (const auto own = limits->find(name); own != limits->end())
            return own->second;
    return lowWaterMarkPssLimit_;
}

void ApplicationOverloadMsgHandler::monitorUsage(const std::vector<ApplicationInfo>& applications)
{
    std::set<i32> listed;
    for (const ApplicationInfo& application : applications) {
        if (!listed.insert(application.pid).second) // listed twice: it took its slot during this sample
            continue;
        const u32 limit = limitFor(application.name);
        print.dbg("%s: application=%s PID=%d pssUsage=%llu [KiB] memoryThreshold=%u [KiB]", __func__,
                  application.name.c_str(), application.pid, ull(application.pss), limit);
        checkOverloadStatus(application, limit);
    }
    // A process missing from this sample is taken as ended, and its last record is reused with a
    // usage of 0.
    for (auto& [pid, message] : tracked_)
        if (!listed.contains(pid)) {
            print.inf("%s: cancel overload for dead application application=%s PID=%d", __func__,
                      message.applicationName, pid);
            message.overloadStatus = overloadEnd;
            message.pssUsage = 0;
            publishMesage(message);
        }
    // Erasing has to wait until the loop above is done, as it would invalidate the iterator there.
    // Without it, the same process would be reported as ended with every sample.
    std::erase_if(tracked_, [&](const auto& entry) { return !listed.contains(entry.first); });
}

// Keeps one record for each pid. With a limit of 1000, a usage of 1001 begins an overload with a
// new id, 1000 changes nothing, 999 ends it with the same id, and 1001 after that begins another
// with the next id.
void ApplicationOverloadMsgHandler::checkOverloadStatus(const ApplicationInfo& application, u32 limit)
{
    const auto last = tracked_.find(application.pid);
    const bool inOverload = last != tracked_.end() && last->second.overloadStatus == overloadBegin;
    if (application.pss > limit && !inOverload) {
        auto& message = tracked_[application.pid];
        // This also overwrites the record of an earlier overload of the same pid and zeroes the
        // name, so the copy below stays terminated.
        message = {nextId_++, overloadBegin, application.pid, 0, application.pss, limit};
        application.name.copy(message.applicationName, sizeof message.applicationName - 1);
        publishMesage(message);
    } else if (application.pss < limit && inOverload) {
        // inOverload implies that last points to an entry, so it may be dereferenced here.
        last->second.overloadStatus = overloadEnd;
        last->second.pssUsage = application.pss;
        publishMesage(last->second);
    }
}

void ApplicationOverloadMsgHandler::publishMesage(const SAaSysInfoApplicationOverloadIndMsg& message) const
{
    overloadPrint(message.overloadStatus == overloadBegin ? Err : Vip,
                  "%s: AASYSINFO_APPLICATION_OVERLOAD_IND_MSG START measurementId=%u overloadStatus=%s "
                  "pssUsage=%llu [KiB] pssLimit=%llu [KiB] applicationName=%s pid=%d",
                  __func__, message.measurementId, getOverloadStatusName(message.overloadStatus),
                  ull(message.pssUsage), ull(message.pssLimit), message.applicationName, message.pid);
    publish_(AASYSINFO_APPLICATION_OVERLOAD_IND_MSG, &message, sizeof message);
}

} // namespace aaSysInfo
