// The shell command "syscom" measures how long messages take to a node's echo address and back.
#include "AaClock.h"
#include "AaOptions.h"
#include "AaShellAsker.h"
#include "AaSysCom.h"
#include "AaSysComAsk.h"
#include "Print.h"
#include "ShellOutput.h"
#include <climits>
#include <cstdlib>
#include <cstring>

namespace {
constexpr TAaSysComMsgId messageId = 0x0976;
constexpr u32 answerUs = 1000000;

struct Load {
    u16 node; // 0: this node
    u32 count;
    u16 size;

    u16 target() const { return node ? node : AaSysComGetOwnNid(); }
};

double secondsSince(u64 start)
{
    return double(aaNow() - start) / aaSecond;
}

AaMessage createMessage(const Load& load, const char* step, const AaShellLines& output)
{
    AaMessage message(
        AaSysComMsgCreate(messageId, load.size, AaSysComSicadGet(AASYSCOM_CONTROL_ECHO_CPID, load.target())));
    if (!message)
        output("%s: ERROR AaSysComMsgCreate failed msgSize=%u", step, load.size);
    return message;
}

// Returns false on a time-out, and if the operator has left the shell.
bool receiveAnswer(const AaAsker& asker, u32 number, const char* step, const AaShellLines& output)
{
    constexpr u32 lookInterval = 256;
    if (number % lookInterval == 0 && !aaShellAskerWaits())
        return false;
    if (asker.await({messageId}, answerUs))
        return true;
    output("%s: ERROR message receive timeout i=%u", step, number);
    return false;
}

// Sends one message after the other. Returns the messages per second, or 0 on failure.
u32 ping(const Load& load, const AaShellLines& output, bool printResult)
{
    static constexpr char step[] = "AaSysComPingTest";
    if (printResult)
        output("%s: START ping destination=0x%04X count=%u msgSize=%u", step, load.target(), load.count,
               load.size);
    const AaAsker asker;
    if (!asker) {
        output("%s: OUT FAILED in AaSysComComunicationInit", step);
        return 0;
    }
    const u64 start = aaNow();
    for (u32 i = 0; i < load.count; ++i) {
        AaMessage message = createMessage(load, step, output);
        if (!message)
            return 0;
        if (load.size >= sizeof i)
            memcpy(message.payload(), &i, sizeof i);
        asker.send(std::move(message));
        if (!receiveAnswer(asker, i, step, output))
            return 0;
    }
    const double seconds = secondsSince(start);
    const u32 rate = u32(load.count / seconds);
    if (printResult) {
        output("%s: Transactions %u msg/s", step, rate);
        output("%s: Total time to send/receive %d mesages %.5f sec", step, i32(load.count), seconds);
    }
    return rate;
}

// Sends all messages at once, but uses only half of the pool: a node ends when it is exhausted.
void flood(const Load& load, const AaShellLines& output)
{
    static constexpr char step[] = "sysComFloodTest";
    output("%s: START flood destination=0x%04X count=%u msgSize=%u", step, load.target(), load.count,
           load.size);
    const AaAsker asker;
    if (!asker) {
        output("%s: OUT FAILED in AaSysComEuUserRegister", step);
        return;
    }
    constexpr u32 mostUsed = 50; // percent
    const u64 start = aaNow();
    u32 received = 0;
    for (u32 i = 0; i < load.count; ++i) {
        while (received < i && AaSysComGetIpcMessagePoolUsage() >= mostUsed)
            if (!receiveAnswer(asker, received++, step, output))
                return;
        AaMessage message = createMessage(load, step, output);
        if (!message)
            return;
        asker.send(std::move(message));
    }
    while (received < load.count)
        if (!receiveAnswer(asker, received++, step, output))
            return;
    const double seconds = secondsSince(start);
    output("%s: Transactions %.0f msg/s", step, load.count / seconds);
    output("%s: Total time to send/receive %d mesages %.5f sec", step, i32(load.count), seconds);
}

void pingRepeatedly(const Load& load, u32 maxSeconds, const AaShellLines& output)
{
    static constexpr char step[] = "AaSysComShellPingMaxTest";
    constexpr u64 reportSeconds = 10;
    output("%s: START destination=0x%04X count=%u msgSize=%u maxDuration=%u", step, load.node, load.count,
           load.size, maxSeconds);
    const u64 start = aaNow();
    u32 min = UINT_MAX, max = 0, iterations = 0;
    u64 sum = 0, nextReport = reportSeconds;
    for (u64 seconds; (seconds = u64(secondsSince(start))) < maxSeconds;) {
        ++iterations;
        const u32 rate = ping(load, output, false);
        if (!rate) {
            output("%s: FAILED data==0 iterations=%u", step, iterations);
            return;
        }
        min = std::min(min, rate);
        max = std::max(max, rate);
        sum += rate;
        if (seconds >= nextReport) {
            output("%s: iterations=%u time=%llu min=%u max=%u", step, iterations,
                   static_cast<unsigned long long>(seconds), min, max);
            nextReport += reportSeconds;
        }
    }
    output("%s: executed iterations=%u", step, iterations);
    output("%s: min=%u", step, min);
    output("%s: max=%u", step, max);
    output("%s: avg=%u", step, iterations ? u32(sum / iterations) : 0);
}

void help(const char* command)
{
    aaShellUsage(command, "QOX AaSysCom perf Command",
                 {"    %s [options]", "", "options:",
                  "    -p  <nodeId> <msg count> <msgSize> \tSend <msg count> <msgSize> in a loop (ping: send "
                  "one, receive one) to ECHO service on <nodeId> and wait for response. If nodeId is set to "
                  "0 message is sent to local node",
                  "    -m  <nodeId> <msg count> <msgSize> <durationSec> Execute ping test multiple times and "
                  "get best result",
                  "    -f  <nodeId> <msg count> <msgSize> \tSend <msg count> <msgSize> in one step (flood: "
                  "send all, receive all) to ECHO service on <nodeId> and wait for response. If nodeId set "
                  "to 0 message is sent to local node",
                  ""});
}

bool parse(const char* text, int base, i64 lowest, i64 highest, auto& value)
{
    const long number = strtol(text, nullptr, base);
    value = std::remove_reference_t<decltype(value)>(number);
    return number >= lowest && number <= highest;
}

// The values follow the option in a fixed order.
void runTest(int option, i32 argc, char** argv, const AaShellLines& output)
{
    const bool repeated = option == 'm';
    const char* name = option == 'f' ? "flood" : "loop";
    const char* format =
        repeated ? "<nodeId> <msg count> <msgSize> <durationSec>" : "<nodeId> <msg count> <msgSize>";
    const auto refuse = [&](const char* what, const char* blank = "") {
        output("Ping %s test invalid %s argument, format: %s%s", name, what, blank, format);
    };
    if (argc < (repeated ? 6 : 5)) {
        output("Ping %s test invalid args, format: %s", name,
               option == 'p' ? "<nod5d> <msg count> <msgSize>" : format);
        return;
    }
    Load load{};
    u32 seconds = 0;
    if (!parse(argv[2], 16, 0, UINT16_MAX, load.node))
        refuse("destination");
    else if (!parse(argv[3], 10, 1, UINT32_MAX, load.count))
        refuse("count", repeated ? " " : "");
    else if (!parse(argv[4], 10, 1, UINT16_MAX, load.size))
        refuse("msgSize");
    else if (repeated && !parse(argv[5], 10, 1, UINT32_MAX, seconds))
        refuse("duration");
    else if (repeated)
        pingRepeatedly(load, seconds, output);
    else if (option == 'f')
        flood(load, output);
    else
        ping(load, output, true);
}
} // namespace

i32 AaSysComPerfShellCommand(i32 argc, char** argv)
{
    if (argc < 2) {
        help(argv[0]);
        return -1;
    }
    const AaShellLines output(print, shellPrintsToLog);
    AaOptions options(argc, argv, ":p=f=m=");
    const int option = options.next();
    if (option == 'h') {
        help(argv[0]);
    } else if (option == -1) {
        output("Missing mandatory starting parameter -p, -f or -m");
        help(argv[0]);
    } else if (option == '?') {
        output("Parameters list must start with -p, -f or -m");
        help(argv[0]);
    } else {
        runTest(options.option, argc, argv, output);
    }
    return 0;
}
