// What a killed daemon leaves of its node: shared objects, and applications that go on with them. The next
// daemon of that name ends these and removes those, or the node would be two.
#pragma once
#include "AaShm.h"
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace FormerNode {

// "-<uid>-<node name>", which ends the name of every shared object of this node.
inline std::string objectSuffix()
{
    return "-" + std::to_string(AaGpuHelpersSharedObjectGetUid()) + "-" + AaGpuHelpersSharedObjectGetCeName();
}

inline bool carriesNodeName(const std::filesystem::path& process)
{
    const std::string name = std::string("QOX_CE_NAME=") + AaGpuHelpersSharedObjectGetCeName();
    std::ifstream environment(process / "environ");
    for (std::string line; std::getline(environment, line, '\0');)
        if (line == name)
            return true;
    return false;
}

// Whether a process has this one of the killed daemon's shared objects, whose names have been removed. Those
// of a node in a container stand under the same names, on another device.
inline bool hasMapped(const std::string& process, const std::string& object)
{
    struct stat folder = {};
    stat("/dev/shm", &folder);
    char device[32];
    snprintf(device, sizeof device, " %02x:%02x ", major(folder.st_dev), minor(folder.st_dev));
    const std::string end = objectSuffix() + " (deleted)";
    std::ifstream maps("/proc/" + process + "/maps");
    for (std::string line; std::getline(maps, line);)
        if (line.find("/QOX-" + object) != line.npos && line.ends_with(end) && line.find(device) != line.npos)
            return true;
    return false;
}

// Mapped first and for life, and made only once by each daemon.
inline constexpr char earlyFile[] = "AACONFIG_EARLY_FILE";

// An application's start maps the table last.
inline bool isStarting(const std::string& process)
{
    return hasMapped(process, earlyFile) && !hasMapped(process, "AASHELL_PROC_TABLE");
}

// Ends what still runs of a killed daemon's node: processes of its group that carry this node's name, for the
// group's number may have found other owners since, and applications in the middle of their start.
inline void endOldApplications(pid_t group)
{
    const bool hadOwnGroup = group != 0 && group != getpgrp();
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        const std::filesystem::path& process = entry.path();
        const pid_t pid = atoi(process.filename().c_str());
        if (pid > 0 && ((hadOwnGroup && getpgid(pid) == group && carriesNodeName(process)) ||
                        isStarting(process.filename())))
            kill(pid, SIGKILL);
    }
}

// Others may have started applications outside that group. They would go on with the old node's memory, out
// of reach for the new one; whoever cares for them starts them again. Each has a socket named after its
// shell's EU; who has left the node has none, and lives on. So does the application that has just started
// this daemon.
inline void endCutOffApplications()
{
    const std::string end = std::string("-") + AaGpuHelpersSharedObjectGetCeName();
    const char* application = getenv("QOX_APPLICATION");
    const std::string starter = std::string("/proc/") + (application ? application : "") + "/task/";
    for (const auto& entry : std::filesystem::directory_iterator("/dev/shm")) {
        const std::string name = entry.path().filename();
        int eu;
        if (sscanf(name.c_str(), "QOX-AASHELL-SOCKET-%d-", &eu) == 1 && name.ends_with(end) &&
            hasMapped(std::to_string(eu), earlyFile) &&
            access((starter + std::to_string(eu)).c_str(), F_OK) != 0)
            kill(eu, SIGKILL);
    }
}

inline void removeStaleObjects()
{
    const std::string end = objectSuffix();
    for (const auto& entry : std::filesystem::directory_iterator("/dev/shm")) {
        const std::string name = entry.path().filename();
        if ((name.starts_with("QOX-") || name.starts_with("sem.qox-")) && name.ends_with(end))
            unlink(entry.path().c_str());
    }
}

// group: of the killed daemon's processes, 0 when there was none.
inline void clear(pid_t group)
{
    removeStaleObjects(); // before: else one that starts just now could still take them
    endOldApplications(group);
    endCutOffApplications();
    removeStaleObjects(); // what they have made meanwhile
}

} // namespace FormerNode
