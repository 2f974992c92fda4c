/*
 * Collects the memory figures of the node and of processes, and formats them as rows with matching
 * headers. The node's figures join /proc/meminfo with the state of the file systems, because files
 * in a tmpfs take memory that the kernel reports as cache. The figures of a process come from
 * getProcessMemory, and for this process also from the allocator. Each header must name its
 * columns in the order in which the snapshot function passes its figures to row().
 */
#include "Sampling/Memory.h"
#include "AaNativePath.h"
#include "Sampling/Proc.h"
#include <cstring>
#include <linux/magic.h>
#include <malloc.h>
#include <sys/vfs.h>

namespace aaSysInfo::memory {
namespace {

using processesInfoSource::getProcessMemory;

struct VolumePaths {
    static std::string pathOf(const char* volume, const char* otherwise)
    {
        const std::string native = aaNativePath(volume);
        return native.empty() ? otherwise : native;
    }
    std::string ram = pathOf("/ram/", "/ram"), rom = pathOf("/rom/", "/rom"),
                rpram = pathOf("/rpram/", "/var/log");
};

const VolumePaths& volumePaths()
{
    // Created on first use and never freed, so the paths stay usable while other static objects
    // are destroyed at exit.
    static const VolumePaths& paths = *new VolumePaths;
    return paths;
}

// Asks for the state of the file system once, on construction. If that fails, found is false and
// the sizes stay 0.
struct FileSystem {
    explicit FileSystem(const std::string& path)
    {
        struct statfs state;
        found = statfs(path.c_str(), &state) == 0;
        if (!found)
            return;
        const u64 unit = u64(state.f_frsize);
        // Multiplying before dividing keeps units below 1 KiB from being rounded to nothing. 1000
        // blocks with 200 free and a unit of 4096 give 3200 KiB used of 4000.
        space = {excess(state.f_blocks, state.f_bfree) * unit / kiB, state.f_blocks * unit / kiB};
        if (u32(state.f_type) == TMPFS_MAGIC || u32(state.f_type) == RAMFS_MAGIC)
            usedMemory = space.used;
    }
    bool found;
    VolumeSpace space;
    u64 usedMemory = 0; // the kernel counts it as cache, but cannot free it
};

SystemMemoryInfo getSystemMemory()
{
    // The optionals tell a missing label from a figure of 0. LowFree and LowTotal appear only on
    // kernels with high memory, so they may be missing and then count as 0; the other six are
    // required.
    std::optional<u64> total, free, buffers, cached, reclaimable, unreclaim, lowFree, lowTotal;
    const std::pair<const char*, std::optional<u64>*> items[] = {
        {"MemTotal:", &total},           {"MemFree:", &free},
        {"Buffers:", &buffers},          {"Cached:", &cached},
        {"SReclaimable:", &reclaimable}, {"SUnreclaim:", &unreclaim},
        {"LowFree:", &lowFree},          {"LowTotal:", &lowTotal}};
    if (!forEachLine("/proc/meminfo", [&](const std::string& line) {
            // The label must stand at the start of the line, so "SwapCached:" is not taken for
            // "Cached:".
            for (const auto& [label, item] : items)
                if (const auto number = numberBehind(line, label))
                    *item = number;
            return true;
        })) {
        print.err("%s: OUT FAILED to open /proc/meminfo errno=%d:%s", __func__, errno, strerror(errno));
        return {};
    }
    const FileSystem ram(volumePaths().ram), devices("/dev");
    if (!total || !free || !buffers || !cached || !reclaimable || !unreclaim || !ram.found ||
        !devices.found) {
        print.err("%s: OUT FAILED to find system info isMemTotalFound=%d isMemFreeFound=%d        "
                  "isBuffersFound=%d isCachedFound=%d isSReclFound=%d isRamUsageFound=%d isUdevUsageFound=%d "
                  "isUptimeFound=%d isSUnreclaimFound=%d",
                  __func__, !!total, !!free, !!buffers, !!cached, !!reclaimable, ram.found, devices.found,
                  true, !!unreclaim);
        return {};
    }
    // Buffers, cache and reclaimable slab can be freed, so they count as unused, but the files
    // held in memory are added back. With total 8000, free 2000, buffers 100, cached 3000,
    // reclaimable 400 and 500 in /ram, the result is 8500 - 5500 = 3000.
    const u64 used =
        excess(*total + ram.usedMemory + devices.usedMemory, *free + *buffers + *cached + *reclaimable);
    // The sources are read one after another and may not fit together exactly, so the used memory
    // is capped at the total.
    return {processesInfoSource::getSysUptime(),
            *total,
            std::min(used, *total),
            *unreclaim,
            lowFree.value_or(0),
            lowTotal.value_or(0)};
}

FileSystemMemory getFileSystemUsage()
{
    const FileSystem ram(volumePaths().ram), rom(volumePaths().rom), rpram(volumePaths().rpram);
    // One volume that cannot be read gives zeros for all three.
    if (ram.found && rom.found && rpram.found)
        return {ram.space, rom.space, rpram.space};
    print.err("%s: OUT FAILED to find system info isRamUsageFound=%d isRomUsageFound=%d isRpramUsageFound=%d",
              __func__, ram.found, rom.found, rpram.found);
    return {};
}

// Returns a note if the program lies on a squashfs, because its code is then unpacked into memory.
const char* getProcessSquashfsInfo()
{
    // The check runs once, on first use, so the note is logged at most one time.
    static const bool used = [] {
        struct statfs state;
        if (statfs("/proc/self/exe", &state) || u32(state.f_type) != SQUASHFS_MAGIC)
            return false;
        print.inf("%s: squashfs used procName=%s", "getProcessSquashfsInfo", getProcessName().c_str());
        return true;
    }();
    return used ? ",squashfs used" : "";
}

std::string codeColumn(u64 codeSize)
{
    return aaFormat("Loaded process code section [kB] (Total:%llu kB%s);\n", ull(codeSize),
                    getProcessSquashfsInfo());
}

std::string row(bool withMicroseconds, std::initializer_list<u64> figures)
{
    std::string text = TimeFormat::getTime(withMicroseconds) + ';';
    for (const u64 figure : figures)
        text += std::to_string(figure) + ';';
    return text + '\n';
}

} // namespace

std::string getSystemInfoHeader()
{
    // A whole measurement is taken just for the totals, which the rows do not carry. If it fails,
    // the header shows totals of 0.
    const SystemMemoryInfo system = getSystemMemory();
    const FileSystemMemory volumes = getFileSystemUsage();
    return aaFormat(
        "time stamp;Uptime [s];System used memory [kB] (Total:%llu kB);/ram/ usage [kB] (Total:%llu "
        "kB);/rom/ usage [kB] (Total:%llu kB);/rpram/ usage [kB] (Total:%llu kB);Slab memory usage "
        "[kB];Low free memory [kB] (Total: %u kB);\n",
        ull(system.memTotal), ull(volumes.ram.total), ull(volumes.rom.total), ull(volumes.rpram.total),
        u32(system.lowTotal));
}

InfoToMonitorSystemMemory getSystemInfoSnapshot(bool withMicroseconds)
{
    const SystemMemoryInfo system = getSystemMemory();
    const FileSystemMemory volumes = getFileSystemUsage();
    // A failed measurement still gives a full row, with zeros in its columns.
    return {system, volumes,
            row(withMicroseconds, {system.uptime, system.usedMemory, volumes.ram.used, volumes.rom.used,
                                   volumes.rpram.used, system.sUnreclaim, system.lowFree})};
}

const std::string& getProcessName()
{
    // The first result is kept for the life of the process, even if it is empty because the link
    // could not be read.
    static const std::string& path = *new std::string(processesInfoSource::getProcessName(0));
    return path;
}

std::string getProcessInfoHeader()
{
    const u64 codeSize = getProcessMemory(0).codeSize;
    // The size is also 0 if no mapping matched the executable. The header is returned all the
    // same.
    if (codeSize == 0)
        print.wrn("%s: OUT FAILED to get the code size getProcessName()=%s", "getProcessCodeSize",
                  getProcessName().c_str());
    return "time stamp;USS [kB];PSS [kB];System [kB];Alloc [kB];Free [kB];" + codeColumn(codeSize);
}

ProcessInfoSnapshot getProcessInfoSnapshot(bool withMicroseconds)
{
    const auto usage = getProcessMemory(0);
    // hblkhd counts the blocks that were mapped separately. They are outside the arena and all in
    // use, so they belong to both System and Alloc. An arena of 10 MiB with 6 in use and 4 free,
    // plus 2 mapped, gives System 12, Alloc 8 and Free 4.
    const struct mallinfo2 heap = mallinfo2();
    return {usage.pss, row(withMicroseconds,
                           {usage.uss, usage.pss, (heap.arena + heap.hblkhd) / kiB,
                            (heap.uordblks + heap.hblkhd) / kiB, heap.fordblks / kiB, usage.loadedCode})};
}

std::string getOtherProcessHeader(i32 pid)
{
    const u64 codeSize = getProcessMemory(pid).codeSize;
    print.dbg("%s: pid=%d, Size=%llu", "getProcessCodeSize", pid, ull(codeSize));
    return "time stamp;USS [kB];PSS [kB];" + codeColumn(codeSize);
}

ProcessInfoSnapshot getOtherProcessSnapshot(i32 pid)
{
    const auto usage = getProcessMemory(pid);
    return {usage.pss, row(false, {usage.uss, usage.pss, usage.loadedCode})};
}

} // namespace aaSysInfo::memory
