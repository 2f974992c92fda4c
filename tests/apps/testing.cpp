// An application with test cases, test ports and commands for other nodes. Its orders come through the shell;
// it stops at the end of its input.
#include "AaShellSteps.h"
#include "AaSysCom.h"
#include "AaTbts.h"
#include "AaTbtsMsg.h"
#include "AaTestPort.h"
#include "QoxApplication.h"
#include <csignal>
#include <pthread.h>
#include <string>

namespace {
constexpr u32 patienceUs = 30'000'000;

void always(CTbtsTestCase*)
{
    AaTbtsTestcaseSetValidateStatus(1);
}

void withEightBytes(CTbtsTestCase*)
{
    AaTbtsTestcaseSetValidateStatus(AaTbtsTestcaseGetParametersSize() == 8);
}

// Passes if the sum of a byte and a word is 3. Returns its parameters as result data.
void add(CTbtsTestCase*)
{
    struct {
        u8 first;
        u32 second;
    } terms;
    memcpy(&terms, AaTbtsTestcaseGetParametersPtr(), sizeof terms);
    AaTbtsTestcaseTraceDump(sizeof terms, &terms);
    AaTbtsTestcaseTraceComplete(150);
    AaTbtsTestcaseSetResultData(sizeof terms, &terms);
    AaTbtsTestcaseSetResultStatus(terms.first + terms.second == 3);
}

// Runs until it is stopped. Returns the last parameters that it got as result data.
void waitForStop(CTbtsTestCase*)
{
    for (bool stopped = false; !stopped;) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        stopped = AaSysComMsgGetId(message) == TBTS_STOP_TEST_IND_MSG;
        if (AaSysComMsgGetId(message) == TBTS_SINGLETON_START_IND_MSG)
            AaTbtsTestcaseSetResultData(AaSysComMsgGetPayloadSize(message), AaSysComMsgGetPayload(message));
        AaSysComMsgDestroy(&message);
    }
    AaTbtsTestcaseSetResultStatus(1);
}

void endThread(CTbtsTestCase*)
{
    pthread_exit(nullptr);
}

void endProcess(CTbtsTestCase*)
{
    kill(getpid(), SIGKILL);
}

// Tries to start a missing test and then starts "add", both at the service whose address is its parameter.
void chain(CTbtsTestCase*)
{
    const u32 service = *static_cast<u32*>(AaTbtsTestcaseGetParametersPtr());
    const u8 terms[8] = {3}; // the same in every byte order
    const u32 refused = AaTbtsTestControlStart(service, "demo", "none", 0, nullptr);
    const u32 started = AaTbtsTestControlStart(service, "demo", "add", sizeof terms, terms);
    AaTbtsTestcaseSetResultStatus(!refused && started &&
                                  AaTbtsMultiboard_wait_slave_result(started, patienceUs) ==
                                      ETbtsSlaveResult_Success);
}

// Starts "single" on the second node, which must not take a second start before it is stopped.
void remote(CTbtsTestCase*)
{
    const u8 record[16] = {0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x10, 0x21};
    const u32 started = AaTbtsMultiboard_slavestart(record, "demo", "single");
    const bool runs = started && !AaTbtsMultiboard_slavestart(record, "demo", "single") &&
                      AaTbtsMultiboard_wait_slave_result(started, 1000) == ETbtsSlaveResult_Timeout;
    AaTbtsTestControlStop(started);
    AaTbtsTestcaseSetResultStatus(runs);
}

CTbtsTestCase* build(const char* name, TAaTbtsTestcaseFunction validate, TAaTbtsTestcaseFunction perform,
                     u32 type = ETbtsInstanceType_Single)
{
    CTbtsTestCase* test = AaTbtsTestcaseAllocInstance();
    AaTbtsTestcaseBuild(test, name, validate, perform);
    AaTbtsTestcaseSetInstanceType2(test, type);
    return test;
}

void demo(CTbtsSubsystem* subsystem)
{
    AaTbtsSubsystemBuild(subsystem, "demo", [](CTbtsSubsystem* own) {
        AaTbtsSubsystemAddTestCase2(own, [] { return build("add", withEightBytes, add); });
        AaTbtsSubsystemAddTestCase2(own, [] { return build("chain", always, chain); });
        AaTbtsSubsystemAddTestCase2(own, [] { return build("single", always, waitForStop); });
        AaTbtsSubsystemAddTestCase2(
            own, [] { return build("singleton", withEightBytes, waitForStop, ETbtsInstanceType_Singleton); });
        AaTbtsSubsystemAddTestCase2(own, [] { return build("remote", always, remote); });
        AaTbtsSubsystemAddTestCase2(own, [] { return build("endthread", always, endThread); });
        AaTbtsSubsystemAddTestCase2(own, [] { return build("endearly", endThread, endThread); });
        AaTbtsSubsystemAddTestCase2(own, [] { return build("endprocess", always, endProcess); });
    });
    AaTbtsSubsystemSetBrief2(subsystem, "Shows how");
}

TAaTestPortInstance server;

// A test port with a format of its own: sends the received bytes to the echo service, and returns each answer
// in brackets.
i64 receiveBytes(void*, u32 length, const void* bytes)
{
    AaSysComMsgSendC32(0x2001, bytes, length,
                       AaSysComSicadGet(AASYSCOM_CONTROL_ECHO_CPID, AASYSCOM_NODE_LOCAL),
                       AaSysComSicadGet(0x6A0, AASYSCOM_NODE_LOCAL));
    return 0;
}

i64 transmitInBrackets(void*, void** message)
{
    const std::string text = "[" +
                             std::string(static_cast<char*>(AaSysComMsgGetPayload(*message)),
                                         AaSysComMsgGetPayloadSize(*message)) +
                             "]";
    void* room = AaTestPortParserAllocTx(server, u32(text.size()));
    return room && text.copy(static_cast<char*>(room), text.size()) ? 0 : -1;
}

// Feeds the client's parser with the bytes of a hexadecimal text, one by one.
i64 parse(TAaSysComCpid cpid, const char* hex)
{
    AaTestPortClientConnection connection{"own", cpid, {}};
    i64 result = 0;
    for (u8 byte; !result && sscanf(hex, "%2hhx", &byte) == 1; hex += 2)
        result = aaTestPortClientSysComRx(&connection, 1, &byte);
    aaTestPortClientSysComReset(&connection.parser);
    return result;
}

i32 call(i32 argc, char** argv)
{
    const std::string what = argv[1];
    const auto number = [&](int index) { return u32(strtoul(argv[index], nullptr, 0)); };
    u16 cpid = 0;
    u32 result = 0;
    if (what == "server")
        result = !(server = AaTestPortCreateTcp("tp", 0x6A0, 16000, 7, 7));
    else if (what == "start")
        result = AaTestPortStart(server);
    else if (what == "halt")
        result = AaTestPortHalt(server);
    else if (what == "parse")
        result = u32(parse(TAaSysComCpid(number(2)), argv[3]));
    else if (what == "delete")
        result = AaTestPortDelete(server);
    else if (what == "brackets")
        result = AaTestPortParserSetup(server, nullptr, receiveBytes, transmitInBrackets, [](void*) {});
    else if (what == "client")
        result = AaTestPortCreateTraceTcpClientExt("tr", &cpid, number(2), 17001, argv[3], 17002, argv[3],
                                                   number(4));
    else if (what == "startclient")
        result = AaTestPortStartTraceTcpClientExt("tr");
    else if (what == "deleteclient")
        result = AaTestPortDeleteTraceTcpClientExt("tr");
    else if (what == "count")
        result = u32(aaTestPortGetInstanceCount(number(2)));
    AaShellPrint("%u", cpid ? cpid : result);
    return 0;
}

// lines COUNT WIDTH: prints numbered lines.
i32 lines(i32, char** argv)
{
    for (int i = 0; i < atoi(argv[1]); ++i)
        AaShellPrint("%0*d\n", atoi(argv[2]), i);
    return 0;
}

// Prints bytes that cannot be compressed, the same in each run.
i32 noise(i32, char**)
{
    std::string bytes(300'000, 0);
    unsigned seed = 1;
    for (char& byte : bytes)
        byte = char(rand_r(&seed) >> 8);
    AaShellPrintData(bytes.data(), u32(bytes.size()));
    return 0;
}

// slow SECONDS: prints "late" after this time.
i32 slow(i32, char** argv)
{
    sleep(u32(atoi(argv[1])));
    AaShellPrint("late");
    return 0;
}

// into FILE LINE: runs a line with the file as its output.
i32 into(i32, char** argv)
{
    SAaShellOutput* before = aaShellOutputGet();
    SAaShellOutputFile file;
    aaShellOutputFileSet(&file, creat(argv[1], 0600));
    aaShellCommandExecute(argv[2]);
    aaShellOutputFileClear();
    aaShellOutputSet(before);
    return 0;
}
} // namespace

int main()
{
    qoxApplicationStart();
    AaTbtsServiceRegisterSubsystem(demo);
    for (const auto& [name, command] : {std::pair<const char*, TAaShellCommandCallback>{"call", call},
                                        {"lines", lines},
                                        {"noise", noise},
                                        {"slow", slow},
                                        {"into", into}})
        AaShellAddCommand(name, "For tests", command);
    printf("%d\n", getpid());
    fflush(stdout);
    while (getchar() != EOF) {
    }
    qoxApplicationStop();
}
