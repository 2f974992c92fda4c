#include "AaClock.h"
#include "AaFormat.h"
#include "Client.h"
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/tcp.h>
#include <optional>
#include <poll.h>

namespace testPort {
namespace {
constexpr char step[] = "ClientDaemon";

union Address {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;
};

std::optional<Address> addressOf(u32 ipVersion, const char* text, u32 port)
{
    Address address;
    const bool isV4 = ipVersion == EAaTestPortIpVersion_4;
    if (isV4)
        address.v4 = {.sin_family = AF_INET, .sin_port = htons(u16(port))};
    else
        address.v6 = {.sin6_family = AF_INET6, .sin6_port = htons(u16(port))};
    if ((isV4 ? inet_pton(AF_INET, text, &address.v4.sin_addr)
              : inet_pton(AF_INET6, text, &address.v6.sin6_addr)) == 1)
        return address;
    clientPrint.err("%s(): IP address (<QOXMCU_65>%s</QOXMCU_65>) is not valid!", step, text);
    return {};
}

// Finds the interface that is up and has this address.
bool findScope(sockaddr_in6& address)
{
    ifaddrs* all = nullptr;
    if (getifaddrs(&all))
        clientPrint.err("%s(): getifaddrs failed", step);
    bool found = false;
    for (const ifaddrs* one = all; one && !found; one = one->ifa_next) {
        const auto* own = reinterpret_cast<const sockaddr_in6*>(one->ifa_addr);
        found = own && own->sin6_family == AF_INET6 && one->ifa_flags & IFF_UP &&
                IN6_ARE_ADDR_EQUAL(&own->sin6_addr, &address.sin6_addr);
        if (found)
            address.sin6_scope_id = own->sin6_scope_id;
    }
    freeifaddrs(all);
    if (found)
        clientPrint.inf("%s(): IPV6Addr Scope id set = %d", step, i32(address.sin6_scope_id));
    else
        clientPrint.err("%s(): Cannot get IPv6Addr scope id", step);
    if (!found)
        clientPrint.err("%s(): getting scope id failed", step);
    return found;
}

bool writePayload(AaMessage& message)
{
    if (AaSysComMsgIsLarge(message.get()))
        return false;
    if (!message.size())
        return true;
    u8* room = Connection::reserve(message.size());
    return room && memcpy(room, message.payload(), message.size());
}
} // namespace

std::string Client::label() const
{
    return aaFormat("AaTPC :%s, 0x%X", identity.instance.name, cpid.load());
}

bool Client::socketError(const char* call) const
{
    const int error = errno;
    clientPrint.err("%s(): %s : %s, errno = %d \"%s\"", "reportClientSocketError", label().c_str(), call,
                    error, strerror(error));
    return false;
}

bool Client::connectError(const char* what) const
{
    const int error = errno;
    clientPrint.err("%s(): %s: %s errno = %d \"%s\"", step, label().c_str(), what, error, strerror(error));
    return false;
}

void Client::serve()
{
    constexpr u32 quickAttempts = 10, quickPause = 1, slowPause = 28;
    constexpr TAaProEuPriority rxPriority = 10, txPriority = 7;
    for (u32 failures = 0; !deleted; pause(failures > quickAttempts ? slowPause : quickPause)) {
        if (AaDescriptor socket = connect()) {
            failures = 0;
            if (connection.open({false,
                                 identity.instance.name,
                                 cpid,
                                 phantom,
                                 rxPriority,
                                 txPriority,
                                 0,
                                 {},
                                 writePayload,
                                 {}},
                                std::move(socket)))
                stayConnected();
            else
                clientPrint.err("%s(): ClientDeamon: %s: aaTestPortConnectionConstruct failed!", step,
                                label().c_str());
        } else {
            clientPrint.dbg(
                "%s(): ClientDaemon: %s: Client connection is not available, sending notification (#%d)",
                step, label().c_str(), i32(++failures));
        }
        report(false);
        if (failures > quickAttempts)
            clientPrint.inf("%s(): ClientDeamon: %s: slow reconnection active (msg count = %d)", step,
                            label().c_str(), i32(failures));
    }
    clientPrint.inf("%s(): ClientDeamon: %s: TestPort client deleted", step, label().c_str());
    clientPrint.inf("%s(): ClientDeamon: %s: Terminating client daemon", step, label().c_str());
}

void Client::stayConnected()
{
    enum { hasEnded, wasChanged };
    const std::string own = label();
    if (!started) {
        clientPrint.dbg("%s(): ClientDeamon: %s: Port reconnected but not active - no sending status (%d)",
                        step, own.c_str(), true);
    } else if (!reportPending) {
        clientPrint.dbg("%s(): ClientDeamon: %s: Port reconnected and active - send status (%d)", step,
                        own.c_str(), true);
        report(true);
    }
    do {
        changed.clear();
        if (started && reportPending.exchange(false)) {
            clientPrint.dbg("%s(): ClientDeamon: %s: Port activated - send status (%d)", step, own.c_str(),
                            true);
            report(true);
        }
    } while (!deleted && awaitAny({connection.get()->endEvent(), changed.get()}, forever) != hasEnded);
    if (!deleted) {
        clientPrint.inf("%s(): ClientDeamon: %s: Client connection disconnected, sending notification!", step,
                        own.c_str());
        return connection.close();
    }
    clientPrint.wrn("%s(): %s, 0x%X: AatestPortClientConnection: port deleted", step, identity.instance.name,
                    cpid.load());
    clientPrint.inf("%s(): ClientDeamon: %s: ClientDeamon: TestPort deleted (endless loop)", step,
                    own.c_str());
    clientPrint.dbg("%s(): ClientDeamon: %s: Waiting active connection to close", step, own.c_str());
    connection.close();
    clientPrint.dbg("%s(): %s: Client socket is shutdown", step, own.c_str());
    clientPrint.dbg("%s(): ClientDeamon: %s: client connection is not available, sending notification", step,
                    own.c_str());
}

void Client::pause(u32 seconds)
{
    const u64 end = aaNow() + seconds * aaSecond;
    for (u64 now; !deleted && (now = aaNow()) < end; changed.clear())
        awaitAny({changed.get()}, int((end - now) / aaMillisecond) + 1);
}

void Client::report(bool connected) const
{
    SAaTestPortClientStatusInd status{{}, {}, identity.remotePort, connected};
    aaCopyText(status.name, identity.instance.name);
    aaCopyText(status.remoteIp, identity.remoteIp);
    if (!statusReceiver)
        clientPrint.dbg(
            "%s(): %s :report NOT sent - remoteIp = <QOXMCU_65>%s</QOXMCU_65>, port = %d, status = %d ", step,
            label().c_str(), status.remoteIp, i32(status.remotePort), connected);
    else if (AaMessage::with(AATESTPORT_CLIENT_STATUS_IND_MSG, status, statusReceiver)
                 .send(aaSysComAddress(cpid, AaSysComGetOwnNid())))
        clientPrint.inf(
            "%s(): %s : report sent - remoteIp = <QOXMCU_65>%s</QOXMCU_65>, remotePort= %d, status = %d ",
            step, label().c_str(), status.remoteIp, i32(status.remotePort), connected);
    else
        clientPrint.err("%s(): %s, Problem with sending SysCom message", step, label().c_str());
}

AaDescriptor Client::connect()
{
    const auto remote = addressOf(ipVersion, identity.remoteIp, identity.remotePort);
    if (!remote) {
        clientPrint.err("%s(): Converting remoteIP <QOXMCU_65>%s</QOXMCU_65> representation failed!", step,
                        identity.remoteIp);
        return {};
    }
    auto local = addressOf(ipVersion, identity.localIp, identity.localPort);
    if (!local)
        clientPrint.err("%s(): Converting IPaddr representation failed", step);
    if (!local || (ipVersion == EAaTestPortIpVersion_6 && !findScope(local->v6))) {
        clientPrint.err("%s(): Filling socket structure for localIP <QOXMCU_65>%s</QOXMCU_65> failed!", step,
                        identity.localIp);
        return {};
    }
    AaDescriptor socket(
        ::socket(local->any.sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP));
    const socklen_t length = ipVersion == EAaTestPortIpVersion_4 ? sizeof local->v4 : sizeof local->v6;
    if (!(socket ? setOptions(socket.get()) : socketError("socket error")))
        return {};
    if (bind(socket.get(), &local->any, length)) {
        socketError("bind error");
        return {};
    }
    if (::connect(socket.get(), &remote->any, length) && errno != EINPROGRESS) {
        connectError("Not Connected,");
    } else if (awaitConnected(socket.get())) {
        clientPrint.inf("%s(): %s: Socket connected!", step, label().c_str());
        return socket;
    }
    clientPrint.err("%s(): %s: Connect failed!", step, label().c_str());
    return {};
}

bool Client::setOptions(int socket) const
{
    constexpr int typeOfService = 0x50;
    if (const char* failed = keepAlive(socket))
        return socketError(aaFormat("setsockopt error:%s", failed).c_str());
    if (maxSegmentSize && !setSegmentSize(socket))
        return false;
    if (!setOption(socket, SOL_SOCKET, SO_REUSEADDR, 1))
        return socketError("setsockopt error:REUSEADDR");
    if (!setOption(socket, IPPROTO_IP, IP_TOS, typeOfService))
        return socketError("setsockopt error:IP_TOS");
    clientPrint.dbg("%s(): %s: Keepalive activated", step, label().c_str());
    return true;
}

bool Client::setSegmentSize(int socket) const
{
    const char* name = identity.instance.name;
    const int size = int(maxSegmentSize);
    clientPrint.inf("%s(): AaTPC : %s, 0x%X initialize setsockopt lvl %d, optName %d, value %d", step, name,
                    cpid.load(), IPPROTO_TCP, TCP_MAXSEG, size);
    if (!setOption(socket, IPPROTO_TCP, TCP_MAXSEG, size))
        return socketError("setsockopt error");
    clientPrint.inf("%s(): AaTPC : %s, 0x%X setsockopt value %d successfully", step, name, cpid.load(), size);
    return true;
}

bool Client::awaitConnected(int socket)
{
    constexpr int patienceMs = 2000;
    clientPrint.inf("%s(): %s: Connection operation in progress, waiting...", step, label().c_str());
    pollfd polled{socket, POLLOUT, 0};
    const int ready = aaPoll(&polled, 1, patienceMs);
    if (ready < 0)
        return connectError("Poll failed!");
    if (ready == 0) {
        clientPrint.err("%s(): %s: Unable to connect. Timeout on poll", step, label().c_str());
        return false;
    }
    int error = 0;
    socklen_t length = sizeof error;
    return getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &length) ? connectError("getsockopt failed,")
                                                                     : error == 0;
}
} // namespace testPort
