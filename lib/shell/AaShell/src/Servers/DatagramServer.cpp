// Serves operators by UDP. Each datagram is one command line. Each print goes back to the sender as one
// datagram; the last one is the prompt.
#include "Connection.h"
#include "Servers.h"
#include <cerrno>
#include <cstring>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {
constexpr char step[] = "AaShellRouterDgramSrv";

// Waits for a slow link. If the link sends nothing for too long, the rest of the output is dropped.
void writeDatagram(SAaShellOutput* output, const char* data, u32 length)
{
    auto& self = *reinterpret_cast<SAaShellOutputUdp*>(output);
    if (!self.peerLength)
        return;
    ssize_t sent;
    while ((sent = sendto(self.socket, data, length, MSG_NOSIGNAL, self.peer, self.peerLength)) < 0 &&
           errno == EAGAIN &&
           aaShellWait(self.socket, POLLOUT, aaShellWithin(shellLongestStall)) == EShellWait_Ready) {
    }
    if (sent == ssize_t(length))
        return;
    if (errno == EAGAIN)
        self.peerLength = 0;
    print.wrn("%s: sendto failed, %zd, errno: %s", "AaShellOutputUdpDPrint", sent, strerror(errno));
}

// While it exists, the calling thread's output goes to the sender of the datagram.
struct DatagramOutput : SAaShellOutputUdp {
    DatagramOutput(i32 from, const sockaddr_storage& to, socklen_t length) : SAaShellOutputUdp{}
    {
        aaShellOutputUdpSet(this, from, reinterpret_cast<const sockaddr*>(&to), length);
    }
    ~DatagramOutput() { aaShellOutputUdpClear(); }
};

// Returns false when the socket can no longer be used.
bool serveDatagram(i32 socket)
{
    char line[shellLineSize + 1];
    sockaddr_storage peer;
    socklen_t peerLength = sizeof peer;
    const ssize_t length =
        recvfrom(socket, line, shellLineSize, 0, reinterpret_cast<sockaddr*>(&peer), &peerLength);
    if (length >= 0) {
        line[length] = 0;
        DatagramOutput output(socket, peer, peerLength);
        AaShellCommandRoute(line);
        AaShellPrint("%s", shellPrompt);
        return true;
    }
    if (errno == EAGAIN || errno == EINTR)
        return true;
    if (errno == ECONNREFUSED) {
        print.wrn("%s: recvfrom %s", step, strerror(errno));
        return true;
    }
    print.err("%s: recvfrom %s", step, strerror(errno));
    return false;
}
} // namespace

u32 AaShellOutputUdpSet(SAaShellOutputUdp* output, i32 socket, const sockaddr* peer, u32 peerLength)
{
    if (!output || output->peer || !peer || !peerLength) {
        print.wrn("%s: Invalid argument, output: %p, args: %p, addr: %p, size: %u", "AaShellOutputUdpInit",
                  static_cast<void*>(output), static_cast<const void*>(output ? output->peer : nullptr),
                  static_cast<const void*>(peer), peerLength);
        return 0;
    }
    *output = {{aaShellOutputVPrint, writeDatagram}, socket, peer, peerLength};
    aaShellOutputSet(&output->output);
    return 1;
}

void AaShellOutputUdpClear()
{
    if (SAaShellOutput* output = aaShellOutputGet(); output && output->dprint == writeDatagram)
        *reinterpret_cast<SAaShellOutputUdp*>(output) = {};
    aaShellOutputClear();
}

u32 AaShellRouterDgramSrv(void* port)
{
    const AaDescriptor socket =
        aaShellOperatorSocket(SOCK_DGRAM, IPPROTO_UDP, *static_cast<const u16*>(port), step);
    if (!socket) {
        print.err("%s: socket init failed (%d), exiting", step, socket.get());
        return u32(-2);
    }
    while (aaShellInitWaitFdOrShutdown(socket.get()) == EShellWait_Ready && serveDatagram(socket.get())) {
    }
    return 0;
}
