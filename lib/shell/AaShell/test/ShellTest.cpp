#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaMessage.h"
#include "AaPro.h"
#include "AaShm.h"
#include "Core/CommandTable.h"
#include "Core/ExecutionLog.h"
#include "Processes/ProcessTable.h"
#include "SysComNode.h"
#include "TestProcess.h"
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>

namespace {
// The command table of a process without servers, and this thread's output as a string.
class ShellTest : public testing::Test, SAaShellOutput {
protected:
    explicit ShellTest(u32 limit = 0) : SAaShellOutput{AaShellOutputVPrint, write}
    {
        if (limit)
            AaConfigTagSetU32("qox.service.aashell.commands.count.max", limit);
        AaShellCommandInit();
        aaShellEeInitialized = 1;
        aaShellOutputSet(this);
    }
    ~ShellTest() override
    {
        aaShellOutputClear();
        AaShellCommandsDeinit();
    }
    std::string run(std::string line)
    {
        output_.clear();
        result = aaShellRouterRouteCmd(line.data());
        return output_;
    }
    i32 result = 0;

private:
    static void write(SAaShellOutput* output, const char* data, u32 length)
    {
        static_cast<ShellTest*>(output)->output_.append(data, length);
    }
    TestNodeName name_;
    std::string output_;
};

i32 seven(i32, char**)
{
    return 7;
}

} // namespace

TEST_F(ShellTest, AddsAndDeletesCommands)
{
    const std::string longest(119, 'n'), tooLong(120, 'n');
    const struct {
        const char *name, *description;
        i32 result;
    } cases[] = {{"a", "d", 0},
                 {"a", "d", -1},
                 {"a b", "d", -1},
                 {"", "d", -1},
                 {nullptr, "d", -1},
                 {longest.c_str(), longest.c_str(), 0},
                 {"b", nullptr, -1},
                 {"b", "", 0},
                 {tooLong.c_str(), "d", -1},
                 {"c", "d", 0},
                 {"d", tooLong.c_str(), -1}};
    for (const auto& c : cases)
        EXPECT_EQ(c.result, AaShellAddCommand(c.name, c.description, seven)) << (c.name ? c.name : "NULL");
    EXPECT_EQ(-2, AaShellDeleteCommand("none"));
    EXPECT_EQ(0, AaShellDeleteCommand(longest.c_str()));
    EXPECT_EQ("'nnn' is not a valid command\r\n", run("nnn"));
    EXPECT_EQ(-1, result);
    run("\tb x\r\n");
    EXPECT_EQ(7, result);
    std::string order;
    aaShellCommandForEachUnsafe([](auto* row, void* all) { *static_cast<std::string*>(all) += row->name; },
                                &order);
    EXPECT_EQ("abc", order);
}

struct LimitTest : ShellTest, testing::WithParamInterface<std::pair<u32, u32>> {
    LimitTest() : ShellTest(GetParam().first) {}
};
TEST_P(LimitTest, TakesAsManyCommandsAsConfigured)
{
    u32 count = 0;
    i32 added;
    while ((added = AaShellAddCommand(("c" + std::to_string(count)).c_str(), "", seven)) == 0)
        ++count;
    EXPECT_EQ(-2, added);
    EXPECT_EQ(GetParam().second, count);
}
INSTANTIATE_TEST_SUITE_P(ShellTest, LimitTest,
                         testing::Values(std::pair(0u, 64u), std::pair(10u, 64u), std::pair(100u, 100u),
                                         std::pair(300u, 256u)));

TEST_F(ShellTest, TheLastRoutingCharacterOfALineSelectsItsRouter)
{
    const auto router = [](char* command, char* target) {
        AaShellPrint("<%s|%s>", command, target);
        return 3;
    };
    EXPECT_EQ(-1, aaShellRouterSet('a', router));
    EXPECT_EQ(0, aaShellRouterSet('@', router));
    EXPECT_EQ(0, aaShellRouterSet('#', router));
    EXPECT_EQ("<a b|c>", run(" a b@c "));
    EXPECT_EQ(3, result);
    EXPECT_EQ("<a@b#c|d>", run("a@b#c@d"));
    EXPECT_EQ("<a@b| 1>", run("a@b# 1"));
    EXPECT_EQ("'@a' is not a valid command\r\n", run("@a"));
    EXPECT_EQ("", run(" \r\n"));
    EXPECT_EQ(0, aaShellRouterClear('@'));
    EXPECT_EQ(-3, aaShellRouterClear('@'));
    EXPECT_EQ("'a@b' is not a valid command\r\n", run("a@b"));
    EXPECT_EQ(0, aaShellRouterClear('#'));
}

TEST_F(ShellTest, ALoggedExecutionIsWrittenByLines)
{
    static u32 values[] = {0, 1};
    static const char* parameters[] = {"Nothing", "Feature", nullptr};
    constexpr u32 feature = 0x230001;
    AaConfigRadSetMaxDomainCount(105);
    AaConfigRadSetDomain(0x23, "EXTLOG", values, 2, parameters);
    const std::string file = testing::TempDir() + "shell" + std::to_string(getpid());
    setenv("QOX_EARLY_LOGFILE", file.c_str(), 1);

    AaShellAddCommand("talk", "", [](i32, char**) {
        AaShellPrint("abc");
        AaShellPrint("%s\r\n\r\n", "def");
        AaShellPrintData("one\ntwo, not this", 8);
        AaShellPrint("\r\n");
        AaShellPrint("%0300d\r\nlast", 0);
        return 0;
    });
    EXPECT_EQ(0, AaShellCommandFeatureIdSet("talk", feature));
    EXPECT_EQ(4, AaShellCommandFeatureIdSet("talk", feature));
    char line[] = " talk now\r\n", datagram[] = "talk";
    AaShellCommandRoute(line);
    AaShellCommandRoute(datagram);
    AaShellPrint("not logged\r\n");
    {
        ExecutionLog log(feature);
        log.write("without end");
    }

    std::ifstream stream(file);
    std::vector<std::string> lines;
    for (std::string text; std::getline(stream, text);)
        if (const size_t at = text.find("Feature, "); at != text.npos)
            lines.push_back(text.substr(at + 9, text.find('\r') - at - 9));
    remove(file.c_str());
    const std::string wide(300, '0');
    EXPECT_EQ((std::vector<std::string>{"talk now", "abcdef", "one", "two,", wide, "last", "talk", "abcdef",
                                        "one", "two,", wide, "last", "without end"}),
              lines);
}

// Like a command that observes something until a later line shows it.
TEST_F(SysComTest, LinesLeaveTheQueueOfAThreadWithAnAddressInOrder)
{
    constexpr u32 count = 20000;
    const TAaSysComSicad own = address();
    std::atomic<bool> isOver{false};
    std::jthread sender([&] {
        for (u32 i = 0; i < count; ++i)
            AaMessage::with(0x2001, i, own).send(own);
        isOver = true;
    });
    char line[] = "none";
    while (!isOver)
        AaShellCommandRoute(line);
    for (u32 i = 0; i < count - 1; ++i)
        ASSERT_EQ(i, AaMessage::receive(0).as<u32>());
    AaSysComUserDeregister(AaSysComSicadGetCpid(own));
    AaShellCommandRoute(line);
    EXPECT_EQ(0u, AaSysComGetQueueLength(AaProEuCurrent())) << "nobody reads the last one";
}

// A link that is slower than the command: here, a socket that holds few datagrams.
TEST_F(ShellTest, DatagramsWaitForTheirLink)
{
    constexpr int count = 2000;
    int ends[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, ends));
    sockaddr_un address{AF_UNIX, {}};
    ASSERT_EQ(0, bind(ends[1], reinterpret_cast<sockaddr*>(&address), sizeof address.sun_family));
    socklen_t length = sizeof address;
    getsockname(ends[1], reinterpret_cast<sockaddr*>(&address), &length);
    std::thread printer([&] {
        SAaShellOutputUdp output{};
        aaShellOutputUdpSet(&output, ends[0], reinterpret_cast<sockaddr*>(&address), length);
        for (int i = 0; i < count; ++i)
            AaShellPrint("%d", i);
        aaShellOutputUdpClear();
    });
    int received = 0;
    for (char text[8]; received < count; ++received) {
        pollfd polled{ends[1], POLLIN, 0};
        if (poll(&polled, 1, 1000) <= 0)
            break;
        text[recv(ends[1], text, sizeof text, 0)] = 0;
        if (atoi(text) != received)
            break;
    }
    EXPECT_EQ(count, received);
    printer.join();
    close(ends[0]);
    close(ends[1]);
}

// A killed process leaves its row, and a later process may get its thread number.
TEST_F(ShellTest, ANewProcessKeepsTheSocketOfItsNumber)
{
    AaShellProcessInitCe();
    AaShellProcessInitEe();
    const u32 own = AaProEuCurrent();
    auto* rows = static_cast<SAaShellProcess*>(OpenAndMapShmObj("AASHELL_PROC_TABLE", 2400));
    rows[0] = {own, 0x7FFFFFF0, "killed"};
    char path[108];
    ASSERT_EQ(0, AaShellProcessGetUdsName(own, path, sizeof path));
    std::ofstream(path) << "in use";

    AaShellProcessDataStore(own);
    EXPECT_EQ(0, access(path, F_OK));
    ASSERT_EQ(1u, aaShellProcesses().size());
    EXPECT_EQ(AaProEeCurrent(), aaShellProcesses()[0].eeId);
    UnmapShmObj(rows, 2400);
    AaShellProcessUninitEe();
    EXPECT_NE(0, access(path, F_OK));
}
