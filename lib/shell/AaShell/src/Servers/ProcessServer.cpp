// Runs the lines that other processes of the node send: one for each connection, without further routing.
// Closing the connection tells the sender that the command has finished.
#include "AaDescriptor.h"
#include "AaOwnName.h"
#include "AaPro.h"
#include "Connection.h"
#include "Processes/ProcessTable.h"
#include "Servers.h"
#include <cerrno>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>

using namespace std::chrono_literals;

namespace {
constexpr char step[] = "AaShellSrv";
constexpr auto longestLine = 5s; // the time from the connection to the end of the line

AaDescriptor openListener(const sockaddr_un& address, i32& result)
{
    AaDescriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!listener) {
        print.err("%s: socket: %s", step, strerror(errno));
        result = -2;
        return {};
    }
    if (!aaBindOwnName(listener.get(), address)) {
        print.err("%s: bind: %s", step, strerror(errno));
        result = -4;
    } else if (listen(listener.get(), SOMAXCONN)) { // connections are served in the order in which they came
        print.err("%s: listen: %s", step, strerror(errno));
        result = -5;
    } else {
        return listener;
    }
    return {};
}
} // namespace

void AaShellHandleCmd(i32 connection)
{
    print.dbg("%s: enter", __func__);
    ConnectionOutput output(connection);
    char line[shellLineSize + 1];
    const i32 length = aaShellReadLine(connection, line, shellLineSize, aaShellWithin(longestLine));
    if (length <= 0)
        return;
    line[length] = 0;
    print.dbg("%s: new command %s", __func__, line);
    aaShellCommandExecute(line);
    aaShellDropUnread();
    print.dbg("%s: exit", __func__);
}

u32 AaShellSrv(void*)
{
    const TAaProEuId self = AaProEuCurrent();
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    i32 result = AaShellProcessGetUdsName(self, address.sun_path, sizeof address.sun_path);
    if (result) {
        print.err("%s: Failed to get UDS name, status = %d", step, result);
        return u32(-4);
    }
    AaShellProcessDataStore(self); // first, so that the socket file is found even if this process is killed
    const AaDescriptor listener = openListener(address, result);
    if (!listener) {
        AaShellProcessDataClear();
        return u32(result);
    }
    char eeName[sizeof SAaShellProcess::eeName] = "";
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    print.dbg("%s: started %s proc shell on euId %d", step, eeName, i32(self));
    print.dbg("%s: listening on socket %s", step, address.sun_path);
    aaShellServeConnections(
        listener.get(), [](i32 connection) { aaShellHandleCmd(connection); },
        [](const char* error) { print.err("%s: accept: %s", step, error); });
    AaShellProcessDataClear();
    return 0;
}
