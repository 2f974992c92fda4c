// The IP gateway: 1 KiB one way between applications of two nodes over UDP and TCP, compared with plain
// sockets between the same two processes; the round trip and a flood over TCP and UDPCP if datagrams take
// 0.15 ms, as between stations; and the cost of a message with few and with many routes.
//
//     ./run -n 2 --apart build/bench/gateway      (needs build/apps/wire, which ./test builds)
#include "../node/QoxApplication.h"
#include "AaSysCom.h"
#include "AaSysComGw.h"
#include "Measure.h"
#include <arpa/inet.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <netinet/tcp.h>
#include <string>
#include <unistd.h>

namespace {

// Two processes, one on each node, walk through the same sequence in main, with side 0 sending and
// timing and side 1 receiving and answering. Gateway, Bare and BareStream offer the same send and
// receive, so that compare can run the same traffic over each of them. The bare UDP socket also
// carries the signals that tell one side when the other is ready. A step added or moved on one
// side needs its counterpart on the other, or a receive runs into its timeout.
constexpr u32 size = 1024, count = 100'000, rounds = 5;
// The receiver answers after each stride, and at most two strides are on their way. More would overflow the
// UDP socket, or let the sender fill the pool.
constexpr u32 udpStride = 50, tcpStride = 500;
constexpr u16 nodes[] = {0x1011, 0x1021}, cpid = 0x700, routePort = 4100, barePort = 4101;
constexpr const char* addresses[] = {"10.0.0.1", "10.0.0.2"};
constexpr u32 patienceUs = 10'000'000;
// Has room for a header besides the payload, because the bare sockets send as many bytes as a
// message with its header.
char data[size + sizeof(SAaSysComMsgHeader)];

// _exit leaves at once, without destructors or exit handlers. The other process then notices the
// silence when its own receive times out.
void need(bool condition, const char* what)
{
    if (!condition) {
        std::fprintf(stderr, "%s failed\n", what);
        _exit(1);
    }
}

u32 wholeNode(u16 nid)
{
    return AaSysComSicadGet(0xFFFF, nid);
}

u32 addRoute(const char* remote, u16 remotePort, u16 remoteNode, int side,
             EAaSysComGwProtocol protocol = EAaSysComGwProtocol_UDP)
{
    return AaSysComGwAddRouteExt(remote, remotePort, wholeNode(remoteNode), addresses[side], routePort,
                                 wholeNode(nodes[side]), ERetainMsgHeader_Yes, 0, 1, protocol,
                                 EAaSysComGwIpVer_IPv4);
}

sockaddr_in endpoint(int side)
{
    return {AF_INET, htons(barePort), {inet_addr(addresses[side])}};
}

// The constructor's chain stops at the first failure, and need then ends the process, so route is
// not used without a value. The queue and the user come before the route, and the route before the
// hop that leads to it.
struct Gateway {
    explicit Gateway(int side)
        : own(AaSysComSicadGet(cpid, nodes[side])), other(AaSysComSicadGet(cpid, nodes[!side]))
    {
        need(AaSysComMsgQueueCreate() && AaSysComEuUserRegister(cpid) &&
                 (route = addRoute(addresses[!side], routePort, nodes[!side], side)) &&
                 AaSysComHopRegister(wholeNode(nodes[!side]), 0, AASYSCOM_GW_CPID),
             "the route");
    }
    void send(u32 bytes) const { AaSysComMsgSendC32(1, data, bytes, other, own); }
    void receive() const
    {
        void* message = AaSysComMsgReceive(patienceUs);
        need(message, "receiving");
        AaSysComMsgDestroy(&message);
    }
    const u32 own, other;
    u32 route;
};

// The socket is bound in the constructor, so a signal that arrives before the first receive waits
// in its buffer.
struct Bare {
    explicit Bare(int side) : other(endpoint(!side))
    {
        const sockaddr_in own = endpoint(side);
        const int room = 212992; // the gateway's own setting
        const timeval patience{patienceUs / 1'000'000};
        setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
        // After 10 s without a datagram recv fails, which need reports, instead of blocking
        // forever.
        setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        need(bind(socket, reinterpret_cast<const sockaddr*>(&own), sizeof own) == 0, "bind");
    }
    void send(u32 bytes) const
    {
        // The extra bytes also keep send(0) from being an empty datagram, for which recv would
        // return 0 and receive would fail.
        sendto(socket, data, bytes + sizeof(SAaSysComMsgHeader), 0, reinterpret_cast<const sockaddr*>(&other),
               sizeof other);
    }
    void receive() const { need(recv(socket, data, sizeof data, 0) > 0, "recv"); }
    // The member hides the function of the same name, hence the leading colons.
    const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in other;
};

// Writes each message by itself; the reader takes all that has arrived.
struct BareStream {
    static constexpr size_t longest = sizeof data, shortest = sizeof(SAaSysComMsgHeader);

    // Side 1 gets full messages and side 0 only the short answers, so each side knows the length
    // of what arrives. A stream has no message boundaries, and receive counts bytes instead.
    BareStream(int side, const Bare& signals) : arriving(side ? longest : shortest)
    {
        const sockaddr_in server = endpoint(0);
        const auto* address = reinterpret_cast<const sockaddr*>(&server);
        if (side) {
            signals.receive();
            need(connect(socket, address, sizeof server) == 0, "connect");
        } else {
            need(bind(socket, address, sizeof server) == 0 && listen(socket, 1) == 0, "listen");
            // Sent only after listen, so the client's connect finds a listening socket.
            signals.send(0);
            // From here on the member is the connection and no longer the listening socket.
            socket = accept(socket, nullptr, nullptr);
        }
        const int on = 1; // as in the gateway
        setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    void send(u32 bytes) const { need(write(socket, data, bytes + shortest) > 0, "write"); }
    void receive() const
    {
        static char buffer[131072];
        // A read may bring several messages and a part of the next. With messages of 1000 bytes, a
        // read of 2500 leaves 1500 for the next call, which then leaves 500 without reading; the
        // third call has to read again.
        for (ssize_t got; unread < arriving; unread += size_t(got))
            need((got = read(socket, buffer, sizeof buffer)) > 0, "read");
        unread -= arriving;
    }
    int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    const size_t arriving;
    mutable size_t unread = 0;
};

// The first node is the server. The other one's first message is queued until they are connected.
void switchToTcp(Gateway& gateway, int side, const Bare& signals)
{
    // Tells the gateway where a header holds the message length and how wide that field is, which
    // it needs to cut the stream into messages.
    const AaSysComGwRegTcpParameters tcp{side ? EAaSysComGwTcpType_Client : EAaSysComGwTcpType_Server,
                                         offsetof(SAaSysComMsgHeader, length), sizeof(u16)};
    // The TCP parameters follow the request's fixed part in the same memory, so the buffer has
    // room for both and the alignment the request needs.
    alignas(u32) char room[sizeof(AaSysComGwRegReqLpm) + sizeof tcp] = {};
    auto& request = *new (room) AaSysComGwRegReqLpm{wholeNode(nodes[side]), wholeNode(nodes[!side]), 16};
    for (auto [ip, which] : {std::pair{&request.localIp, side}, {&request.remoteIp, !side}}) {
        *ip = {"", routePort, EAaSysComGwIpVer_IPv4};
        std::strcpy(ip->address, addresses[which]);
    }
    request.protocol = EAaSysComGwProtocol_TCP;
    request.retainMsgHeader = ERetainMsgHeader_Yes;
    request.protocolDataLen = sizeof tcp;
    std::memcpy(room + offsetof(AaSysComGwRegReqLpm, protocolData), &tcp, sizeof tcp);
    // The client changes its route only after the server has signalled that its TCP route exists.
    if (side)
        signals.receive();
    need(AaSysComGwRemoveRoute(gateway.route) && (gateway.route = AaSysComGwAddRouteLpm(&request)),
         "the TCP route");
    if (side)
        return gateway.send(0);
    signals.send(0);
    // The client's empty message arrives over the new connection, so the server does not start
    // measuring before it is up.
    gateway.receive();
}

// The counterpart of messagesPerSecond: both must use the same stride, and count must be a
// multiple of it, or the last answer is missing.
template <class Way>
void sink(const Way& way, u32 stride)
{
    for (u32 i = 1; i <= count; ++i) {
        way.receive();
        if (i % stride == 0)
            way.send(0);
    }
}

template <class Way>
double messagesPerSecond(const Way& way, u32 stride)
{
    return count / seconds([&] {
               for (u32 i = 1; i <= count; ++i) {
                   way.send(size);
                   // No wait after the first stride, so two can be on their way. With a stride of
                   // 50, message 100 waits for the answer to the first 50. That makes 1999 answers
                   // in the loop, and the receive after it takes the last of the 2000.
                   if (i % stride == 0 && i > stride)
                       way.receive();
               }
               way.receive();
           });
}

template <class Way>
void compare(int side, const char* protocol, const Gateway& gateway, const Way& bare, u32 stride)
{
    double ours = 0, theirs = 0;
    for (u32 round = 0; round < rounds; ++round) {
        // The receiver takes the two ways in the order in which the sender times them.
        if (side) {
            sink(gateway, stride);
            sink(bare, stride);
        } else {
            ours = std::max(ours, messagesPerSecond(gateway, stride));
            theirs = std::max(theirs, messagesPerSecond(bare, stride));
        }
    }
    if (!side)
        std::printf("%s, %u bytes one way: gateway %.0f msg/s, bare sockets %.0f msg/s: %.0f %%\n", protocol,
                    size, ours, theirs, 100 * ours / theirs);
}

void delayDatagrams()
{
    constexpr const char* connect = "ip link add wire type bridge && ip link set far master lan up && "
                                    "ip link set near master wire up && ip link set port2 master wire && "
                                    "ip link set wire up";
    // The sleep holds the program's input open after its one line. The pipe is not closed here, so
    // the program goes on while the measurements run.
    FILE* wire = popen("{ echo 150 0; exec sleep infinity; } | wire tap near far", "r");
    // Blocks until the program has written its first character; only then do the commands touch
    // its interfaces.
    need(std::fgetc(wire) == 'u', "build/apps/wire");
    need(std::system(connect) == 0, "connecting the wire");
}

void measureWithDelay(int side, const char* protocol, const Gateway& gateway)
{
    constexpr u32 trips = 2000, flood = 20'000;
    if (side) {
        for (u32 i = 0; i < trips + flood; ++i) {
            gateway.receive();
            // Each of the 2000 trips gets an answer, but of the flood only its last message,
            // number 21,999 counted from 0.
            if (i < trips || i + 1 == trips + flood)
                gateway.send(0);
        }
        return;
    }
    const double trip = seconds([&] {
                            for (u32 i = 0; i < trips; ++i) {
                                gateway.send(size);
                                gateway.receive();
                            }
                        }) /
                        trips;
    const double all = seconds([&] {
        for (u32 i = 0; i < flood; ++i)
            gateway.send(size);
        // The flood ends with this answer, so the time covers the arrival of all messages and not
        // just their sending.
        gateway.receive();
    });
    std::printf("%s with a delay of 0.15 ms: round trip %.2f ms, flood %.0f msg/s\n", protocol, trip * 1000,
                flood / all);
}

// Sends to all routes in turn. They end at a socket that is never read.
void measureRoutes(const Gateway& gateway, u32 routes)
{
    // Gives each route a node of its own, for 400 routes 0x2000 to 0x231E, apart from the two real
    // nodes.
    const auto node = [](u32 i) { return u16(0x2000 + 2 * i); };
    // Keeps its value between calls: after 10 routes, the call for 400 adds only the other 390.
    static u32 added = 0;
    for (; added < routes; ++added)
        need(addRoute(addresses[0], barePort, node(added), 0), "a route");
    double best = 1e9;
    for (u32 round = 0; round < rounds; ++round)
        best = std::min(best, seconds([&] {
                            for (u32 i = 1; i <= count; ++i) {
                                void* message =
                                    AaSysComMsgCreate(1, 0, AaSysComSicadGet(cpid, node(i % routes)));
                                AaSysComMsgSetSender(message, gateway.own);
                                // Names the gateway as the link, since no hop is registered for
                                // these nodes.
                                AaSysComMsgSendViaLink(&message, 0, AASYSCOM_GW_CPID);
                                if (i % 200 == 0)
                                    GetRouteListCopy(gateway.own, nullptr); // waits until they are sent
                            }
                        }));
    std::printf("%3u routes: %5.0f ns a message\n", routes, best / count * 1e9);
}

} // namespace

int main(int argc, char**)
{
    const int side = argc > 1;
    need(getenv("QOX_APART"), "finding two nodes apart");
    qoxApplicationStart();
    Gateway gateway(side);
    const Bare bare(side);
    if (side) {
        bare.send(0);
    } else {
        // The trailing & lets system return at once, while the receiver runs on. Its additional
        // argument makes it side 1.
        const std::string other = std::string(getenv("QOX_NODE")) + "/../node2/enter " +
                                  std::filesystem::read_symlink("/proc/self/exe").string() + " sink &";
        need(std::system(other.c_str()) == 0, "starting the receiver");
        // The receiver signals when its route and socket exist. Datagrams sent earlier could be
        // lost.
        bare.receive();
    }
    compare(side, "UDP", gateway, bare, udpStride);
    switchToTcp(gateway, side, bare);
    compare(side, "TCP", gateway, BareStream(side, bare), tcpStride);
    if (!side)
        delayDatagrams();
    measureWithDelay(side, "TCP", gateway);
    need(AaSysComGwRemoveRoute(gateway.route) &&
             (gateway.route =
                  addRoute(addresses[!side], routePort, nodes[!side], side, EAaSysComGwProtocol_UDPCP)),
         "the UDPCP route");
    measureWithDelay(side, "UDPCP", gateway);
    if (!side) {
        AaSysComGwRemoveRoute(gateway.route); // the next ones need its port
        measureRoutes(gateway, 10);
        measureRoutes(gateway, 400);
    }
    std::fflush(stdout);
    qoxApplicationStop();
}
