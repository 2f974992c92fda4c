/*
 * Runs a local stream socket on which each client delivers one fixed-size event. open must succeed
 * before serve, which loops in one thread: it polls the connections and the listening socket, lets
 * read collect the bytes of each connection, hands complete events to the caller and then accepts
 * at most one new connection. The entries of clients_ carry buffer, sender and deadline from one
 * round to the next. An event counts only if its pid is that of the connected process.
 */
#include "EventServer.h"
#include "AaOwnName.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace {
constexpr mode_t permissions = 0770;
constexpr int backlog = 128;
constexpr size_t maxClients = 64; // one more replaces the oldest
constexpr auto patience = std::chrono::seconds(1);

void printUnexpected(const EE_InfoEvent& event, size_t length)
{
    print.wrn("CE_Monitoring: %s: Unexpected data length = %zd, expected = %zd, ignore data", "monitor",
              ssize_t(length), sizeof event);
    std::string text;
    const u8* bytes = reinterpret_cast<const u8*>(&event);
    for (size_t i = 0; i < sizeof event; ++i) {
        char byte[8];
        snprintf(byte, sizeof byte, "0x%x ", bytes[i]);
        text += byte;
    }
    print.inf("CE_Monitoring: %s: Event in hex: %s", "monitor", text.c_str());
}
} // namespace

EventServer::~EventServer()
{
    // server_ is set only when open succeeded, so after a failed open no file is removed here.
    if (server_)
        unlink(path_);
}

bool EventServer::open(const char* path)
{
    static constexpr char step[] = "openConnection";
    AaDescriptor fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd) {
        print.wrn("%s: Socket failed, errno = %d ( %s )", step, errno, strerror(errno));
        return false;
    }
    sockaddr_un address{AF_UNIX, {}};
    strncpy(address.sun_path, path, sizeof address.sun_path - 1);
    // No client can connect before listen, so the permissions are in place in time.
    if (!aaBindOwnName(fd.get(), address))
        print.wrn("%s: Bind failed, errno = %d ( %s )", step, errno, strerror(errno));
    else if (chmod(path, permissions))
        print.wrn("%s: Permissions's change failed, errno = %d ( %s )", step, errno, strerror(errno));
    else if (listen(fd.get(), backlog))
        print.wrn("%s: Listen failed, errno = %d ( %s )", step, errno, strerror(errno));
    else {
        print.inf("%s: Server started , socketfd_ = %d, path = '%s'", step, fd.get(), path);
        server_ = std::move(fd);
        // Only the pointer is kept: the string must live as long as this object.
        path_ = path;
        return true;
    }
    return false;
}

void EventServer::accept()
{
    AaDescriptor fd(accept4(server_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (!fd) {
        print.wrn("%s: accept failed, errno = %d ( %s )", "receiveData", errno, strerror(errno));
        usleep(100000); // no descriptor is free: other connections may end meanwhile
        return;
    }
    ucred peer{};
    socklen_t size = sizeof peer;
    getsockopt(fd.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size);
    if (clients_.size() == maxClients)
        clients_.erase(clients_.begin());
    clients_.push_back({std::move(fd), peer.pid, Clock::now() + patience});
}

// Example of an event that is one byte short: the first recv leaves filled at the size minus 1,
// and the result is Waiting. After the client has closed, recv gives 0 and the result is Refused.
EventServer::Progress EventServer::read(Client& client, bool isReadable)
{
    auto* const bytes = reinterpret_cast<char*>(&client.event);
    const ssize_t length =
        isReadable ? recv(client.fd.get(), bytes + client.filled, sizeof client.event - client.filled, 0) : 0;
    client.filled += size_t(std::max<ssize_t>(length, 0));
    if (client.filled < sizeof client.event) {
        // At least one byte is still wanted here, so 0 from a readable socket means its end, and
        // -1 an error.
        if (length > 0 || (!isReadable && Clock::now() < client.deadline))
            return Progress::Waiting;
        printUnexpected(client.event, client.filled);
        return Progress::Refused;
    }
    if (client.event.pid == client.pid)
        return Progress::Complete;
    print.wrn("CE_Monitoring: %s: Event for pid = %d sent by pid = %d, ignore data", "monitor",
              client.event.pid, client.pid);
    return Progress::Refused;
}

void EventServer::serve(const std::function<bool(const EE_InfoEvent&)>& handle)
{
    for (;;) {
        std::vector<pollfd> sockets;
        for (const Client& client : clients_)
            sockets.push_back({client.fd.get(), POLLIN, 0});
        sockets.push_back({server_.get(), POLLIN, 0});
        int timeout = -1;
        if (!clients_.empty()) {
            using std::chrono::milliseconds;
            // All clients get the same patience and stand in the order of connection, so the first
            // has the earliest deadline. Rounding up turns 0.4 ms into 1 and not into 0, which
            // would make the loop spin. A negative timeout would make poll wait forever.
            const auto left = clients_.front().deadline - Clock::now();
            timeout = int(std::max<i64>(std::chrono::ceil<milliseconds>(left).count(), 0));
        }
        // If poll fails, revents stay 0 and the clients are only checked for their deadlines.
        poll(sockets.data(), sockets.size(), timeout);

        std::vector<Client> waiting;
        for (size_t i = 0; i < clients_.size(); ++i) {
            Client& client = clients_[i];
            const Progress progress = read(client, sockets[i].revents != 0);
            if (progress == Progress::Waiting) {
                waiting.push_back(std::move(client));
                continue;
            }
            // The connection ends before handle runs, so a slow handle does not hold it open.
            client.fd.reset();
            if (progress == Progress::Complete && !handle(client.event))
                return;
        }
        clients_ = std::move(waiting);
        // accept changes clients_, so it must come after the loop that pairs clients_[i] with
        // sockets[i].
        if (sockets.back().revents)
            accept();
    }
}
