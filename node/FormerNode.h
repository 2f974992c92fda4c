// A killed daemon leaves shared objects, and applications that still use them. The next daemon of the same
// node removes the objects and ends the applications. Otherwise there would be two nodes of this name.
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

// Returns whether the process still maps the killed daemon's object, whose file has been removed. Compares
// the device, too, because the node of a container may have objects with the same names.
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

// Each process maps this object first and keeps it. Each daemon creates it only once.
inline constexpr char earlyFile[] = "AACONFIG_EARLY_FILE";

// An application maps the shell's table at the end of its start.
inline bool isStarting(const std::string& process)
{
    return hasMapped(process, earlyFile) && !hasMapped(process, "AASHELL_PROC_TABLE");
}

// Ends the processes of the killed daemon's group, and applications that are still starting. The group's
// number may have been reused, so a process of the group must also have this node's name in its environment.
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

// Ends applications that were not started by the killed daemon. The new node cannot reach them, because they
// use the old node's memory. An application is found by the socket of its shell, whose name contains an EU
// id. Two kinds are left alone: an application that has stopped its services (it has no socket), and the one
// that started this daemon.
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

// group: the process group of the killed daemon, 0 if there was none.
inline void clear(pid_t group)
{
    removeStaleObjects(); // first, so that an application that is starting cannot use them
    endOldApplications(group);
    endCutOffApplications();
    removeStaleObjects(); // objects that the applications have made meanwhile
}

} // namespace FormerNode
