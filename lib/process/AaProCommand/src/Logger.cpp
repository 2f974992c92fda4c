/*
 * Carries lines from a named pipe into the system log. AaProLoggerInit creates the pipe anew,
 * opens it and starts an EU in which readPipe cuts the byte stream into lines and logLine writes
 * them out. loggerPipe is the writing side: it opens the same path, built by pipePath, on its
 * first call and returns that result from then on. The pipe therefore needs its reader before a
 * process first calls loggerPipe, as a failed open is not tried again.
 */
#include "Logger.h"
#include "AaDescriptor.h"
#include "AaLinuxSysLog.h"
#include "AaNativePath.h"
#include "AaPro.h"
#include "AaProLogger.h"
#include "AaProPrint.h"
#include "AaShm.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace {
constexpr char pipeVolumePath[] = "/ram/aapro_logger_fifo";
constexpr size_t maxLine = 399;

std::string pipePath()
{
    const std::string path = aaNativePath(pipeVolumePath);
    // An empty path gets no suffix, so that both callers can recognize the failure with empty().
    return path.empty() ? path : path + "_" + AaGpuHelpersSharedObjectGetCeName();
}

void logLine(const char* line, size_t length)
{
    aaLinuxSysLogWrite(LOG_INFO, "BTS_SW", false, line, length);
    print.dbg("%s: %.*s", "AaProSystemRawReaderThread", int(length), line);
}

// The daemon also keeps a writing end open, so that the pipe stays usable after the last program ends.
u32 readPipe(void* argument)
{
    const AaDescriptor pipe(*static_cast<int*>(argument));
    print.inf("%s: Reader thread start", "AaProSystemRawReaderThread");
    char buffer[maxLine + 1];
    size_t filled = 0;
    for (;;) {
        // Appends to the unfinished line left by the last read. filled is below maxLine here, so
        // the size asked for is at least 1; a size of 0 would return 0 and end the loop.
        const ssize_t count = read(pipe.get(), buffer + filled, maxLine - filled);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            break;
        filled += size_t(count);
        size_t begin = 0;
        // One read may bring several lines or part of one: "ab\ncd" logs "ab", sets begin to 3 and
        // leaves "cd" to wait for its newline.
        while (const void* end = memchr(buffer + begin, '\n', filled - begin)) {
            const size_t length = size_t(static_cast<const char*>(end) - buffer) - begin;
            logLine(buffer + begin, length);
            begin += length + 1;
        }
        // A full buffer without a newline is logged as a piece of 399 bytes. Otherwise there would
        // be no room to read on.
        if (begin == 0 && filled == maxLine) {
            logLine(buffer, filled);
            begin = filled;
        }
        filled -= begin;
        // The rest may overlap its new place, which memcpy does not allow.
        memmove(buffer, buffer + begin, filled);
    }
    print.err("%s: Reader thread end", "AaProSystemRawReaderThread");
    return 0;
}
} // namespace

void AaProLoggerInit()
{
    const std::string path = pipePath();
    if (path.empty()) {
        print.err("%s: Failed to get absolute LOGGER_PIPE_PATH! = %s", __func__, pipeVolumePath);
        return;
    }
    // A pipe left from an earlier run would make mkfifo fail. The result is ignored, since there
    // may be none.
    unlink(path.c_str());
    if (mkfifo(path.c_str(), 0660))
        print.err("%s: Failed mkfifo for: LOGGER_PIPE_PATH (%s) errno: %d (%s)", __func__, path.c_str(),
                  errno, strerror(errno));
    // On Linux, O_RDWR opens a FIFO without waiting for a peer.
    AaDescriptor pipe(open(path.c_str(), O_RDWR | O_CLOEXEC));
    if (!pipe) {
        print.err("%s: Failed to open absolute LOGGER_PIPE_PATH! errno: %d (%s)", __func__, errno,
                  strerror(errno));
        return;
    }
    print.dbg("%s: created and opened LOGGER_PIPE_PATH = %s", __func__, path.c_str());
    TAaProEuId eu;
    const int fd = pipe.get();
    if (const u32 result =
            AaProEuCreateAndStartWithPolicy(&eu, "AaProLogger", readPipe, 1024,
                                            EAaProEuSchedulingPolicy_Background, 12, 0, &fd, sizeof fd, 0)) {
        print.err("%s: AaProLogger Can't start = %d", __func__, result);
        return;
    }
    pipe.release(); // the EU now owns the descriptor
}

int loggerPipe()
{
    // The initializer runs once, even if several threads call at the same time, and a -1 is kept
    // like a descriptor.
    static const int pipe = [] {
        static constexpr char step[] = "getSystemRatPipeDescriptor";
        const std::string path = pipePath();
        if (path.empty()) {
            print.err("%s: Failed to get absolute LOGGER_PIPE_PATH (%s)", step, pipeVolumePath);
            return -1;
        }
        const int fd = open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC); // fails if no process reads
        if (fd < 0) {
            print.err("%s: Failed to open absolute LOGGER_PIPE_PATH(%s)! errno: %d (%s)", step, path.c_str(),
                      errno, strerror(errno));
            return -1;
        }
        // This clears O_NONBLOCK, which was needed only to keep open() from waiting for a reader.
        // Close-on-exec is a descriptor flag and stays set.
        fcntl(fd, F_SETFL, 0); // programs expect that writing blocks
        print.dbg("%s: opened LOGGER_PIPE_PATH = %s", step, path.c_str());
        return fd;
    }();
    return pipe;
}
