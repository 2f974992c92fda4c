// The connection of a live capture.
#include "AaDescriptor.h"
#include "AaFormat.h"
#include "PacketCapture.h"
#include <arpa/inet.h>
#include <cstring>
#include <poll.h>

namespace AaPacketCapture {

namespace {

constexpr int connectTimeoutMs = 30000;
constexpr int sendTimeoutMs = 10000;

std::string errorText(const char* what, int error = errno)
{
    return aaFormat("%s%s(%d)", what, strerror(error), error);
}

// Waits until the connection is made. Returns an error text, or an empty string.
std::string handleBlockingConnect(int socket)
{
    pollfd watch{socket, POLLOUT, 0};
    const int ready = aaPoll(&watch, 1, connectTimeoutMs);
    if (ready <= 0)
        return ready == 0 ? "poll(): timeout occurred" : errorText("poll() errno: ");
    if (watch.revents & POLLHUP)
        return "poll(): returned POLLHUP";
    if (!(watch.revents & POLLERR))
        return {};
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0)
        return errorText("poll(): getsockopt failed, errno: ");
    return errorText("poll(): returned POLLERR, error: ", error);
}

// Uses poll(), because a write to a socket with its own time limit would end at a signal.
ssize_t sendToReceiver(void* cookie, const char* data, size_t size)
{
    pollfd watch{int(intptr_t(cookie)), POLLOUT, 0};
    for (size_t sent = 0; sent < size;) {
        const int ready = aaPoll(&watch, 1, sendTimeoutMs);
        const ssize_t count = ready > 0 ? write(watch.fd, data + sent, size - sent) : -1;
        if (ready == 0)
            errno = ETIMEDOUT;
        if (count < 0 && errno != EAGAIN) {
            shutdown(watch.fd, SHUT_RDWR); // closing the stream writes again; that must not wait
            return 0;
        }
        sent += size_t(std::max<ssize_t>(count, 0));
    }
    return ssize_t(size);
}

int closeConnection(void* cookie)
{
    return close(int(intptr_t(cookie)));
}

} // namespace

std::string receiverText(const std::string& address, u16 port)
{
    return FormatAddress(address) + ":" + std::to_string(port);
}

ReceiverStream connectToReceiver(const std::string& address, u16 port, const std::string& device)
{
    const auto failure = [&](EAaPacketCaptureStatus status, const std::string& text) {
        return PacketCaptureException(status, "Error during connection to remote node: " + text, device,
                                      receiverText(address, port));
    };
    sockaddr_in four{.sin_family = AF_INET, .sin_port = htons(port)};
    sockaddr_in6 six{.sin6_family = AF_INET6, .sin6_port = htons(port)};
    const bool isFour = inet_pton(AF_INET, address.c_str(), &four.sin_addr) == 1;
    if (!isFour && inet_pton(AF_INET6, address.c_str(), &six.sin6_addr) != 1)
        throw failure(EAaPacketCaptureStatus_BadAddress, "inet_pton() failed");

    AaDescriptor socket(::socket(isFour ? AF_INET : AF_INET6, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!socket)
        throw failure(EAaPacketCaptureStatus_SocketCreationFailed, errorText("socket() errno: "));
    const auto* receiver = isFour ? reinterpret_cast<sockaddr*>(&four) : reinterpret_cast<sockaddr*>(&six);
    if (connect(socket.get(), receiver, isFour ? sizeof four : sizeof six) != 0) {
        const std::string error =
            errno == EINPROGRESS ? handleBlockingConnect(socket.get()) : errorText("connect() errno: ");
        if (!error.empty())
            throw failure(EAaPacketCaptureStatus_ConnectionFailed, error);
    }

    sockaddr_in6 own{};
    socklen_t size = sizeof own;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &size);
    static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));
    FILE* stream = fopencookie(reinterpret_cast<void*>(intptr_t(socket.get())), "wb",
                               {.write = sendToReceiver, .close = closeConnection});
    if (!stream)
        throw failure(EAaPacketCaptureStatus_StreamOpenFailed, errorText("fdopen() errno: "));
    socket.release();
    return {stream, ntohs(own.sin6_port)};
}

} // namespace AaPacketCapture
