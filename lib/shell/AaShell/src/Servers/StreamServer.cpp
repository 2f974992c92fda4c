// Serves operators' terminals, one at a time: prints a prompt, reads a line, runs it, and starts again.
#include "Connection.h"
#include "Servers.h"
#include <cerrno>
#include <cstring>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {
constexpr char step[] = "AaShellRouterStreamSrv";
constexpr char farewell[] = "Terminating session. Bye ...\r\n"; // sent with its NUL

// Accepted connections inherit these options. A terminal that vanished blocks the shell for a minute at most.
void setOptions(i32 listener)
{
    constexpr int idleSeconds = 60, intervalSeconds = 2, probes = 1, on = 1;
    const auto set = [listener](int level, int option, int value) {
        setsockopt(listener, level, option, &value, sizeof value);
    };
    set(IPPROTO_TCP, TCP_KEEPCNT, probes);
    set(IPPROTO_TCP, TCP_KEEPINTVL, intervalSeconds);
    set(IPPROTO_TCP, TCP_KEEPIDLE, idleSeconds);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, idleSeconds * 1000);
    set(SOL_SOCKET, SO_KEEPALIVE, on);
    set(IPPROTO_TCP, TCP_NODELAY, on); // each print is a small segment
}

bool prompt(i32 connection)
{
    print.dbg("%s: Print prompt: %s", step, shellPrompt);
    if (aaShellSend(connection, shellPrompt, strlen(shellPrompt)))
        return true;
    print.err("%s: error while sending prompt: %s", step, strerror(errno));
    return false;
}

// Whether the line waited while another terminal was served, and its sender has left since. The sender's
// machine then answers the prompt with a reset.
bool isAbandoned(i32 connection)
{
    tcp_info info{};
    socklen_t size = sizeof info;
    return getsockopt(connection, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
           info.tcpi_last_data_recv > 5000 &&
           aaShellWaitInCommand(-1, 0, aaShellWithin(100ms)) == EShellWait_AskerGone;
}

void serve(i32 connection)
{
    print.dbg("%s: Connection created successfuly", step);
    ConnectionOutput output(connection);
    while (prompt(connection)) {
        char line[shellLineSize + 1] = "";
        const i32 length = aaShellGetCmd(connection, line, shellLineSize);
        const bool isStopping = length == EShellWait_Stop;
        if (!isStopping && (length <= 0 || isAbandoned(connection)))
            break;
        if (isStopping || AaShellCommandRoute(line) == shellQuit) {
            AaShellPrintData(farewell, sizeof farewell);
            break;
        }
    }
    print.dbg("%s: Connection quit", step);
}
} // namespace

u32 AaShellRouterStreamSrv(void* port)
{
    const AaDescriptor listener =
        aaShellOperatorSocket(SOCK_STREAM, IPPROTO_TCP, *static_cast<const u16*>(port), step);
    if (!listener) {
        print.err("%s: socket init failed (%d), exiting", step, listener.get());
        return u32(-2);
    }
    setOptions(listener.get());
    if (listen(listener.get(), SOMAXCONN)) { // the kernel drops connections without a place in the line
        print.err("%s: listen failed (%s), exiting", step, strerror(errno));
        return u32(-5);
    }
    aaShellServeConnections(listener.get(), serve,
                            [](const char* error) { print.err("%s: accept failed (%s)", step, error); });
    return 0;
}
