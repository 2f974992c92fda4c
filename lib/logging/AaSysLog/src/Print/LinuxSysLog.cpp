#include "AaClock.h"
#include "AaDescriptor.h"
#include "AaGuards.h"
#include "AaLinuxSysLog.h"
#include "UtcClock.h"
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <sys/socket.h>
#include <sys/un.h>
#include <time.h>
#include <unistd.h>

namespace {

// The offset of the local time. It is read only once, when the library is loaded, because reading it takes a
// lock of the C library.
long localOffset()
{
    static const long offset = [] {
        time_t now = time(nullptr);
        tm local{};
        localtime_r(&now, &local);
        return local.tm_gmtoff;
    }();
    return offset;
}
[[maybe_unused]] const long offsetAtLoad = localOffset();

} // namespace

void aaLinuxSysLogWrite(int priority, const char* ident, bool withPid, const char* text, size_t length)
{
    static const char months[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    AaCancelGuard cancel;
    int errnoBefore = errno;
    if (!ident && !(ident = getenv("QOX_EARLY_LOG_TAG")))
        ident = "QOX";
    SAaSysLogTime now = aaUtcFromSeconds(time(nullptr) + localOffset());
    char head[128];
    int n = snprintf(head, sizeof head, "<%d>%s %2u %02u:%02u:%02u %.60s", LOG_USER | priority,
                     months[now.month - 1], now.day, now.hour, now.minute, now.second, ident);
    n += withPid ? snprintf(head + n, sizeof head - n, "[%d]: ", int(getpid()))
                 : snprintf(head + n, sizeof head - n, ": ");

    if (const AaDescriptor log{socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)}) {
        // A stuck system log must not stop the node. After one thread has waited in vain, the process does
        // not wait again for some seconds: lines are then dropped unless they can be sent at once.
        static constinit std::atomic<u64> stuckUntil{0};
        const bool isStuck = aaNow() < stuckUntil;
        timeval patience{1, 0};
        setsockopt(log.get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
        sockaddr_un address{AF_UNIX, "/dev/log"};
        iovec parts[] = {{head, size_t(n)}, {const_cast<char*>(text), length}};
        msghdr message{};
        message.msg_name = &address;
        message.msg_namelen = sizeof address;
        message.msg_iov = parts;
        message.msg_iovlen = 2;
        if (sendmsg(log.get(), &message, MSG_NOSIGNAL | (isStuck ? MSG_DONTWAIT : 0)) >= 0)
            stuckUntil = 0;
        else if (errno == EAGAIN && !isStuck)
            stuckUntil = aaNow() + 5 * aaSecond;
    }
    errno = errnoBefore;
}

void aaLinuxSysLog(int priority, const char* format, ...)
{
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    int n = vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (n > 0)
        aaLinuxSysLogWrite(priority, nullptr, true, text, n < int(sizeof text) ? size_t(n) : sizeof text - 1);
}
