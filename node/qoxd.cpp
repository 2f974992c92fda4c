// The daemon of a node: qoxd EARLY.xml [APPDEF]
//
// EARLY.xml is the native path of the early configuration file, APPDEF the volume path of an application
// definition. Runs in the foreground, its standard output is the log. SIGTERM stops the node in order, SIGINT
// at once. When the node is up it creates the file named by QOX_READY_FILE.
#include "AaConfig.h"
#include "AaShm.h"
#include "AaConfigTag.h"
#include "AaOwnName.h"
#include "AaStartup.h"
#include "AaSysCom.h"
#include "AaXml.h"
#include "QoxApplication.h"
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <memory>
#include <sstream>
#include <string>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {
// "-<uid>-<node name>", which ends the name of every shared object of this node.
std::string objectSuffix()
{
    return "-" + std::to_string(AaGpuHelpersSharedObjectGetUid()) + "-" + AaGpuHelpersSharedObjectGetCeName();
}

bool carriesNodeName(const std::filesystem::path& process)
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
bool hasMapped(const std::string& process, const std::string& object)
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
constexpr char earlyFile[] = "AACONFIG_EARLY_FILE";

// An application's start maps the table last.
bool isStarting(const std::string& process)
{
    return hasMapped(process, earlyFile) && !hasMapped(process, "AASHELL_PROC_TABLE");
}

// Ends what still runs of a killed daemon's node: processes of its group that carry this node's name, for the
// group's number may have found other owners since, and applications in the middle of their start.
void endOldApplications(pid_t group)
{
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        const std::filesystem::path& process = entry.path();
        const pid_t pid = atoi(process.filename().c_str());
        if (pid > 0 && ((group != 0 && getpgid(pid) == group && carriesNodeName(process)) ||
                        isStarting(process.filename())))
            kill(pid, SIGKILL);
    }
}

// Others may have started applications outside that group. They would go on with the old node's memory, out
// of reach for the new one; whoever cares for them starts them again. Each has a socket named after its
// shell's EU; who has left the node has none, and lives on. So does the application that has just started
// this daemon.
void endCutOffApplications()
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

// What a killed daemon of the same name left.
void removeStaleObjects()
{
    const std::string suffix = objectSuffix();
    DIR* folder = opendir("/dev/shm");
    if (!folder)
        return;
    while (const dirent* entry = readdir(folder)) {
        const std::string name = entry->d_name;
        if ((name.starts_with("QOX-") || name.starts_with("sem.qox-")) && name.ends_with(suffix))
            unlinkat(dirfd(folder), name.c_str(), 0);
    }
    closedir(folder);
}

int lockFile = -1;

void letApplicationsStart(u32 isUp)
{
    (void)!pwrite(lockFile, &isUp, sizeof isUp, sizeof(pid_t));
}

// A second daemon would take the message pool away from under the first one's node. The lock, held for life,
// names the process group of its owner. It is a record lock, which no child inherits: an application that
// a killed daemon was just starting must not keep the next daemon out.
void becomeOnlyDaemon()
{
    char path[PATH_MAX];
    qoxDaemonLockPath(path, sizeof path);
    const auto openLock = [&](int flags) {
        return (lockFile = open(path, O_RDWR | O_CLOEXEC | O_NOFOLLOW | flags, 0660)) >= 0;
    };
    if (!aaTakeName(
            path, [&] { return openLock(0); }, [&] { return openLock(O_CREAT | O_EXCL); })) {
        fprintf(stderr, "qoxd: %s: %s\n", path, errno == EPERM ? "belongs to another user" : strerror(errno));
        exit(1);
    }
    if (lockf(lockFile, F_TLOCK, 0) != 0) {
        fprintf(stderr, "a daemon of this node is running already\n");
        exit(1);
    }
    letApplicationsStart(0);
    removeStaleObjects(); // before: else one that starts just now could still take them
    pid_t group = 0;
    (void)!pread(lockFile, &group, sizeof group, 0);
    endOldApplications(group == getpgrp() ? 0 : group);
    endCutOffApplications();
    group = getpgrp();
    (void)!pwrite(lockFile, &group, sizeof group, 0);
}

// The start would go on without the file's tags, as a node that is not the one that was meant.
const char* faultOfEarlyFile(const char* path)
{
    std::ifstream file(path);
    if (!file)
        return strerror(errno);
    std::ostringstream text;
    if (!(text << file.rdbuf()))
        return "empty or unreadable";
    AaGpuXmlParser parser;
    const std::unique_ptr<AaGpuXmlNode> document(parser.AaGpuXmlParse(text.str()));
    return document && parser.AaGpuXmlSucceeded() && document->AaGpuXmlHasChildren() ? nullptr
                                                                                     : "not well-formed XML";
}

void tellReady()
{
    constexpr char parametersInStepTag[] = "qox.service.aaconfig.rad.domain.1.synched";
    const char* path = getenv("QOX_READY_FILE");
    if (!path)
        return;
    // The broker's server and the R&D master come up just behind the start, and whoever waits for the node
    // means them too. Other nodes cannot wait for them: their master may be away.
    for (int ms = 0; ms < 3000 && AaSysComGetIsMasterNode() && !AaConfigTagIsSet(parametersInStepTag); ++ms)
        usleep(1000);
    close(open(path, O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
}
} // namespace

int main(int argc, char** argv)
{
    qoxOpenStandardDescriptors();
    char early[PATH_MAX];
    if (argc < 2 || argc > 3 || argv[1][0] == '-') {
        fprintf(stderr, "usage: %s EARLY.xml [APPDEF]\n", argv[0]);
        return 2;
    }
    // Left alone, the allocator raises this limit when a large block is freed. From then on each thread's
    // heap keeps what one snapshot needed.
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    if (const char* fault = realpath(argv[1], early) ? faultOfEarlyFile(early) : strerror(errno)) {
        fprintf(stderr, "qoxd: early configuration file %s: %s\n", argv[1], fault);
        return 2;
    }
    if (getpgrp() != getpid()) // the stop signals the whole process group
        setsid();
    umask(0002); // the applications' users share the group
    becomeOnlyDaemon();
    removeStaleObjects();

    AaConfigCeEarlyStartup(early);
    QoxEarlyConfiguration();
    QoxCePreConfiguration();
    AaStartupCeStartup();
    QoxCePostConfiguration();
    endCutOffApplications(); // again: one that was just starting its shell had no socket yet
    letApplicationsStart(1);
    if (argc == 3)
        AaStartupFromFile(argv[2]);
    tellReady();
    for (;;)
        pause(); // the process ends by its signals
}
