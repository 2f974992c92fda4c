#include "AaRarely.h"
#include "AaTagValues.h"
#include "Connection.h"
#include "Servers.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <netdb.h>
#include <string>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {
constexpr char addressTag[] = "qox.daemon.multice.aashelip";

AaDescriptor bindSocket(const addrinfo& address, i32 type, i32 protocol)
{
    static constexpr char step[] = "AaShellInitInetSocket";
    AaDescriptor fd(socket(address.ai_family, type | SOCK_CLOEXEC, protocol));
    if (!fd) {
        print.err("%s: socket failed: %s", step, strerror(errno));
        return {};
    }
    const int on = 1;
    if (type != SOCK_DGRAM && setsockopt(fd.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on))
        print.err("%s: setsockopt failed: %s", step, strerror(errno));
    else if (bind(fd.get(), address.ai_addr, address.ai_addrlen) == 0)
        return fd;
    else if (static AaRarely failures; failures.count(600 * aaSecond)) // the servers keep trying
        print.err("%s: bind failed: %s", step, strerror(errno));
    return {};
}
} // namespace

i32 AaShellInitInetSocket(i32 family, i32 type, i32 protocol, const char* address, const char* port)
{
    addrinfo hints{};
    hints.ai_flags = AI_PASSIVE;
    hints.ai_socktype = type;
    hints.ai_protocol = protocol;
    addrinfo* found = nullptr;
    const int error = getaddrinfo(address, port, &hints, &found);
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> results(found, [](auto* r) {
        if (r)
            freeaddrinfo(r);
    });
    if (error || !found) {
        print.err("%s: getaddrinfo failed: %d, %p", __func__, error, static_cast<void*>(found));
        return -1;
    }
    while (found->ai_family != family && found->ai_next)
        found = found->ai_next;
    return bindSocket(*found, type, protocol).release();
}

AaDescriptor aaShellOperatorSocket(i32 type, i32 protocol, u16 port, const char* caller)
{
    const std::string address = aaTagText(addressTag).value_or(""), service = std::to_string(port);
    print.inf("%s: IP = %s, Port = %s", caller, address.empty() ? "*" : address.c_str(), service.c_str());
    AaDescriptor bound;
    const auto tryAgain = [&] {
        bound.reset(aaShellInitInetSocket(AF_INET, type, protocol,
                                          address.empty() ? nullptr : address.c_str(), service.c_str()));
        return !bound && (errno == EADDRINUSE || errno == EADDRNOTAVAIL);
    };
    // Another program may hold the port for a while, such as a daemon that is ending. The board may also get
    // the address later.
    while (tryAgain() && aaShellWait(-1, 0, aaShellWithin(2s)) == EShellWait_TimeOut) {
    }
    if (bound)
        fcntl(bound.get(), F_SETFL, O_NONBLOCK);
    return bound;
}

void aaShellServeConnections(i32 listener, void (*serve)(i32 connection),
                             void (*tellFailure)(const char* error))
{
    while (aaShellInitWaitFdOrShutdown(listener) == EShellWait_Ready) {
        const i32 connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection >= 0) {
            serve(connection);
        } else if (const int error = errno; error != EAGAIN && error != EINTR) {
            tellFailure(strerror(error));
            if (error == EMFILE || error == ENFILE || error == ENOBUFS || error == ENOMEM)
                aaShellWait(-1, 0, aaShellWithin(200ms)); // resources may be free again then
        }
    }
}
