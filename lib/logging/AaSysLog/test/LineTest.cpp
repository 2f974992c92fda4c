// Lines, the severity filter and the device set.
#include "Node/SharedState.h"
#include "Output/LocalDeviceSet.h"
#include "Lines/SyslogLines.h"
#include "Service/Handlers.h"
#include "TimeNode.h"
#include <cstring>
#include <gtest/gtest.h>

namespace {

// Builds an object as a storage holds it: the head, the text with a NUL, and the thread name with
// its own NUL if there is one. The length in the head leaves out the text's NUL. The 789 in the
// time are microseconds and appear as .000789 in a line.
std::string objectOf(const std::string& text, const std::string& threadName = "", u32 severity = 2,
                     u32 domain = 0)
{
    SSyslogStorageObject_5 head{{2026, 2, 3, 4, 5, 6, 789}, domain, "eeprogr", 0x1A2B, u16(severity),
                                u16(text.size()),           0,      0xFE};
    std::string object(reinterpret_cast<char*>(&head), sizeof head);
    object += text + '\0';
    return threadName.empty() ? object : object + threadName + '\0';
}

// Formats into an area filled with # and checks the limits on the way: the length counts the final
// NUL, nothing is written behind it, and the length announced beforehand is never too small. The
// NUL is dropped from the result.
std::string lineOf(const std::string& object, u32 maxLength = 512)
{
    CSyslogPrint print;
    print.construct("UNIT1", maxLength);
    SyslogObjectView view;
    if (!view.parse(object.data(), u32(object.size())))
        return "damaged";
    // Larger than the highest text length that 16 bits can state, with room for the prefix.
    std::string line(70000, '#');
    u32 length = print.formatThePrint(line.data(), view);
    EXPECT_GE(print.getPrintLength(view), length);
    EXPECT_EQ('\0', line[length - 1]);
    EXPECT_EQ('#', line[length]);
    return line.substr(0, length - 1);
}

} // namespace

TEST(AaSysLogLine, Formats)
{
    const std::string prefix = "fe UNIT1-0-eeprogr <2026-02-03T04:05:06.000789Z> 1A2B INF/";
    EXPECT_EQ(prefix + "text\r\n", lineOf(objectOf("text")));
    // Domains from 10 on are shown as letters, so 10 becomes A and 32 becomes W. A severity
    // without a name is shown as ?V?.
    EXPECT_EQ("fe UNIT1-W-eeprogr <2026-02-03T04:05:06.000789Z> 1A2B-worker ?V?/x\r\n",
              lineOf(objectOf("x", "worker", 6, 32)));
    EXPECT_EQ("fe UNIT1-A-eeprogr", lineOf(objectOf("x", "", 2, 10)).substr(0, 18));
    // Reads the time back from the finished line; the angle brackets in the text must not be taken
    // for those around the time. The time lies at the start of the object, so the bytes can be
    // compared directly.
    SAaSysLogTime time = aaSyslogTimeOfLine(lineOf(objectOf("<text>")).c_str());
    EXPECT_EQ(0, memcmp(objectOf("").data(), &time, sizeof time));
    EXPECT_EQ(0, aaSyslogTimeOfLine("no time").year);
    // Lines that just fit stay whole, longer ones are marked.
    std::string fits(512 - 3 - prefix.size(), 'x');
    // The three bytes taken off are the line end and the NUL. With a prefix of 58 characters, 451
    // fit.
    EXPECT_EQ(prefix + fits + "\r\n", lineOf(objectOf(fits)));
    std::string cut = lineOf(objectOf(fits + "x"));
    // One character more and the text gives way to the mark, while the line with its NUL still
    // takes exactly 512 bytes.
    EXPECT_EQ(511u, cut.size());
    EXPECT_TRUE(cut.ends_with("xx.^.\r\n"));

    CSyslogPrint print;
    print.construct("UNIT1");
    char line[512];
    // This form cuts without a mark. The result counts the NUL, so the last six bytes are three
    // letters, the line end and the NUL.
    EXPECT_EQ(512u, print.formatThePrintLimited(line, 1, 0, {}, 1, 4, std::string(600, 'y').c_str(), 600));
    EXPECT_STREQ("yyy\r\n", line + 506);
}

// Objects come from files and other processes, so the lengths in them may be wrong.
TEST(AaSysLogLine, DamagedObjectsAreRefused)
{
    std::string object = objectOf("text", "name");
    SyslogObjectView view;
    // Shorter than the complete object at every size, so parsing has to refuse before it reads
    // what is not there.
    for (u32 size = 0; size < 45; ++size)
        EXPECT_FALSE(view.parse(object.data(), size));
    // The data is complete again, but the head now claims more text than the object holds.
    u16 claimed = 0xFFFF;
    memcpy(object.data() + offsetof(SSyslogStorageObject_5, length), &claimed, sizeof claimed);
    EXPECT_FALSE(view.parse(object.data(), u32(object.size())));
}

TEST(AaSysLogLine, WalkStaysInsideTheBlock)
{
    // Two NULs in a row give an empty line, and the end of the block ends the last line.
    const char block[] = {'a', '\n', 0, 0, 'b', 'c'}; // the last line has no NUL
    SyslogLines lines(block, sizeof block);
    std::vector<std::string> all;
    for (std::string_view line; lines.next(line);)
        all.emplace_back(line);
    EXPECT_EQ((std::vector<std::string>{"a\n", "", "bc"}), all);
}

TEST(AaSysLogFilter, Levels)
{
    CSyslogFilter filter{};
    EXPECT_FALSE(filter.setInputLevel(7));
    EXPECT_TRUE(filter.setInputLevel(3));
    EXPECT_EQ(1, filter.addSpecialWatch(1234, 1, 2));
    // Swaps the first two arguments, as the filter expects the load level before the severity, and
    // derives the priority from the severity.
    auto takes = [&](u32 severity, u32 loadLevel, u32 thread) {
        return filter.isAllowedInput(loadLevel, severity, CSyslogFilter::getPrintPriority(severity), thread);
    };
    // The watch lets this print pass for thread 1234 alone; another thread or a higher load level
    // is refused.
    EXPECT_TRUE(takes(1, 1, 1234));
    EXPECT_FALSE(takes(1, 1, 1));
    EXPECT_FALSE(takes(1, 2, 1234));
    EXPECT_TRUE(takes(2, 2, 1234));
    EXPECT_FALSE(takes(3, 3, 1));
    EXPECT_TRUE(takes(4, 3, 1));
    EXPECT_FALSE(takes(5, 4, 1));
    EXPECT_FALSE(takes(6, 1, 1));

    // The same id again changes its entry and gives 2, and level 3 is refused with -1. Four
    // watches of the other kind still find room, and the next one gives -2.
    EXPECT_EQ(2, filter.addSpecialWatch(1234, 2, 2));
    EXPECT_EQ(-1, filter.addSpecialWatch(5, 3, 2));
    for (u32 id = 1; id <= 4; ++id)
        EXPECT_EQ(1, filter.addSpecialWatch(id, 1, 1));
    EXPECT_EQ(-2, filter.addSpecialWatch(5, 1, 1));

    // Freezing twice must not save the frozen level as the one to return to; a single restore
    // brings back 3.
    filter.freezeInput();
    filter.freezeInput();
    EXPECT_FALSE(takes(5, 1, 99));
    filter.restoreInput();
    EXPECT_EQ(3u, filter.inputLevel);

    filter.removeAllSpecialWatches();
    filter.setOutputLevel(2);
    EXPECT_TRUE(filter.isAllowedOutput(2, 0, 0));
    filter.addSpecialWatch(1, 1, 1);
    filter.setOutputLevel(6);
    EXPECT_FALSE(filter.isAllowedOutput(5, 1, 0));
}

using Freeze = TimerTest;

// Freezing raises the input level to 6 and starts a timer. Deleting the timer yields its message
// at once, so the test can check id and receiver and pass it to the handler without waiting.
TEST_F(Freeze, EndsByItselfWhenNobodyEndsIt)
{
    const TestUser user;
    CSyslogFilter filter{};
    filter.setInputLevel(3);
    CSyslogService service;
    service.filter = &filter;
    service.ownAddress = user.address();
    aaSyslogFreeze(service);
    EXPECT_EQ(6u, filter.inputLevel);
    AaMessage end(AaSysTimermDelete(service.freezeTimer)); // the message that the timer would have sent
    ASSERT_TRUE(end);
    EXPECT_EQ(std::pair(u16(AASYSLOG_RUNTIME_UNFREEZE_REQ_MSG), user.address()),
              std::pair(u16(end.id()), end.receiver()));
    handleUnfreeze(service, end);
    EXPECT_EQ(3u, filter.inputLevel);
}

TEST(AaSysLogOutput, DevicesAreRetriedAndRemoved)
{
    // Static, because the device takes plain functions, and lambdas without captures can reach
    // only such variables.
    static std::vector<i32> answers; // the device's return values; the last one is repeated
    static std::vector<std::string> told;
    static int writes;
    CSyslogOutput output;
    SAaSysLogDevice device{.open = [](void*) { return 0; },
                           .close = [](void*) { return 0; },
                           .write =
                               [](void*, u32, const char*) {
                                   i32 answer = answers.front();
                                   if (answers.size() > 1)
                                       answers.erase(answers.begin());
                                   ++writes;
                                   return answer;
                               }};
    EXPECT_EQ(-1, output.registerDevice(&device));
    // Runs one step past the limit, so the last registration finds no free place and gives -3.
    for (u32 i = 0; i <= CSyslogOutput::mostDevices; ++i) {
        snprintf(device.name, sizeof device.name, i ? "device%u" : "startup_%u", i);
        EXPECT_EQ(i < CSyslogOutput::mostDevices ? 0 : -3, output.registerDevice(&device));
    }
    // The line has five bytes with its NUL, and only the answer 5 means that it was taken whole. A
    // short answer is tried again, four writes at most, and then reported with 0. A device that
    // answers -1 is reported with 1, while -2 ends it without a report.
    const struct {
        std::vector<i32> answers;
        int writes;
        std::vector<std::string> told;
    } cases[] = {
        {{5}, 1, {}}, {{2, 5}, 2, {}}, {{-1}, 1, {"device1 1"}}, {{2}, 4, {"device1 0"}}, {{-2}, 1, {}}};
    for (auto& c : cases) {
        // Brings back the device that the case before may have switched off.
        EXPECT_EQ(0, output.activateDevice("device1"));
        answers = c.answers;
        told.clear();
        writes = 0;
        output.write(5, "abc\n", 3, nullptr, [](void*, const char* name, u32, u32 closedItself) {
            told.push_back(std::string(name) + " " + std::to_string(closedItself));
        });
        EXPECT_EQ(c.writes, writes);
        EXPECT_EQ(c.told, told);
        EXPECT_EQ(c.answers.back() == 5, output.isActiveDevice("device1"));
    }
    // Activated for domain 7 only, so the write for 3 must pass it by. The last case left device1
    // inactive, so no other device can count a write.
    EXPECT_EQ(0, output.activateDevice("startup_0", 7));
    writes = 0;
    output.write(5, "abc\n", 3);
    EXPECT_EQ(0, writes);
    output.activateDevice("device2");
    // Switches off the ordinary devices, while the one bound to a domain stays.
    output.deactivateAllDevices();
    EXPECT_TRUE(output.domainDevice(7) && !output.isActiveDevice("device2"));
}
