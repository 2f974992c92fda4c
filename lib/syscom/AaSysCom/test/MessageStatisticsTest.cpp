/*
 * Tests the counters of sent messages and the ping command, mostly by the text that they print.
 * ShellText takes the place of the shell output while it exists, so a test creates it before the
 * command and searches the text afterwards. Counting depends on a global flag, and printing resets
 * the counters, so they are read before they are printed.
 */
#include "AaSysComStart.h"
#include "../../../shell/AaShell/src/Shell.h"
#include "SysComNode.h"
#include <filesystem>
#include <fstream>

namespace {
// Returns what this thread prints to the shell meanwhile.
struct ShellText : SAaShellOutput {
    // The object is itself the output that it registers, so write can cast the pointer back. It
    // must not move before the destructor takes it out again.
    ShellText() : SAaShellOutput{AaShellOutputVPrint, write}
    {
        aaShellEeInitialized = 1;
        AaShellOutputSet(this);
    }
    ~ShellText() { AaShellOutputClear(); }
    static void write(SAaShellOutput* output, const char* data, u32 length)
    {
        static_cast<ShellText*>(output)->text.append(data, length);
    }
    bool has(const char* part) const { return text.find(part) != text.npos; }

    std::string text;
};
} // namespace

i32 AaSysComPerfShellCommand(i32 argc, char** argv);

using MessageStatistics = SysComTest;

TEST_F(MessageStatistics, CountsByIdAndSender)
{
    const u32 self = address();
    aaSysComFlags.messageStatistics = 1;
    for (int i = 0; i < 3; ++i)
        AaSysComMsgSendC32(0x2101, nullptr, 0, self, self);
    AaSysComMsgSendC32(0x2102, nullptr, 0, self, 0x12010700);
    // The fourth message with id 0x2101 is sent with counting off, so its counter must stay at 3.
    aaSysComFlags.messageStatistics = 0;
    AaSysComMsgSendC32(0x2101, nullptr, 0, self, self);
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendCounter(0x2101), 3u);
    const bool isInTable = AaProEuCurrent() <= AaSysComMsgStatsGetMaxEuid(); // it is the thread's id
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendByEuidCounter(AaProEuCurrent()), isInTable ? 3u : 0u);
    // The message with the foreign sender 0x12010700 is counted in the last entry of the table,
    // not for the calling thread.
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendByEuidCounter(AaSysComMsgStatsGetMaxEuid()), 1u);

    ShellText shell;
    aaSysComMsgStatsPrint(1 | 2 | 8);
    EXPECT_TRUE(shell.has("0x2101    3\r\n0x2102    1\r\n")) << shell.text;
    EXPECT_TRUE(shell.has("UnRegThread-0x0000    1\r\n"));
    EXPECT_TRUE(shell.has(R"({"name" : "0x2101" , " value ": "3"},  {"name" : "0x2102")"));
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendCounter(0x2101), 0u);
}

AA_CHILD(countForLargeId)
{
    for (int i = 0; i < 3; ++i)
        AaSysComMsgStatsCountMessageSendByEuid(AaSysComMsgStatsGetMaxEuid() + 1);
    return 0;
}

TEST_F(MessageStatistics, IdsBeyondTheTableAreLoggedOnce)
{
    const std::string file = "/tmp/qox-statistics-" + std::to_string(getpid());
    // This must come before the child starts, because the child inherits the environment.
    setenv("QOX_EARLY_LOGFILE", file.c_str(), 1);
    EXPECT_EQ(TestProcess("countForLargeId").wait(), 0);
    std::ifstream log(file);
    u32 logged = 0;
    for (std::string line; std::getline(log, line);)
        logged += line.find("is too big") != line.npos;
    EXPECT_EQ(logged, 1u);
    std::filesystem::remove(file);
}

TEST_F(MessageStatistics, PingTakesNoOtherMessageForItsAnswer)
{
    const u32 self = address();
    // This message already waits when the ping looks for its answer. The ping must time out and
    // leave it in the queue, which the length of 1 shows.
    AaSysComMsgSendC32(0x2103, nullptr, 0, self, self);
    const char* words[] = {"syscom", "-p", "1999", "1", "8"};
    ShellText shell;
    AaSysComPerfShellCommand(5, const_cast<char**>(words));
    EXPECT_TRUE(shell.has("ERROR message receive timeout i=0")) << shell.text;
    EXPECT_EQ(AaSysComGetQueueLength(AaProEuCurrent()), 1u);
}
