/*
 * Tests the monitor through its real socket: the fixture runs it in a thread of this process, and
 * the tests act as clients, some from forked children with pids of their own. SetUp waits for the
 * socket file. TearDown stops the monitor with a Stop event, joins the thread and checks that the
 * file is gone.
 */
#include "EEMonitor.h"
#include "TestProcess.h"
#include <chrono>
#include <cstring>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {
class AaStartupMonitor : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(waitFor([this] { return access(path.c_str(), F_OK) == 0; }));
    }
    void TearDown() override
    {
        // Stop is obeyed here because the monitor runs in this very process, so the pid is its
        // own.
        send({EE_MonitorEventType::Stop, getpid(), {}});
        serving.join();
        EXPECT_NE(0, access(path.c_str(), F_OK));
    }
    int connect() const
    {
        const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_un address{AF_UNIX, {}};
        strcpy(address.sun_path, path.c_str());
        while (::connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address)) // not listening yet
            usleep(1000);
        return fd;
    }
    void send(const EE_InfoEvent& event, size_t length = sizeof(EE_InfoEvent)) const
    {
        const int fd = connect();
        EXPECT_EQ(ssize_t(length), write(fd, &event, length));
        close(fd);
    }
    bool knowsUs() { return monitor.getAllEEs().contains(getpid()); }

    TestNodeName node;
    const std::string path = node.folder() + "/socket";
    EEMonitor monitor;
    // Must stay the last member: the thread uses path and monitor at once, so they must be
    // constructed before it.
    std::thread serving{[this] { EXPECT_TRUE(monitor.monitor(path.c_str())); }};
};
} // namespace

TEST_F(AaStartupMonitor, SilentAndWrongClientsDelayNoOthers)
{
    // 70 is more than the 64 connections that the server holds, so the oldest ones are also pushed
    // out.
    int silent[70] = {connect()};
    EXPECT_EQ(3, write(silent[0], "abc", 3)); // now, because the server closes the oldest if others come
    for (int i = 1; i < 70; ++i)
        silent[i] = connect();
    send({EE_MonitorEventType::Add, 1, "not me"});
    send({EE_MonitorEventType::Add, getpid(), "short"}, sizeof(EE_InfoEvent) - 1);
    send({EE_MonitorEventType(7), getpid(), "unknown"});
    const pid_t stranger = fork(); // only the daemon itself may end the monitor
    if (stranger == 0) {
        // The pid is the child's own, so the event passes the server's check and only the monitor
        // can refuse it.
        send({EE_MonitorEventType::Stop, getpid(), {}});
        // _exit keeps the child from running the rest of the parent's test.
        _exit(0);
    }
    waitpid(stranger, nullptr, 0);

    const auto start = std::chrono::steady_clock::now();
    send({EE_MonitorEventType::Add, getpid(), "me"});
    EXPECT_TRUE(waitFor([this] { return knowsUs(); }));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
    EXPECT_EQ(1u, monitor.getAllEEs().size());
    char byte;
    for (const int fd : silent) {
        EXPECT_EQ(0, read(fd, &byte, 1)); // the server has closed the connection
        close(fd);
    }
}

TEST_F(AaStartupMonitor, KilledApplicationsAreRemoved)
{
    // No victim sends Remove. With many + 1 of them, the list must drop dead ones by itself to end
    // with one entry.
    for (size_t i = 0; i <= EEMonitor::many; ++i) {
        const pid_t victim = fork();
        if (victim == 0) {
            send({EE_MonitorEventType::Add, getpid(), "victim"});
            for (;;)
                pause();
        }
        ASSERT_GT(victim, 0); // kill(-1) would signal all processes
        EXPECT_TRUE(waitFor([&] { return monitor.getAllEEs().contains(victim); }));
        kill(victim, SIGKILL);
        waitpid(victim, nullptr, 0);
    }
    EXPECT_EQ(1u, monitor.getAllEEs().size());
}

TEST_F(AaStartupMonitor, AReusedProcessIdIsAnotherApplication)
{
    send({EE_MonitorEventType::Add, getpid(), "me"});
    ASSERT_TRUE(waitFor([this] { return knowsUs(); }));
    EEMonitor::Ee us = monitor.getAllEEs().at(getpid());
    EXPECT_EQ("me", us.name);
    EXPECT_FALSE(monitor.isEETerminated(getpid(), us));
    EXPECT_FALSE(monitor.waitTillAllEEsAreTerminated(20));
    // The same pid with another start time stands for an earlier process, which counts as ended
    // although our pid is alive.
    us.startTime -= 1;
    EXPECT_TRUE(monitor.isEETerminated(getpid(), us));
    EXPECT_TRUE(knowsUs());

    // The event must come from a second thread, because this one is blocked in the wait.
    std::thread leaving([this] { send({EE_MonitorEventType::Remove, getpid(), "me"}); });
    EXPECT_TRUE(monitor.waitTillAllEEsAreTerminated(5000));
    leaving.join();
}
