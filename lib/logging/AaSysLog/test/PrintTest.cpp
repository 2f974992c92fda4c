// The print calls: which prints are kept, and with which text.
#include "AaSeverity.h"
#include "SyslogNode.h"
#include <algorithm>
#include <csignal>
#include <fstream>
#include <functional>
#include <atomic>
#include <gtest/gtest.h>
#include <regex>
#include <sys/time.h>
#include <thread>
#include <unistd.h>

namespace {

// Takes the lines out of the log, so a call returns what was kept since the last drain, reduced to
// the text behind the line's head.
std::vector<std::string> texts()
{
    std::vector<std::string> result;
    for (const std::string& line : SyslogNode::drain())
        result.push_back(textOf(line));
    return result;
}

// A file that cannot be opened gives an empty string, which then fails the checks of the caller.
std::string contentOf(const std::string& path)
{
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace

TEST(AaSysLog, TextsOfTheCalls)
{
    SyslogNode node;
    const std::string longWord(600, 'x');
    const char* none = nullptr;
    // An empty list means that the print must leave nothing. The upper half of a feature number
    // selects the domain and the lower half the trace: 0x230003 is trace 3 of domain 0x23, which
    // has the name EXTLOG, while 0x77 has no name and is shown as a number. For AaSysLogPrintPmax2
    // the count decides: 2 shows both values with eight hex digits, -1 shows just the second, and
    // 3 drops the print.
    const struct {
        std::function<void()> print;
        std::vector<std::string> kept;
    } cases[] = {
        {[] { AaSysLogPrintE(Inf, TEST_FEATURE, "a %d %s", 1, "b"); }, {"EXTLOG/Feature, a 1 b"}},
        {[] { AaSysLogPrintE(Inf, 0x230003, "x"); }, {"EXTLOG/T0x0003, x"}},
        {[] { AaSysLogPrintE(Inf, 0x770009, "x"); }, {"D0x0077/T0x0009, x"}},
        {[] { AaSysLogPrintE(Inf, 0, "x"); }, {"D0x0000/T0x0000, x"}},
        {[=] { AaSysLogPrintE(Inf, TEST_FEATURE, "%s", none); }, {"EXTLOG/Feature, (null)"}},
        {[] { AaSysLogPrint(Inf, "%d %u %x%s|%-3s|%lld%%", -7, 4000000000u, 0xBEEFu, "", "z", 1ll << 40); },
         {"-7 4000000000 beef|z  |1099511627776%"}},
        {[=] { AaSysLogPrint(Inf, none, 1); }, {"(null)"}},
        {[] { AaSysLogPrint(Dbg, "no feature, no rule\r\n"); }, {"no feature, no rule"}},
        {[] { AaSysLogPrintD(Inf, 7, "f.c", "x"); }, {"File: f.c, line 7: x"}},
        {[] { AaSysLogPrintP0(Err, "ready text", 5); }, {"ready"}},
        {[=] { AaSysLogPrintP0(Err, longWord.c_str(), 600); }, {}},
        {[] { AaSysLogPrintP0(EAaSysLogSeverityLevel_Off, "", 0); }, {}}, // filtered, though empty
        {[] { AaSysLogPrintPmax2(Err, "v ", 2, 0x1F, 0xABCDEF01); }, {"v 0000001F,ABCDEF01"}},
        {[] { AaSysLogPrintPmax2(Err, "v ", -1, 1, 2); }, {"v 00000002"}},
        {[] { AaSysLogPrintPmax2(Err, "v ", 3, 1, 2); }, {}},
        {[] { AaSysLogPrintHD(Err, nullptr, 4, "x"); }, {}},
        {[] { AaSysLogPrintI(Err, "through a message"); }, {}},
    };
    for (auto& c : cases) {
        // texts() empties the log after every case, so the cases do not see each other's lines.
        c.print();
        EXPECT_EQ(c.kept, texts());
    }

    // 40 bytes give a headline and three rows of 16, 16 and 8 bytes, hence four lines. The last
    // row starts again with "0123", which is 30313233 in hex.
    static const char bytes[41] = "0123456789abcdef0123456789abcdef01234567";
    AaSysLogPrintHD(Err, bytes, 40, "dump");
    auto dump = texts();
    ASSERT_EQ(4u, dump.size());
    EXPECT_NE(std::string::npos, dump[0].find(" SIZE:40 dump"));
    EXPECT_NE(std::string::npos, dump[1].find("  30313233 34353637 38396162 63646566"));
    EXPECT_NE(std::string::npos, dump[3].find("  30313233 34353637"));

    // A line has at most 509 characters including its head, so the text is cut well before 509.
    // 400 characters fit; from 480 on the line must end with the mark for a cut text, and even
    // 100000 characters make one line.
    for (size_t length : {400, 480, 500, 511, 512, 100000}) {
        AaSysLogPrintE(Err, TEST_FEATURE, "%s", std::string(length, 'y').c_str());
        auto lines = SyslogNode::drain();
        ASSERT_EQ(1u, lines.size()) << length;
        EXPECT_LE(lines[0].size(), 509u);
        EXPECT_EQ(length > 440, lines[0].ends_with(".^."));
    }
}

TEST(AaSysLog, RadValueDecidesWhatIsKept)
{
    SyslogNode node;
    // The wrappers give the four kinds of print one signature for the table; printE has no use for
    // the argument.
    auto printE = [](EAaSysLogSeverityLevel s, u32) { AaSysLogPrintE(s, TEST_FEATURE, "x"); };
    auto printF = [](EAaSysLogSeverityLevel s, u32 level) { AaSysLogPrintF(s, TEST_FEATURE, level, "x"); };
    auto printM = [](EAaSysLogSeverityLevel s, u32 mask) { AaSysLogPrintM(s, TEST_FEATURE, mask, "x"); };
    auto printL = [](EAaSysLogSeverityLevel s, u32 priority) {
        AaSysLogPrintL(s, TEST_FEATURE, priority, "x");
    };
    // The value affects the kinds differently. For debug prints, F needs a value other than 0 and
    // a level not below it: with 3, level 2 is dropped and 3 and 5 are kept. M needs a common bit:
    // 6 & 1 is 0, 6 & 2 is not. Info prints of E, F and M are kept even where a debug print is
    // dropped, but L can drop them too, as with value 4 and priority 2.
    const struct {
        u32 value;
        std::function<void(EAaSysLogSeverityLevel, u32)> print;
        EAaSysLogSeverityLevel severity;
        u32 argument;
        bool kept;
    } cases[] = {
        {0, printE, Dbg, 0, false}, {1, printE, Dbg, 0, true}, {0, printE, Inf, 0, true},
        {3, printF, Dbg, 2, false}, {3, printF, Dbg, 3, true}, {3, printF, Dbg, 5, true},
        {0, printF, Dbg, 5, false}, {3, printF, Inf, 0, true}, {6, printM, Dbg, 1, false},
        {6, printM, Dbg, 2, true},  {0, printM, Inf, 1, true}, {0, printL, Dbg, 1, true},
        {4, printL, Inf, 2, false}, {4, printL, Err, 3, true}, {0x50004, printL, Err, 3, true},
        {0, printL, Err, 0, false}, // a print with priority 0 is never stored
    };
    for (auto& c : cases) {
        setRad(c.value);
        // Empties the log after the value is set, so that a line found below can come from the
        // tested print alone.
        SyslogNode::drain();
        c.print(c.severity, c.argument);
        // The pointer difference is the index of the failing case.
        EXPECT_EQ(c.kept, !SyslogNode::drain().empty()) << &c - cases;
    }
}

// This device of the limited mode prints while it is writing a print.
TEST(AaSysLog, NestedPrintsAreDropped)
{
    SyslogNode node;
    // Static, because the write function is a lambda without captures.
    static std::string written;
    SAaSysLogDevice device{.name = "mine",
                           .open = [](void*) { return 0; },
                           .close = [](void*) { return 0; },
                           .write =
                               [](void*, u32 length, const char* data) {
                                   written += data;
                                   // Both prints run inside the device's own write. The plain one
                                   // must vanish, while the internal one is kept. The limit of
                                   // 1000 characters puts an end to the inner prints should they
                                   // keep coming back to this device.
                                   AaSysLogPrint(Err, "nested");
                                   if (written.size() < 1000)
                                       AaSysLogPrintInternal(Err, TEST_FEATURE, "inner");
                                   return i32(length);
                               }};
    EXPECT_EQ(0, AaSysLogSystemRegisterDevice(&device));
    // The name is taken already, so a second registration fails.
    EXPECT_EQ(-1, AaSysLogSystemRegisterDevice(&device));
    // Lines from the start and the registration must not count among the five below.
    SyslogNode::drain();
    AaSysLogChangeModeToLimited();
    AaSysLogPrint(Err, "outer");
    AaSysLogChangeModeToNormal();
    EXPECT_EQ(0, AaSysLogSystemUnregisterDevice("mine"));
    auto kept = texts();
    EXPECT_EQ(5u, kept.size()); // the outer print and four nested ones
    EXPECT_EQ(0, std::count(kept.begin(), kept.end(), "nested"));
    // In this mode the line reaches the device with a time of zeros.
    EXPECT_NE(std::string::npos, written.find("UNIT1-0-<0000-00-00T00:00:00.000000Z> 0 ERR/outer\r\n"));
}

TEST(AaSysLog, LimitedDeviceGetsTheLinesOfAllThreads)
{
    SyslogNode node;
    // Atomic, since the device is called by four threads. A plain counter could lose steps and the
    // exact sum below would not hold.
    static std::atomic<u32> lines;
    const SAaSysLogDevice device{
        .name = "counting",
        .open = [](void*) { return 0; },
        .close = [](void*) { return 0; },
        .write = [](void*, u32 length, const char*) { return ++lines, i32(length); }};
    ASSERT_EQ(0, AaSysLogSystemRegisterDevice(&device));
    AaSysLogChangeModeToLimited();
    {
        // The threads are joined at the end of this block, so the 4 * 10000 prints are done before
        // the mode changes back and the device is unregistered.
        std::jthread printers[4];
        for (auto& printer : printers)
            printer = std::jthread([] {
                for (int i = 0; i < 10000; ++i)
                    AaSysLogPrint(Err, "x");
            });
    }
    AaSysLogChangeModeToNormal();
    EXPECT_EQ(0, AaSysLogSystemUnregisterDevice("counting"));
    EXPECT_EQ(40000u, lines);
}

TEST(AaSysLog, SignalHandlersPrint)
{
    SyslogNode node;
    static std::atomic<int> signals;
    // The counter is static and would keep its old value if the test ran twice in one process.
    signals = 0;
    // Interrupts the main thread at arbitrary points, also in the middle of its own print. The
    // signal is counted before it prints, so the number of kept signal prints cannot exceed the
    // counter.
    signal(SIGALRM, [](int) {
        ++signals;
        AaSysLogPrintInternal(Err, TEST_FEATURE, "signal");
        AaSysLogPrintI(Err, "through a message");
    });
    // First signal after 200 microseconds, then one every 200.
    itimerval every{{0, 200}, {0, 200}};
    setitimer(ITIMER_REAL, &every, nullptr);
    int own = 0, fromSignals = 0, strange = 0;
    // Sorts the kept texts by origin. A text mixed from two prints matches neither pattern and
    // counts as strange, and so would a print made through a message.
    auto count = [&] {
        for (const std::string& text : texts())
            text == "EXTLOG/Feature, signal"              ? ++fromSignals
            : text.starts_with("EXTLOG/Feature, number ") ? ++own
                                                          : ++strange;
    };
    for (int i = 0; i < 40000; ++i) {
        AaSysLogPrintE(Err, TEST_FEATURE, "number %d", i);
        AaSysLogPrintI(Err, "through a message");
        // Empties the log every 1000 prints, so that it does not fill up; a dropped print would be
        // missing from the 40000.
        if (i % 1000 == 999)
            count();
    }
    // A zero interval stops the timer. This has to come before the last count, or later signal
    // prints would be missed.
    every = {};
    setitimer(ITIMER_REAL, &every, nullptr);
    count();
    EXPECT_EQ(40000, own);
    EXPECT_EQ(0, strange);
    EXPECT_GT(fromSignals, 0);
    // Prints from the handler may get lost, but must not appear twice.
    EXPECT_LE(fromSignals, signals);
}

// The one static object prints from its constructor, before main, and from its destructor, after
// main has returned. This covers the times when the log is not yet or no longer set up.
struct PrintsAtTheEdges {
    PrintsAtTheEdges() { print("before main"); }
    ~PrintsAtTheEdges() { print("after exit"); }
    static void print(const char* text)
    {
        // Every process of this program has the object, so it stays silent unless the variable is
        // set.
        if (getenv("PRINT_AT_THE_EDGES"))
            AaSysLogPrintE(Wrn, 0x10001, "%s", text);
    }
};
static PrintsAtTheEdges printsAtTheEdges;

AA_CHILD(syslogEarlyPrinter)
{
    // Much longer than a line may be: it has to be cut, yet still end as one line.
    AaSysLogPrintE(Inf, TEST_FEATURE, "%s", std::string(2000, 'z').c_str());
    return 0;
}

TEST(AaSysLog, PrintsWorkBeforeAndAfterTheService)
{
    TestNodeName node;
    std::string file = node.folder() + "/early.log";
    // The child inherits the environment, so both variables must be set before it starts.
    setenv("QOX_EARLY_LOGFILE", file.c_str(), 1);
    setenv("PRINT_AT_THE_EDGES", "1", 1);
    EXPECT_EQ(0, TestProcess("syslogEarlyPrinter").wait());
    // Without this the object in the parent would print as well when the test program exits.
    unsetenv("PRINT_AT_THE_EDGES");
    std::string text = contentOf(file);
    // One line each from the constructor, the child's body and the destructor.
    EXPECT_EQ(3, std::count(text.begin(), text.end(), '\n'));
    EXPECT_NE(std::string::npos, text.find("Z>  WRN/D0x0001/T0x0001, before main\n"));
    EXPECT_NE(std::string::npos, text.find("zzz\n"));
    EXPECT_NE(std::string::npos, text.find("WRN/D0x0001/T0x0001, after exit\n"));
}

TEST(AaSysLog, UnbufferedPrintsGoToTheConsole)
{
    SyslogNode node;
    AaSysLogChangeModeToUnbuffered();
    // The capture starts after the mode change and ends before the change back, so it holds the
    // output of the one print. The expression below has to match all of it.
    testing::internal::CaptureStdout();
    AaSysLogPrint(Wrn, "text");
    const std::string line = testing::internal::GetCapturedStdout();
    AaSysLogChangeModeToNormal();
    const std::regex expected("00 UNIT1-0-qox_test <[-0-9T:.]+Z> [0-9A-F]+ WRN/text \n");
    EXPECT_TRUE(std::regex_match(line, expected)) << line;
}

TEST(AaSysLog, ShutdownGoesToItsFile)
{
    SyslogNode node;
    // From here on the log is no longer used, and a print must go to a file in the node's folder
    // instead of getting lost.
    AaSysLogUninitEe();
    AaSysLogPrintE(Err, TEST_FEATURE, "last words");
    std::string text = contentOf(node.folder + "/shutdown.log");
    EXPECT_NE(std::string::npos, text.find("UNIT1-"));
    EXPECT_NE(std::string::npos, text.find("ERR/EXTLOG/Feature, last words\r\n"));
}

// Threads go on printing while the process stops using its logs.
TEST(AaSysLog, StoppingWhileOthersPrint)
{
    SyslogNode node;
    std::atomic<bool> stop{false};
    std::vector<std::thread> printers;
    for (int i = 0; i < 4; ++i)
        printers.emplace_back([&] {
            while (!stop) {
                AaSysLogPrintE(Err, TEST_FEATURE, "still here");
                AaSysLogPrintI(Err, "through a message");
                AaSysLogPrintLinuxListener(Err, 4, TEST_FEATURE, "OTHER", "text", 4);
                EXPECT_LE(AaSysLogGetLogUtilization(), 100u);
                AaSysLogIsPrintAllowed(Err, 3);
            }
        });
    // The threads are still in their loops here, and stop is set afterwards, so prints run before,
    // during and after the shutdown. A thread stuck in a lock would show as a join that does not
    // return.
    AaSysLogUninitEe();
    stop = true;
    for (auto& printer : printers)
        printer.join();
}

// The print has passed the filter and waits for the quota's mutex when the process stops using the logs. It
// never becomes a message, so its place in the quota must be free again.
TEST(AaSysLog, StopOvertakesAnInterruptPrint)
{
    SyslogNode node;
    SAaSysLogShared& shared = *aaSyslogShared();
    // Taken before the thread starts, so the printer must stop at this mutex, behind the filter.
    AaSharedLock quota(&shared.interruptPrintMutex);
    std::atomic<pid_t> id{0};
    std::thread printer([&] {
        id = gettid();
        AaSysLogPrintI(Err, "through a message");
    });
    // The state letter follows the name in brackets in the stat file, and S means sleeping, here
    // on the mutex. While id is still 0 there is no such file; the string stays empty and the
    // check is repeated.
    EXPECT_TRUE(waitFor([&] {
        std::string status;
        std::getline(std::ifstream("/proc/self/task/" + std::to_string(id) + "/stat"), status);
        return status.find(") S ") != status.npos;
    }));
    // The order matters: the log is shut down while the printer sleeps, and just then may it go
    // on.
    AaSysLogUninitEe();
    quota.unlock();
    printer.join();
    EXPECT_EQ(0u, shared.currentNumberPrintI);
}
