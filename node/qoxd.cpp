// The daemon of a node: qoxd EARLY.xml [APPDEF]
//
// EARLY.xml is the native path of the early configuration file, APPDEF the volume path of an application
// definition. The daemon runs in the foreground and writes the log to its standard output. SIGTERM stops the
// node in order, SIGINT at once. When the node is up, the daemon creates the file $QOX_READY_FILE.
#include "AaConfig.h"
#include "AaConfigTag.h"
#include "AaOwnName.h"
#include "AaStartup.h"
#include "AaSysCom.h"
#include "AaXml.h"
#include "FormerNode.h"
#include "QoxApplication.h"
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <malloc.h>
#include <memory>
#include <sstream>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace {
int lockFile = -1;

void letApplicationsStart(u32 isUp)
{
    (void)!pwrite(lockFile, &isUp, sizeof isUp, sizeof(pid_t));
}

// Ends the process if the node has a daemon: a second one would take away the first one's message pool. The
// daemon holds this lock until it ends, and the lock file names its process group. It is a record lock,
// because children do not inherit it. Otherwise, an application that a killed daemon was starting could keep
// out the next daemon.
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
    pid_t group = 0;
    (void)!pread(lockFile, &group, sizeof group, 0);
    FormerNode::clear(group);
    group = getpgrp();
    (void)!pwrite(lockFile, &group, sizeof group, 0);
}

// Returns why the file cannot be used, or NULL. The start itself would go on without the file's tags, and so
// start another node than the intended one.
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

void createReadyFile()
{
    constexpr char parametersInStepTag[] = "qox.service.aaconfig.rad.domain.1.synched";
    const char* path = getenv("QOX_READY_FILE");
    if (!path)
        return;
    // On the master node, the broker server and the R&D master are ready shortly after the start, so this
    // waits for them. Other nodes do not wait, because their master may be down.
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
    // By default, the allocator raises this limit when a large block is freed. After a snapshot, the threads'
    // heaps would then keep its memory.
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    if (const char* fault = realpath(argv[1], early) ? faultOfEarlyFile(early) : strerror(errno)) {
        fprintf(stderr, "qoxd: early configuration file %s: %s\n", argv[1], fault);
        return 2;
    }
    // The program that started the daemon may have blocked signals, or ignored the end of its children.
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    signal(SIGCHLD, SIG_DFL);
    if (getpgrp() != getpid()) // because the stop signals the whole process group
        setsid();
    umask(0002); // the applications' users share the group
    becomeOnlyDaemon();

    AaConfigCeEarlyStartup(early);
    QoxEarlyConfiguration();
    QoxCePreConfiguration();
    AaStartupCeStartup();
    QoxCePostConfiguration();
    FormerNode::endCutOffApplications(); // again: some may have had no socket before
    letApplicationsStart(1);
    if (argc == 3)
        AaStartupFromFile(argv[2]);
    createReadyFile();
    for (;;)
        pause(); // a signal ends the process
}
