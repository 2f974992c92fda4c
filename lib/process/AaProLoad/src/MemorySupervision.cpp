/*
 * Computes how much of the node's memory is in use, smooths that over time and derives an overload
 * state from it. start() leaves the idle state, arms the periodic timer and takes the first sample
 * at once. snapshot() reads the node's values and hands them to evaluate(), which updates the
 * average, adds a sample to the shared log line and sends an indication when the state changes. In
 * the idle state evaluate() updates and logs the values but never reports an overload.
 */
#include "MemorySupervision.h"
#include "AaConfigRad.h"
#include "AaFile.h"
#include "AaProcFile.h"
#include "CpuMemoryLogLine.h"
#include "Tasks.h"
#include <algorithm>
#include <cstring>
#include <cerrno>
#include <linux/magic.h>
#include <sys/vfs.h>

namespace {
constexpr u32 radCoefficient = aaRadKey("AaProMemoryOverloadCoefficient");
constexpr u32 periodSeconds = 60;
constexpr int listedProcesses = 10;

// The path is looked up on the first call and kept for later ones.
const char* ramPath()
{
    static const char* const path = AaFileGetAbsPath("/ram/"); // never released
    return path ? path : "/ram";
}

// Sets usedKb to the memory that the files of a file system use, or to 0 if it lies on a disk.
bool usedMemory(const char* path, u64& usedKb)
{
    struct statfs info;
    if (statfs(path, &info)) {
        print.err("%s: statvfs() of %s failed: %s", "checkNodeMem", path, strerror(errno));
        return false;
    }
    // Files on a disk take no memory of their own here. In memory, 1000 blocks with 600 free and
    // 4096 bytes each give 400 * 4096 / 1024 = 1600 kB.
    const bool inMemory = info.f_type == TMPFS_MAGIC || info.f_type == RAMFS_MAGIC;
    usedKb = inMemory ? (info.f_blocks - info.f_bfree) * u64(info.f_bsize) / 1024 : 0;
    return true;
}
} // namespace

u64 Mem::NodeMem::available() const
{
    // The kernel counts files in tmpfs as cached, but it can't drop them like other cached pages,
    // so they are taken off again. With 450 kB unused and 80 kB of such files, 370 kB are
    // available. The minimum keeps the unsigned difference from wrapping below zero.
    const u64 unused = memFree + buffers + cached + sRecl;
    return unused - std::min(unused, tmpfs + udev);
}

bool Mem::readNode(NodeMem& node)
{
    char text[4160];
    if (aaReadProcFile("/proc/meminfo", text) <= 0) {
        print.err("%s: Out of data.", "checkNodeMem");
        return false;
    }
    node.memTotal = aaProcNumber(text, "MemTotal:");
    node.memFree = aaProcNumber(text, "MemFree:");
    node.buffers = aaProcNumber(text, "Buffers:");
    node.cached = aaProcNumber(text, "Cached:");
    node.sRecl = aaProcNumber(text, "SReclaimable:");
    return usedMemory(ramPath(), node.tmpfs) && usedMemory("/dev", node.udev);
}

void MemorySupervision::start()
{
    print.dbg("%s: New state (m_id=%d, m_state=BUSY_NOOVERLOAD)", __PRETTY_FUNCTION__, m_id);
    m_state = Supervision::BUSY_NOOVERLOAD;
    // A value of 0 counts as unreadable and keeps the default weight.
    if (const u32 coefficient = AaConfigRadGetValue(radCoefficient))
        m_memoryOverloadCoefficient = coefficient;
    else
        print.err("MemorySupervision::start: Reading R&D Tag unsccessful, default value 60 will be used!");
    m_timerId = startSupervisionTimer(AAPRO_CE_MEMORY_SUPERVISION_TIMER_MSG, m_id, periodSeconds);
    snapshot();
}

void MemorySupervision::stop()
{
    print.dbg("%s: New state (m_id=%d, m_state=IDLE)", __PRETTY_FUNCTION__, m_id);
    m_state = Supervision::IDLE;
    AaSysTimerDelete(m_timerId);
}

void MemorySupervision::snapshot()
{
    print.dbg("%s: (m_id=%d, m_state=%d)", __PRETTY_FUNCTION__, m_id, m_state);
    Mem::readNode(m_nodeMem);
    // evaluate() divides by memTotal, which is 0 until it has been read. A failure to read one of
    // the file systems doesn't stop the evaluation.
    if (m_nodeMem.memTotal)
        evaluate(m_nodeMem);
}

void MemorySupervision::evaluate(const Mem::NodeMem& node)
{
    m_nodeMem = node;
    // Without this limit the percentage could become negative and the used size logged below could
    // wrap.
    const u64 available = std::min(node.available(), node.memTotal);
    const float current = 100 - float(available) * 100 / float(node.memTotal);
    // With a weight of 60, a former value of 50 and a current one of 80, the result is 50 * 0.4 +
    // 80 * 0.6 = 68. The average starts at 0, so a constant 80 percent shows up as 48, 67 and 75
    // in the first three samples.
    const double weight = m_memoryOverloadCoefficient / 100.0;
    const float smoothed = float(m_memoryUsage * (1.0 - weight) + weight * current);
    const u32 currentRounded = u32(current + 0.5);
    // The next step continues from the rounded value, while the comparisons below use the
    // unrounded one.
    m_memoryUsage = u32(smoothed + 0.5);
    print.dbg(
        "%s: (m_memoryUsage=%d, memoryUsage_current=%d, m_memoryOverloadCoefficient=%d, m_overloadLevel=%d)",
        __PRETTY_FUNCTION__, m_memoryUsage, currentRounded, m_memoryOverloadCoefficient, m_request.level);
    print.dbg("%s: (m_nodeMem.memFree=%lu, m_nodeMem.buffers=%lu, m_nodeMem.cached=%lu, m_nodeMem.sRecl=%lu, "
              "m_nodeMem.tmpfs=%lu, m_nodeMem.udev=%lu, m_memoryUsage=%d)",
              __PRETTY_FUNCTION__, node.memFree, node.buffers, node.cached, node.sRecl, node.tmpfs, node.udev,
              m_memoryUsage);
    CpuMemoryLogLine::instance().add(
        MemoryLogData{u32(node.memTotal - available), u32(available), localTimeOrZero()});

    // The two thresholds differ so that a value close to the level doesn't toggle the state. With
    // a level of 80, the overload starts above 80 and ends below 76.
    if (m_state == Supervision::BUSY_NOOVERLOAD && smoothed > float(m_request.level)) {
        print.dbg("%s: New state (m_id=%d, m_state=BUSY_OVERLOAD)", __PRETTY_FUNCTION__, m_id);
        m_state = Supervision::BUSY_OVERLOAD;
        // The client gets the newest unsmoothed percentage, not the average that was compared with
        // the level.
        indicate(EAaProOverloadStatus_Overload, currentRounded);
        log();
    } else if (m_state == Supervision::BUSY_OVERLOAD) {
        if (smoothed < m_request.level * 0.95) {
            print.dbg("%s: New state (m_id=%d, m_state=BUSY_NOOVERLOAD)", __PRETTY_FUNCTION__, m_id);
            m_state = Supervision::BUSY_NOOVERLOAD;
            indicate(EAaProOverloadStatus_NoOverload, currentRounded);
        }
        // During an overload the processes are listed with each sample, including the one that
        // ends it.
        log();
    }
}

void MemorySupervision::indicate(EAaProOverloadStatus status, u32 usage) const
{
    const SAaProCeMemorySupervisionIndMsg indication{m_id, status, usage};
    sendFromService(AAPRO_CE_MEMORY_SUPERVISION_IND_MSG, &indication, sizeof indication, m_request.sicAddr,
                    "MemorySupervision::sendIndication");
}

void MemorySupervision::log() const
{
    print.dbg("%s: (m_id=%d, m_state=%d)", __PRETTY_FUNCTION__, m_id, m_state);
    std::vector<Mem::TaskMem> tasks = Mem::readProcesses();
    const Mem::NodeMem& n = m_nodeMem;
    AaSysLogPrint(Inf,
                  "Memory load status (measurementId=%d, status=%s, overloadLevel=%d, memoryUsage=%d, "
                  "nodeMem={memTotal=%lu,memFree=%lu,buffers=%lu,cached=%lu,sRecl=%lu,tmpfs=%lu,udev=%lu})",
                  m_id, m_state == Supervision::BUSY_OVERLOAD ? "OVERLOAD" : "NO_OVERLOAD", m_request.level,
                  m_memoryUsage, n.memTotal, n.memFree, n.buffers, n.cached, n.sRecl, n.tmpfs, n.udev);
    std::stable_sort(tasks.begin(), tasks.end(), [](const auto& a, const auto& b) { return a.rss > b.rss; });
    AaSysLogPrint(Inf, "Memory consuming tasks - begin:");
    // The number is taken before the list is cut, so it covers all processes that could be read.
    AaSysLogPrint(Inf, "System info (total_num_threads=%d)", int(tasks.size()));
    tasks.resize(std::min<size_t>(tasks.size(), listedProcesses));
    for (const Mem::TaskMem& task : tasks)
        if (task.rss)
            AaSysLogPrint(Inf, "%s", Mem::toText(task).c_str());
    AaSysLogPrint(Inf, "Memory consuming tasks - end.");
}
