// The application's side: connects, writes one event and closes. If the daemon cannot be reached, this is
// only printed.
#include "AaDescriptor.h"
#include "AaPro.h"
#include "AaShm.h"
#include "AaStartupMonitor.h"
#include "EeEvent.h"
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {
// The name of the CE is appended to this, see AaStartupGetUDSMonitoringPath.
constexpr char basePath[] = "/dev/shm/QOX-AASTARTUP-EE_MONITOR";
constexpr u32 retries = 5; // while the daemon's queue of connections is full
// Nothing sets this back to true, so disabling lasts until the process ends.
std::atomic<bool> enabled{true};

AaDescriptor connectToDaemon(const char* path)
{
    AaDescriptor fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!fd) {
        print.wrn("%s: Socket failed, errno = %d ( %s )", "openConnection", errno, strerror(errno));
        return {};
    }
    sockaddr_un address{AF_UNIX, {}};
    // The structure is zeroed and the last byte is never written, so the path is always
    // terminated.
    strncpy(address.sun_path, path, sizeof address.sun_path - 1);
    const auto connected = [&] {
        return connect(fd.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    };
    bool good = connected();
    // Other errors, such as a missing socket file, end the attempts at once. With 5 retries after
    // 2 ms each, an application is held up for about 10 ms.
    for (u32 attempt = 0; !good && attempt < retries && (errno == EAGAIN || errno == ECONNREFUSED);
         ++attempt) {
        usleep(2000);
        good = connected();
        const int error = errno;
        if (good)
            print.inf("%s: Connect retry success ( attempt = %u ), socket fd = %d ( path = '%s' )",
                      "retryConnection", attempt, fd.get(), path);
        else
            print.wrn("%s: Connect retry failed ( attempt = %u ), socket fd = %d ( path = '%s' ), errno = %d "
                      "( %s )",
                      "retryConnection", attempt, fd.get(), path, error, strerror(error));
        // Printing may change errno, but the loop condition and the message after the loop still
        // need the error of connect().
        errno = error;
    }
    if (good) {
        print.dbg("%s: Client connected , socketfd_ = %d, path = '%s'", "openConnection", fd.get(), path);
        return fd;
    }
    print.inf("%s: Connect failed, socket fd = %d ( path = '%s' ), errno = %d ( %s )", "openConnection",
              fd.get(), path, errno, strerror(errno));
    return {};
}

bool notify(EE_MonitorEventType type)
{
    // The empty braces fill the name with zeros, so no stray bytes are sent after a short name.
    EE_InfoEvent event{type, getpid(), {}};
    AaProEeGetNameCurrent(event.eeName, AAPRO_EE_NAME_LENGTH);
    const AaDescriptor fd = connectToDaemon(AaStartupGetUDSMonitoringPath());
    if (!fd) {
        print.wrn("CE_Monitoring: %s: Failed to notify CE about EE ( pid = %d, name = %s )", "notify",
                  event.pid, event.eeName);
        return false;
    }
    // Without MSG_NOSIGNAL, a connection closed by the daemon would raise SIGPIPE, which ends an
    // application by default.
    const ssize_t written = send(fd.get(), &event, sizeof event, MSG_NOSIGNAL);
    if (written < 0)
        print.wrn("%s: data write failed, errno = %d ( %s )", "writeData", errno, strerror(errno));
    // A partial write counts as a failure. So does -1, which becomes a huge unsigned number in
    // this comparison.
    const bool sent = written == sizeof event;
    if (sent)
        print.dbg("CE_Monitoring: %s: Event type = %u, pid = %d, name = %s", "notify", u32(type), event.pid,
                  event.eeName);
    else
        print.wrn("CE_Monitoring: %s: Failed to send data about EE ( pid = %d, name = %s ) to CE", "notify",
                  event.pid, event.eeName);
    return sent;
}
} // namespace

const char* AaStartupGetUDSMonitoringPath()
{
    // Built once at the first call and kept until the process ends, so callers may hold on to the
    // pointer. The daemon opens its socket at the path from this function too, so both sides must
    // see the same CE name to meet.
    struct Path {
        char text[sizeof sockaddr_un::sun_path];
        Path()
        {
            const int length =
                snprintf(text, sizeof text, "%s-%s", basePath, AaGpuHelpersSharedObjectGetCeName());
            // A path that was cut off is not used. On Linux sun_path has 108 bytes; the prefix and
            // the dash take 34, which leaves 73 characters for the name and one byte for the
            // terminator.
            if (length <= 0 || size_t(length) >= sizeof text)
                strcpy(text, basePath);
        }
    };
    static const Path path;
    return path.text;
}

// A failure is printed and not returned, so the application starts even without a daemon.
void AaStartupNotifyEeStart(void)
{
    if (!enabled)
        print.inf("CE_Monitoring: %s: Notification is disabled", __func__);
    else if (!notify(EE_MonitorEventType::Add))
        print.wrn("CE_Monitoring: %s: EE notification to CE failed", __func__);
}

void AaStartupNotifyEeExit(void)
{
    if (enabled && !notify(EE_MonitorEventType::Remove))
        print.wrn("CE_Monitoring: %s: EE notification to CE failed", __func__);
}

void AaStartupDisableEENotification(void)
{
    enabled = false;
}

// Ignores the enabled flag, so a daemon that has disabled its own notifications can still stop its
// monitor.
bool aaStartupNotifyStop()
{
    return notify(EE_MonitorEventType::Stop);
}
