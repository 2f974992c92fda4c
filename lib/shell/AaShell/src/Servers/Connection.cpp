#include "Connection.h"
#include "AaPro.h"
#include "AaShellAsker.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {
std::atomic<i32> stopEvent{-1};
constinit thread_local const std::atomic<ShellDeadline>* askersPatience = nullptr;
constexpr auto longestSilence = 5s;
constinit thread_local ShellDeadline silenceEnds; // then an operator that closed its sending side is checked

ShellDeadline askersDeadline()
{
    return askersPatience ? askersPatience->load() : shellWaitsForever;
}

int pollTime(ShellDeadline deadline)
{
    if (deadline == shellWaitsForever)
        return -1;
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    return int(std::clamp<i64>(left.count(), 0, INT_MAX));
}

EShellWait wait(i32 socket, i16 events, ShellDeadline deadline, i32 asker)
{
    static constexpr char step[] = "AaShellInitWaitFdOrShutdown";
    for (;;) {
        pollfd polled[] = {{stopEvent, POLLIN, 0}, {asker, 0, 0}, {socket, events, 0}};
        const int count = poll(polled, std::size(polled), pollTime(deadline));
        if (count == 0)
            return EShellWait_TimeOut;
        if (count < 0 && (errno == EAGAIN || errno == EINTR)) {
            print.dbg("%s: poll failure ignored, rc: %d, errno: %s", step, count, strerror(errno));
            continue;
        }
        if (count < 0) {
            print.err("%s: poll failed, rc: %d, errno: %s", step, count, strerror(errno));
            return EShellWait_Failed;
        }
        if (polled[0].revents) {
            char name[AAPRO_EU_NAME_LENGTH] = "";
            AaProEuGetNameCurrent(name, sizeof name);
            print.inf("%s: %s EU shutting down, shutdown fd: %d, 0x%02X", step, *name ? name : "AaShell",
                      polled[0].fd, polled[0].revents);
            return EShellWait_Stop;
        }
        if (polled[1].revents)
            return EShellWait_AskerGone;
        if (events & POLLIN)
            print.dbg("%s: read fd set: %d, 0x%02X", step, socket, polled[2].revents);
        return EShellWait_Ready;
    }
}

// A script may close its sending side and still read. A closed terminal looks the same until it answers data
// with a reset, so send it an empty line.
void breakSilence(i32 asker)
{
    silenceEnds = aaShellWithin(longestSilence);
    pollfd polled{asker, POLLRDHUP, 0};
    if (poll(&polled, 1, 0) > 0)
        send(asker, "\r\n", 2, MSG_NOSIGNAL | MSG_DONTWAIT);
}
} // namespace

void aaShellStopEventOpen()
{
    stopEvent = eventfd(0, EFD_CLOEXEC);
    if (stopEvent < 0)
        print.err("%s: eventfd failed: %s", "AaShellEeStartup", strerror(errno));
}

bool aaShellStopEventIsOpen()
{
    return stopEvent >= 0;
}

bool aaShellStopEventSet()
{
    const u64 value = 1;
    return write(stopEvent, &value, sizeof value) == sizeof value;
}

void aaShellStopEventClose()
{
    if (const i32 fd = stopEvent.exchange(-1); fd >= 0)
        close(fd);
}

EShellWait aaShellWait(i32 socket, i16 events, ShellDeadline deadline)
{
    return wait(socket, events, deadline, -1);
}

EShellWait aaShellWaitInCommand(i32 socket, i16 events, ShellDeadline deadline)
{
    const i32 asker = ConnectionOutput::socketOfThread();
    for (;;) {
        const ShellDeadline look = asker < 0 ? shellWaitsForever : silenceEnds;
        const EShellWait result = wait(socket, events, std::min({deadline, askersDeadline(), look}), asker);
        if (result != EShellWait_TimeOut)
            return result;
        const ShellDeadline now = std::chrono::steady_clock::now();
        if (askersDeadline() <= now)
            return EShellWait_AskerGone;
        if (look <= now)
            breakSilence(asker);
        if (deadline <= now)
            return EShellWait_TimeOut;
    }
}

void aaShellSetAskersPatience(const std::atomic<ShellDeadline>* deadline)
{
    askersPatience = deadline;
}

bool aaShellAskerWaits()
{
    return aaShellWaitInCommand(-1, 0, std::chrono::steady_clock::now()) == EShellWait_TimeOut;
}

i32 AaShellInitWaitFdOrShutdown(i32 fd)
{
    return aaShellWait(fd, POLLIN);
}

i32 AaShellGetCmd(i32 socket, char* buffer, u64 size)
{
    return aaShellReadLine(socket, buffer, size, shellWaitsForever);
}

i32 aaShellReadLine(i32 socket, char* buffer, u64 size, ShellDeadline deadline)
{
    static constexpr char step[] = "AaShellGetCmd";
    print.dbg("%s: Get command", step);
    for (u64 length = 0;;) {
        if (const i32 result = aaShellWait(socket, POLLIN, deadline))
            return result;
        const ssize_t received = recv(socket, buffer + length, size - length, MSG_DONTWAIT);
        if (received < 0 && (errno == EAGAIN || errno == EINTR))
            continue;
        if (received < 0)
            print.err("%s: recv - %s", step, strerror(errno));
        if (received <= 0)
            return i32(received);
        length += u64(received);
        if (length >= size)
            return -1;
        if (memchr("\n\r", buffer[length - 1], 3)) {
            silenceEnds = aaShellWithin(longestSilence);
            return i32(length);
        }
    }
}

bool aaShellSend(i32 socket, const char* data, size_t length)
{
    while (length) {
        const ssize_t sent = send(socket, data, length, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent >= 0) {
            data += sent;
            length -= size_t(sent);
        } else if (errno == EAGAIN) {
            if (aaShellWait(socket, POLLOUT, aaShellWithin(shellLongestStall)))
                return false;
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

// Shuts the connection down after a failure: later output then fails at once, and the server sees the end.
static void writeToFile(SAaShellOutput* output, const char* data, u32 length)
{
    const i32 fd = reinterpret_cast<SAaShellOutputFile*>(output)->fd;
    silenceEnds = aaShellWithin(longestSilence);
    if (!aaShellSend(fd, data, length) && shutdown(fd, SHUT_RDWR) && errno == ENOTSOCK)
        aaWriteAll(fd, data, length);
}

u32 AaShellOutputFileSet(SAaShellOutputFile* output, i32 fd)
{
    static constexpr char step[] = "AaShellOutputFileInit";
    if (!output) {
        print.wrn("%s: Invalid argument: %p", step, static_cast<void*>(output));
        return 0;
    }
    if (fcntl(fd, F_GETFL) < 0) {
        print.wrn("%s: fdopen failed: %s", step, strerror(errno));
        return 0;
    }
    *output = {{aaShellOutputVPrint, writeToFile}, fd};
    aaShellOutputSet(&output->output);
    return 1;
}

void AaShellOutputFileClear()
{
    const AaDescriptor closed(ConnectionOutput::socketOfThread());
    if (closed)
        *reinterpret_cast<SAaShellOutputFile*>(aaShellOutputGet()) = {};
    aaShellOutputClear();
}

ConnectionOutput::ConnectionOutput(i32 socket)
{
    aaShellOutputFileSet(&output_, socket);
}

ConnectionOutput::~ConnectionOutput()
{
    aaShellOutputSet(&output_.output); // the command may have set another output
    aaShellOutputFileClear();
}

i32 ConnectionOutput::socketOfThread()
{
    SAaShellOutput* output = aaShellOutputGet();
    return output && output->dprint == writeToFile ? reinterpret_cast<SAaShellOutputFile*>(output)->fd : -1;
}
