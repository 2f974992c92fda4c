#include "EeMonitor.h"
#include "AaGuards.h"
#include <cerrno>
#include <chrono>
#include <cstring>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>
#include <vector>

namespace {
constexpr mode_t permissions = 0770;
constexpr int backlog = 128;

int openServer(const char* path)
{
    static constexpr char step[] = "openConnection";
    const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd < 0) {
        print.wrn("%s: Socket failed, errno = %d ( %s )", step, errno, strerror(errno));
        return -1;
    }
    sockaddr_un address{AF_UNIX, {}};
    strncpy(address.sun_path, path, sizeof address.sun_path - 1);
    unlink(path);
    if (bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof address))
        print.wrn("%s: Bind failed, errno = %d ( %s )", step, errno, strerror(errno));
    else if (chmod(path, permissions))
        print.wrn("%s: Permissions's change failed, errno = %d ( %s )", step, errno, strerror(errno));
    else if (listen(fd, backlog))
        print.wrn("%s: Listen failed, errno = %d ( %s )", step, errno, strerror(errno));
    else {
        print.inf("%s: Server started , socketfd_ = %d, path = '%s'", step, fd, path);
        return fd;
    }
    close(fd);
    return -1;
}

// One event from one connection. A silent client is given up after a second.
ssize_t receive(int server, EE_InfoEvent& event, pid_t& sender)
{
    const int fd = accept4(server, nullptr, nullptr, SOCK_CLOEXEC);
    if (fd < 0) {
        print.wrn("%s: accept failed, errno = %d ( %s )", "receiveData", errno, strerror(errno));
        return -1;
    }
    const timeval limit{1, 0};
    setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    ucred peer{};
    socklen_t size = sizeof peer;
    getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &peer, &size);
    sender = peer.pid;
    const ssize_t length = recv(fd, &event, sizeof event, MSG_WAITALL);
    if (length < 0)
        print.wrn("%s: read error, errno = %d ( %s )", "receiveData", errno, strerror(errno));
    close(fd);
    return length;
}

void printUnexpected(const EE_InfoEvent& event, ssize_t length)
{
    print.wrn("CE_Monitoring: %s: Unexpected data length = %zd, expected = %zd, ignore data", "monitor",
              length, sizeof event);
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

bool EeMonitor::monitor(const char* path)
{
    const int server = openServer(path);
    if (server < 0)
        return false;
    for (bool serving = true; serving;) {
        EE_InfoEvent event{};
        pid_t sender = 0;
        const ssize_t length = receive(server, event, sender);
        if (length != sizeof event) {
            printUnexpected(event, length);
            if (length < 0)
                usleep(10000); // out of descriptors: let others finish
        } else if (event.pid != sender) {
            print.wrn("CE_Monitoring: %s: Event for pid = %d sent by pid = %d, ignore data", "monitor",
                      event.pid, sender);
        } else {
            serving = handle(event);
        }
    }
    close(server);
    unlink(path);
    return true;
}

bool EeMonitor::handle(const EE_InfoEvent& event)
{
    const std::string name(event.eeName, strnlen(event.eeName, sizeof event.eeName));
    switch (event.type) {
    case EE_InfoEvent::Add:
        add(event.pid, name);
        return true;
    case EE_InfoEvent::Remove:
        remove(event.pid, name);
        return true;
    case EE_InfoEvent::Stop:
        print.inf("CE_Monitoring: %s: Stopping EE monitor", "handleData");
        return false;
    }
    print.wrn("CE_Monitoring: %s: Unexpected event type = %u", "handleData", event.type);
    return true;
}

void EeMonitor::add(int pid, const std::string& name)
{
    const u64 startTime = aaThreadStartTime(u32(pid));
    std::lock_guard<std::mutex> held(lock_);
    const auto [entry, isNew] = ees_.try_emplace(pid, Ee{name, startTime});
    if (!isNew && entry->second.startTime == startTime) {
        print.wrn("CE_Monitoring: %s: EE ( pid = %d, name = %s ) already inserted", "addEE", pid,
                  entry->second.name.c_str());
        return;
    }
    entry->second = {name, startTime};
    print.inf("CE_Monitoring: %s: Added EE ( pid = %d, name = %s )", "addEE", pid, name.c_str());
}

void EeMonitor::remove(int pid, const std::string& name)
{
    std::lock_guard<std::mutex> held(lock_);
    if (ees_.erase(pid))
        print.inf("CE_Monitoring: %s: Removed EE ( pid = %d, name = %s )", "removeEE", pid, name.c_str());
    else
        print.wrn("CE_Monitoring: %s: EE ( pid = %d, name = %s  ) not found", "removeEE", pid, name.c_str());
    if (ees_.empty()) {
        print.inf("CE_Monitoring: %s: Storage empty, notify !", "removeEE");
        empty_.notify_all();
    }
}

bool EeMonitor::isTerminated(int pid, const Ee& ee)
{
    if (aaThreadAlive(u32(pid), 0, ee.startTime))
        return false;
    print.dbg("CE_Monitoring: %s: Application '%s' ( pid = %d, pgid = %d ) already terminated",
              "isEETerminated", ee.name.c_str(), pid, getpid());
    std::lock_guard<std::mutex> held(lock_);
    const auto entry = ees_.find(pid);
    if (entry != ees_.end() && entry->second.startTime == ee.startTime)
        ees_.erase(entry);
    return true;
}

EeMonitor::Ees EeMonitor::all()
{
    std::lock_guard<std::mutex> held(lock_);
    return ees_;
}

bool EeMonitor::waitUntilAllTerminated(u32 timeoutMs)
{
    using namespace std::chrono;
    constexpr auto lookAfter = 50ms; // for those that ended without a word
    const auto deadline = steady_clock::now() + milliseconds(timeoutMs);
    for (;;) {
        for (const auto& [pid, ee] : all())
            isTerminated(pid, ee);
        std::unique_lock<std::mutex> held(lock_);
        if (ees_.empty())
            return true;
        const auto now = steady_clock::now();
        if (now >= deadline)
            return false;
        empty_.wait_until(held, std::min(deadline, now + lookAfter), [this] { return ees_.empty(); });
    }
}
