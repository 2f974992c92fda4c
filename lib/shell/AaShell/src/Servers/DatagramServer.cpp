// One datagram is one command line; every print goes back to its sender as one datagram, a prompt as the
// last.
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

// The calling thread's output for the time of a scope.
class DatagramOutput : SAaShellOutput {
public:
    DatagramOutput(i32 socket, const sockaddr_storage& peer, socklen_t length)
        : SAaShellOutput{aaShellOutputVPrint, write}, socket_(socket), peer_(peer), length_(length)
    {
        aaShellOutputSet(this);
    }
    ~DatagramOutput() { aaShellOutputClear(); }
    DatagramOutput(const DatagramOutput&) = delete;
    DatagramOutput& operator=(const DatagramOutput&) = delete;

private:
    static void write(SAaShellOutput* output, const char* data, u32 length)
    {
        const auto& self = *static_cast<DatagramOutput*>(output);
        const ssize_t sent = sendto(self.socket_, data, length, MSG_NOSIGNAL,
                                    reinterpret_cast<const sockaddr*>(&self.peer_), self.length_);
        if (sent != ssize_t(length))
            print.wrn("%s: sendto failed, %zd, errno: %s", "AaShellOutputUdpDPrint", sent, strerror(errno));
    }
    i32 socket_;
    const sockaddr_storage& peer_;
    socklen_t length_;
};

// False when the socket is of no more use.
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

u32 AaShellRouterDgramSrv(void* port)
{
    const AaDescriptor socket =
        AaShellInitInetSocket(SOCK_DGRAM, IPPROTO_UDP, *static_cast<const u16*>(port), step);
    if (!socket) {
        print.err("%s: socket init failed (%d), exiting", step, socket.get());
        return u32(-2);
    }
    while (aaShellWait(socket.get(), POLLIN) == EShellWait_Ready && serveDatagram(socket.get())) {
    }
    return 0;
}
