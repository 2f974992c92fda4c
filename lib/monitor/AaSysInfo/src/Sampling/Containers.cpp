/*
 * Measures the memory and CPU use of the running LXC containers with the lxc tools and writes a
 * row for each to its own file. With each sample the list of active containers is fetched first,
 * then the records are matched to it, and then each remaining container is measured. A record
 * lives as long as its container stays in the list, because CPU usage is worked out from the
 * difference between two measurements.
 */
#include "Sampling/Containers.h"
#include "AaRunProgram.h"
#include "Files/CommandDump.h"
#include <cerrno>
#include <cmath>

namespace aaSysInfo {
namespace {

constexpr char measuring[] = "takeMeasurements";
constexpr int toolMilliseconds = 10'000;

// The output is parsed even after an error. If it is empty, so is the set, and manageFileHandlers
// then drops every record.
std::set<std::string> findActiveContainers()
{
    print.dbg("%s: Command to execute: %s", __func__, "lxc-ls -1");
    std::string output;
    const int status = aaProgramRun({"lxc-ls", "-1"}, &output, toolMilliseconds);
    if (status == -ETIMEDOUT)
        print.err("%s: pclose() failed for command: %s, errno: %d", __func__, "lxc-ls", -status);
    else if (status < 0)
        print.err("%s: popen() failed, command: %s. LXCs won't be monitored, errno: %d", __func__, "lxc-ls",
                  -status);
    print.dbg("%s: Parsed containers: %s,", __func__, output.c_str());
    std::set<std::string> active;
    for (std::string& name : pieces(output, '\n')) {
        print.inf("%s: %s command output: %s", __func__, "lxc-ls", name.c_str());
        print.dbg("%s: Added container: %s", __func__, name.c_str());
        active.insert(std::move(name));
    }
    return active;
}

// Returns 0 both for a missing label and for a real zero; measure treats the two alike. strtoull
// skips the blanks after the label, so "CPU use:   1200" gives 1200.
u64 figure(const std::string& output, std::string_view label)
{
    const size_t at = output.find(label);
    return at == output.npos ? 0 : strtoull(&output[at + label.size()], nullptr, 10);
}

} // namespace

LxcInfo::LxcData::LxcData(const std::string& name)
    : file(getRuntimeLogFolder(), std::string(lxcInfoFilePrefix) + '_' + name)
{
}

void LxcInfo::manageFileHandlers(const std::set<std::string>& active, u32 sequenceNo)
{
    std::erase_if(containers_, [&](const auto& entry) { return !active.contains(entry.first); });
    for (const std::string& name : active) {
        // Leaves a known container's record as it is, with its last CPU figure, and builds a new
        // one only for a new name.
        const auto [entry, isNew] = containers_.try_emplace(name, name);
        if (isNew)
            print.inf("%s: container was not found in map. Adding new container: %s", __func__, name.c_str());
        if (entry->second.file.turnTo("time stamp;Used memory[kB];Cpu usage[%];\n", sequenceNo))
            continue;
        print.err("%s: FAILED to open fileHandler for node: %s and sequence: %d, LXC won't be monitored.",
                  __func__, name.c_str(), sequenceNo);
        // Without a record the container is not measured in this sample; the next sample adds it
        // again and retries the file.
        containers_.erase(entry);
    }
}

void LxcInfo::measure(const std::string& name, LxcData& container)
{
    const std::string command = "lxc-info -n " + name + " -H -S";
    print.dbg("%s: Command to execute: %s", measuring, command.c_str());
    std::string output;
    const int status = aaProgramRun({"lxc-info", "-n", name, "-H", "-S"}, &output, toolMilliseconds);
    if (status == -ETIMEDOUT)
        print.err("%s: pclose() failed for command: %s, errno: %d", measuring, command.c_str(), -status);
    else if (status < 0)
        return print.err(
            "%s: popen() failed, command: %s. %s won't be monitored in this iteration, errno: %d.", measuring,
            command.c_str(), name.c_str(), -status);
    const u64 cpu = figure(output, "CPU use:"), memory = figure(output, "Memory use:");
    // A stored figure of 0 marks a record that has nothing to compare with yet. Its first good
    // measurement only sets the starting point and writes no row.
    const bool first = container.previousCpuUse == 0;
    // Returns before the stored figure and the timer are replaced, so the next good measurement
    // covers the whole time since the last good one.
    if (!cpu || !memory)
        return print(first ? Inf : Err,
                     "%s: sscanf() for %s failed. Container won't be monitored in this iteration, lxc-info "
                     "result: %s",
                     measuring, name.c_str(), output.c_str());
    // Both parts are in nanoseconds: 1.5e9 of CPU time used within 10e9 gives 15 %. The exchanges
    // store the new figure and restart the timer while the old values are used here.
    const double cpuUsage = 100.0 * double(excess(cpu, std::exchange(container.previousCpuUse, cpu))) /
                            double(std::exchange(container.sinceMeasurement, {}).nanoseconds());
    print.dbg("%s: Memory usage: %llu bytes, CPU usage: %f %% for LXC: %s", measuring, ull(memory), cpuUsage,
              name.c_str());
    if (!first)
        container.file.write(aaFormat("%s;%lld;%lld;\n", TimeFormat::getTime(true).c_str(),
                                      std::llround(double(memory) / 1000), std::llround(cpuUsage)));
}

void LxcInfo::takeMeasurements(u32 sequenceNo)
{
    manageFileHandlers(findActiveContainers(), sequenceNo);
    for (auto& [name, container] : containers_)
        measure(name, container);
}

} // namespace aaSysInfo
