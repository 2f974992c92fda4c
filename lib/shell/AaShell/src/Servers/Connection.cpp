#include "Connection.h"
#include "AaPro.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {
constexpr auto longestStall = 10s; // of a peer that doesn't read

std::atomic<i32> stopEvent{-1};

int pollTime(ShellDeadline deadline)
{
    if (deadline == shellWaitsForever)
        return -1;
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    return int(std::clamp<i64>(left.count(), 0, INT_MAX));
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

EShellWait aaShellWait(i32 socket, i16 events, ShellDeadline deadline, i32 asker)
{
    static constexpr char step[] = "AaShellInitWaitFdOrShutdown";
    for (;;) {
        pollfd polled[] = {{stopEvent, POLLIN, 0}, {asker, 0, 0}, {socket, events, 0}};
        const int count = poll(polled, std::size(polled), pollTime(deadline));
        if (count == 0)
            return EShellWait_TimeOut;
        if (count < 0 && (errno == EAGAIN || errno == EINTR))
            continue;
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
        return polled[1].revents ? EShellWait_AskerGone : EShellWait_Ready;
    }
}

i32 AaShellGetCmd(i32 socket, char* buffer, u64 size, ShellDeadline deadline)
{
    print.dbg("%s: Get command", __func__);
    for (u64 length = 0;;) {
        if (const i32 result = aaShellWait(socket, POLLIN, deadline))
            return result;
        const ssize_t received = recv(socket, buffer + length, size - length, MSG_DONTWAIT);
        if (received < 0 && (errno == EAGAIN || errno == EINTR))
            continue;
        if (received < 0)
            print.err("%s: recv - %s", __func__, strerror(errno));
        if (received <= 0)
            return i32(received);
        length += u64(received);
        if (length >= size)
            return -1;
        if (memchr("\n\r", buffer[length - 1], 3))
            return i32(length);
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
            if (aaShellWait(socket, POLLOUT, aaShellWithin(longestStall)))
                return false;
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

ConnectionOutput::ConnectionOutput(i32 socket) : SAaShellOutput{aaShellOutputVPrint, write}, socket_(socket)
{
    aaShellOutputSet(this);
}

ConnectionOutput::~ConnectionOutput()
{
    aaShellOutputClear();
}

i32 ConnectionOutput::socketOfThread()
{
    SAaShellOutput* output = aaShellOutputGet();
    return output && output->dprint == write ? static_cast<ConnectionOutput*>(output)->socket_.get() : -1;
}

// After a failure the connection is shut down: later output fails at once, and its server sees the end.
void ConnectionOutput::write(SAaShellOutput* output, const char* data, u32 length)
{
    const i32 socket = static_cast<ConnectionOutput*>(output)->socket_.get();
    if (!aaShellSend(socket, data, length))
        shutdown(socket, SHUT_RDWR);
}
