// The daemon of a node: qoxd EARLY.xml [APPDEF]
//
// EARLY.xml is the native path of the early configuration file, APPDEF the volume path of an application
// definition. Runs in the foreground, its standard output is the log. SIGTERM stops the node in order, SIGINT
// at once. When the node is up it creates the file named by QOX_READY_FILE.
#include "AaConfig.h"
#include "AaConfigTag.h"
#include "AaOwnName.h"
#include "AaStartup.h"
#include "AaSysCom.h"
#include "AaXml.h"
#include "FormerNode.h"
#include "QoxApplication.h"
#include <climits>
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
    pid_t group = 0;
    (void)!pread(lockFile, &group, sizeof group, 0);
    FormerNode::clear(group);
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

    AaConfigCeEarlyStartup(early);
    QoxEarlyConfiguration();
    QoxCePreConfiguration();
    AaStartupCeStartup();
    QoxCePostConfiguration();
    FormerNode::endCutOffApplications(); // again: one that was just starting its shell had no socket yet
    letApplicationsStart(1);
    if (argc == 3)
        AaStartupFromFile(argv[2]);
    tellReady();
    for (;;)
        pause(); // the process ends by its signals
}
