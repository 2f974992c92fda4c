// Forwards "command@process" to that process's socket.
#include "AaDescriptor.h"
#include "AaPro.h"
#include "AaProcFile.h"
#include "ProcessTable.h"
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {
constexpr char step[] = "AaShellProcessRouteToEuIdUnsafe";

// The target serves one connection at a time. Its queue is full only if it has been stuck for long.
i32 connectTo(i32 fd, const sockaddr_un& address, ShellDeadline deadline)
{
    while (connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address)) {
        if (errno != EAGAIN && errno != EINTR) {
            AaShellPrint("Failed to connect to target process\r\n");
            print.err("%s: connect() failed ret=%d, errno=%d", step, -1, errno);
            return -1;
        }
        if (aaShellWaitInCommand(-1, 0, std::min(deadline, aaShellWithin(5ms))) != EShellWait_TimeOut ||
            std::chrono::steady_clock::now() >= deadline)
            return -1;
    }
    return 0;
}

// Returns whether a process is ending: the kernel marks each of its threads before it closes the files.
bool isEnding(u32 euId)
{
    constexpr u32 exiting = 4; // the kernel's PF_EXITING
    AaTaskStat stat;
    return aaReadTaskStat(euId, 0, stat) ? (stat.flags & exiting) != 0 : !aaThreadAlive(euId);
}

bool isNumber(const char* text, u32& value)
{
    char* end;
    value = u32(strtoul(text, &end, 0));
    return *text && !*end;
}
} // namespace

i32 aaShellProcessAsk(const char* line, u32 euId, ShellDeadline deadline,
                      const std::function<void(const char* data, u32 length)>& take)
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (const i32 status = AaShellProcessGetUdsName(euId, address.sun_path, sizeof address.sun_path)) {
        AaShellPrint("Failed to get target process UDS name, status = %d\r\n", status);
        print.err("%s: Failed to get target process UDS name, status = %d", step, status);
        return status;
    }
    const AaDescriptor target(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!target) {
        AaShellPrint("Failed to create socket towards target process\r\n");
        print.err("%s: Failed to create socket towards target process, errno=%d", step, errno);
        return -1;
    }
    if (connectTo(target.get(), address, deadline))
        return -1;
    const size_t length = strlen(line) + 1; // includes the NUL, which ends the line
    print.dbg("%s: forwarding [%s] (%zu)", step, line, length);
    if (const ssize_t written = send(target.get(), line, length, MSG_NOSIGNAL); written != ssize_t(length)) {
        print.err("%s: write() failed: %zd", step, written);
        return -1;
    }
    while (aaShellWaitInCommand(target.get(), POLLIN, deadline) == EShellWait_Ready) {
        char text[1400]; // fits one datagram to the operator without fragmentation
        const ssize_t received = recv(target.get(), text, sizeof text, 0);
        if (received < 0 && (errno == EAGAIN || errno == EINTR))
            continue;
        if (received <= 0)
            return 0;
        print.dbg("%s: read %zd bytes", step, received);
        take(text, u32(received));
    }
    return -1;
}

i32 AaShellProcessRouteToEuIdUnsafe(const char* line, u32 euId)
{
    const i32 result = aaShellProcessAsk(line, euId, shellWaitsForever, AaShellPrintData);
    if (result || !isEnding(euId))
        return result;
    AaShellPrint("The process has ended\r\n");
    return -1;
}

i32 AaShellProcessRouteCmd(char* command, char* target)
{
    const char* name = aaShellUtilsTrimWhitespaces(target);
    const u32 ownEeId = AaProEeCurrent();
    char ownName[sizeof SAaShellProcess::eeName] = "";
    AaProEeGetName(ownEeId, ownName, sizeof ownName);
    u32 eeId;
    const bool byId = isNumber(name, eeId) && eeId != 0;
    if (byId ? eeId == ownEeId : !strncmp(name, ownName, sizeof ownName - 1))
        return aaShellRouterRouteCmd(command);
    for (const SAaShellProcess& process : aaShellProcesses())
        if (byId ? process.eeId == eeId : !strcmp(process.eeName, name))
            return aaShellProcessRouteToEuIdUnsafe(command, process.euId);
    AaShellPrint("Process '%s' not registered to AaShell\r\n", target);
    return -1;
}
