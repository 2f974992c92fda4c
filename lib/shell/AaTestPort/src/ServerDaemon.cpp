#include "AaFormat.h"
#include "Server.h"
#include "StreamParser.h"
#include <algorithm>
#include <arpa/inet.h>
#include <netinet/tcp.h>

namespace testPort {
namespace {
constexpr char step[] = "ServerDeamon";

bool writeWholeMessage(const std::string& name, AaMessage& message)
{
    const void* bytes = AaSysComMsgIsLarge(message.get()) ? nullptr : AaSysComSicMsgGetMessage(message.get());
    if (!bytes) {
        serverPrint.wrn("%s(): AaSysComSicMsgGetMessage returned null!.", "aaTestPortServerSysComTx");
        return false;
    }
    const u32 length = aaMsg::length(bytes);
    serverPrint.dbg("%s(): %s:AaSysComSicMsgGetLength = %d", "aaTestPortServerSysComTx", name.c_str(),
                    i32(length));
    u8* room = Connection::reserve(length);
    return room && memcpy(room, bytes, length);
}

std::string describe(const sockaddr_in6& peer)
{
    char text[INET6_ADDRSTRLEN] = "";
    inet_ntop(AF_INET6, &peer.sin6_addr, text, sizeof text);
    return aaFormat("<QOXMCU_65>%s</QOXMCU_65> port %d", text, ntohs(peer.sin6_port));
}
} // namespace

std::string Server::label() const
{
    return aaFormat("AaTPS :%s, 0x%X", identity.instance.name, cpid);
}

bool Server::socketError(const char* call) const
{
    const int error = errno;
    serverPrint.err("%s(): %s : %s, errno=%d '%s'", "reportServerSocketError", label().c_str(), call, error,
                    strerror(error));
    return false;
}

bool Server::listen()
{
    AaDescriptor listener(socket(AF_INET6, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP));
    if (!listener)
        return socketError("socket error");
    const int fd = listener.get();
    const char* failed = !setOption(fd, SOL_SOCKET, SO_REUSEADDR, 1) ? "REUSEADDR" : keepAlive(fd);
    if (!failed && AaConfigRadGetValue(aaRadKey("AaTestPortNagleDisable")) &&
        !setOption(fd, IPPROTO_TCP, TCP_NODELAY, 1))
        failed = "NODELAY";
    if (!failed && !setOption(fd, IPPROTO_IPV6, IPV6_V6ONLY, 0))
        failed = "V6ONLY";
    if (failed) {
        serverPrint.err("%s(): %s,0x%X, setsockopt %s, errno=%d '%s'", "setServerSocketOptions",
                        identity.instance.name, cpid, failed, errno, strerror(errno));
        return false;
    }
    const sockaddr_in6 address{.sin6_family = AF_INET6, .sin6_port = htons(u16(identity.localPort))};
    if (bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address))
        return socketError("bind error");
    if (::listen(fd, 1))
        return socketError("listen error");
    listener_ = std::move(listener);
    return true;
}

void Server::serve()
{
    enum { wasChanged, hasEnded, toolKnocks };
    for (bool listens = true; listens && !deleted;) {
        const auto present = connection.get();
        // The next tool waits in the backlog until all bytes of the last one are processed.
        const bool accepts = started && !(present && present->peerHasLeft());
        switch (awaitAny({changed.get(), present ? present->endEvent() : -1, accepts ? listener_.get() : -1},
                         forever)) {
        case wasChanged:
            changed.clear();
            break;
        case hasEnded:
            connection.close();
            break;
        case toolKnocks:
            if (present && present->peerHasLeft())
                serverPrint.inf("%s(): %s: Existing connection is in deletion process!", step,
                                label().c_str());
            else
                listens = accept();
        }
    }
    if (deleted)
        serverPrint.inf("%s(): %s: TestPort server deleted", step, label().c_str());
    if (connection.get()) {
        if (deleted)
            serverPrint.wrn("%s(): %s, 0x%X: TcpServerConnection: port deleted", step, identity.instance.name,
                            cpid);
        serverPrint.dbg("%s(): %s: Waiting active connection to close before closing server socket", step,
                        label().c_str());
    }
    listener_.reset();
    connection.close();
    serverPrint.inf("%s(): %s: Terminating server daemon", step, label().c_str());
}

// Returns false when there is no listening socket any more.
bool Server::accept()
{
    constexpr int pauseAfterRefusalMs = 1000, pauseAfterErrorMs = 5000;
    constexpr int shortages[] = {EMFILE, ENFILE, ENOBUFS, ENOMEM};
    sockaddr_in6 peer{};
    socklen_t length = sizeof peer;
    AaDescriptor socket(accept4(listener_.get(), reinterpret_cast<sockaddr*>(&peer), &length, SOCK_CLOEXEC));
    if (!socket && (errno == EAGAIN || errno == EINTR))
        return true;
    if (!socket && errno == ECONNABORTED) {
        serverPrint.dbg("%s(): %s: Ignoring canceled connection req from %s", step, label().c_str(),
                        describe(peer).c_str());
        return true;
    }
    if (!socket) {
        const bool isShort = std::ranges::find(shortages, errno) != std::end(shortages);
        socketError("accept");
        if (isShort) { // keep the listener: it might be impossible to open it again
            awaitAny({changed.get()}, pauseAfterRefusalMs);
            return true;
        }
        listener_.reset();
        awaitAny({changed.get()}, pauseAfterErrorMs);
        if (listen())
            return true;
        serverPrint.wrn("%s(): %s: Reopen failed!", step, label().c_str());
        return false;
    }
    serverPrint.inf("%s(): %s: New connection from %s", step, label().c_str(), describe(peer).c_str());
    if (const auto present = connection.get()) {
        serverPrint.inf("%s(): %s: Rejecting connection request because active exists from %s", step,
                        label().c_str(), tool_.c_str());
        socket.reset();
        awaitAny({changed.get(), present->endEvent()}, pauseAfterRefusalMs);
        return true;
    }
    if (!started) {
        serverPrint.inf("%s(): %s: Rejecting new connection because port is disabled", step, label().c_str());
        return true;
    }
    tool_ = describe(peer);
    if (!connection.open(setup(), std::move(socket)))
        serverPrint.err("%s(): %s: TcpConnect_Start failed!", step, label().c_str());
    return true;
}

Connection::Setup Server::setup()
{
    Connection::Setup setup{true, identity.instance.name, cpid, phantom, rxPriority, txPriority, bufferSize};
    const bool keepSenders =
        AaConfigRadGetValue(aaRadKey("AaTestPortServerOmitSenderReplacementPort")) == identity.localPort;
    const AaMutexLock lock(hooksMutex);
    if (hooks) {
        setup.receive = [own = *hooks](std::span<const u8> bytes) {
            return own.receive(own.context, u32(bytes.size()), bytes.data()) == 0;
        };
        setup.transmit = [own = *hooks](AaMessage& message) {
            return own.transmit(own.context, message.handle()) == 0;
        };
        setup.reset = std::bind_front(hooks->reset, hooks->context);
    } else {
        const auto parser = std::make_shared<StreamParser>(serverPrint, setup.name, cpid, keepSenders);
        setup.receive = std::bind_front(&StreamParser::receive, parser);
        setup.transmit = std::bind_front(writeWholeMessage, setup.name);
        setup.reset = std::bind_front(&StreamParser::reset, parser);
    }
    return setup;
}
} // namespace testPort
