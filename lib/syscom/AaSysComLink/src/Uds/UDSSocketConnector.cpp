#include "UDSSocketConnector.h"
#include "AaFormat.h"
#include "AaSysCom.h"
#include "AaTagValues.h"
#include "Print.h"
#include "Sockets/UDSSocket.h"
#include <sys/socket.h>

namespace AaSysComLink {

namespace {

constexpr u32 retryMs = 100;

UDSSocketConnector::Socket newSocket()
{
    const auto socket = std::make_shared<UDSSocket>(SocketMode::Blocking);
    socket->create();
    return socket;
}

// The default buffer only holds four messages of the largest size.
void widenSendBuffer(const SocketInterface& socket)
{
    constexpr int bytes = 1 << 20;
    if (setsockopt(socket.getHandle(), SOL_SOCKET, SO_SNDBUFFORCE, &bytes, sizeof bytes))
        setsockopt(socket.getHandle(), SOL_SOCKET, SO_SNDBUF, &bytes, sizeof bytes);
}

} // namespace

std::string UDSSocketConnector::prepareSockAddr() const
{
    const std::string folder = aaTagText("qox.service.aasyscom.uds.folder.path").value_or("");
    if (folder.empty()) {
        udsPrint.err("UDSSocketConnector::%s: Failed to get folder path from config tag", __func__);
        return {};
    }
    const TAaSysComNid ownNid = AaSysComGetOwnNid();
    return aaFormat("%s0x%04x_0x%x_uds", folder.c_str(), std::min(ownNid, peerNid_),
                    std::max(ownNid, peerNid_));
}

bool UDSSocketConnector::watch(const Socket& socket)
{
    const std::lock_guard held(mutex_);
    watched_ = socket;
    return running_;
}

void UDSSocketConnector::abort()
{
    const std::lock_guard held(mutex_);
    running_ = false;
    if (const Socket socket = watched_.lock())
        socket->shutdown();
    aborted_.notify_all();
}

bool UDSSocketConnector::pause()
{
    std::unique_lock held(mutex_);
    return !aborted_.wait_for(held, std::chrono::milliseconds(retryMs), [this] { return !running_; });
}

UDSSocketConnector::Socket UDSSocketConnector::establishConnectionServerSide(const std::string& path)
{
    const Socket listener = newSocket();
    listener->bind(path.c_str());
    listener->listen();
    return watch(listener) ? listener->accept() : nullptr;
}

UDSSocketConnector::Socket UDSSocketConnector::establishConnectionClientSide(const std::string& path)
{
    // Without this time-out, connect() would wait forever for a server that listens but does not accept.
    constexpr timeval patience{0, retryMs * 1000};
    const Socket socket = newSocket();
    socket->setsockopt(SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    socket->connect(path.c_str());
    return socket;
}

UDSSocketConnector::Socket UDSSocketConnector::establishConnection()
{
    do {
        // An empty path would be one address for all nodes of the machine.
        const std::string path = prepareSockAddr();
        if (path.empty())
            continue;
        try {
            const Socket socket =
                isServer_ ? establishConnectionServerSide(path) : establishConnectionClientSide(path);
            if (!socket || !watch(socket))
                break;
            widenSendBuffer(*socket);
            return socket;
        } catch (const BaseSocketException& e) {
            if (running_)
                udsPrint.wrn(
                    "UDSSocketConnector::%s: Failed to establish connection, errno=%u (%s), retry in %ums",
                    isServer_ ? "establishConnectionServerSide" : "establishConnectionClientSide",
                    u32(e.error), strerrordesc_np(e.error), retryMs);
        }
    } while (pause());
    return nullptr;
}

} // namespace AaSysComLink
