// The command "tbts". It uses the service of its own process.
#include "AaShell.h"
#include "AaShellAsker.h"
#include "AaShellLines.h"
#include "AaSysComAsk.h"
#include "Tbts.h"

using namespace tbts;

namespace {
constexpr i32 failed = -1, noAcknowledge = -2, noIndication = -3;

void printHelp()
{
    aaShellPage(nullptr, {
                             "",
                             "NAME",
                             "     QOX AaTbts test case control",
                             "",
                             "USAGE",
                             "     tbts -s\tPrints the subsystems registered to system.",
                             "     tbts -t\tPrints the test cases registered to system.",
                             "     tbts -e\tExecute the test case once.",
                             "     tbts -n\tExecute the test case n-times.",
                             "     tbts -h\tPrints this usage text.",
                             "",
                             "     Command switch without parameters gives further info.",
                             "",
                         });
}

i32 fail(const char* line, i32 result = failed)
{
    AaShellPrint("%s\r\n", line);
    return result;
}

// Lists the test cases of a subsystem, or all subsystems if it is NULL.
i32 list(const char* subsystem)
{
    const AaAsker asker;
    if (!asker)
        return fail("No dynamic cpid available!");
    STbtsTestcaseListReq request{subsystem ? 0xCAFEBABE : 0xBABEFACE, {}};
    aaCopyText(request.subsystem, subsystem ? subsystem : "");
    const AaMessage answer =
        asker.ask(subsystem ? AaMessage::with(TBTS_TESTCASE_LIST_REQ_MSG, request, privateAddress())
                            : AaMessage::with(TBTS_SUBSYSTEM_LIST_REQ_MSG, request.tag, privateAddress()),
                  patienceUs);
    const auto [tag, count] = answer.as<STbtsListResp>();
    if (tag != request.tag)
        return fail(subsystem ? "Test case list acknowledge failed" : "Subsystem list acknowledge failed",
                    noAcknowledge);
    if (subsystem)
        AaShellPrint("Test Cases in Subsystem '%s':\r\n", subsystem);
    else
        AaShellPrint("Subsystems:\r\n");
    AaShellPrint("\r\n");
    AaShellPrint("%-6s %-24s %s\r\n", "Number", "Name", "Brief");
    AaShellPrint("----------------------------------------------\r\n");
    const TAaSysComMsgId entryId = subsystem ? TBTS_TESTCASE_LIST_IND_MSG : TBTS_SUBSYSTEM_LIST_IND_MSG;
    for (u32 i = 0; i < count; ++i) {
        const AaMessage message = asker.await({entryId}, patienceUs);
        const auto entry = message.as<STbtsListInd>();
        if (entry.tag != tag || !aaFits(message.size(), sizeof entry, 1, entry.briefLength))
            return fail(subsystem ? "Test case list indication failed" : "Subsystem list indication failed",
                        noIndication);
        const std::string brief(reinterpret_cast<char*>(message.payload()) + sizeof entry, entry.briefLength);
        AaShellPrint("%-6d %-24.47s %s\r\n", i32(i + 1), entry.name,
                     entry.briefLength ? brief.c_str()
                     : subsystem       ? "not defined!"
                                       : "not defined");
    }
    return 0;
}

// Waits for the result. Results of tests that this test started arrive here too. It has no time limit,
// because a test may run until it is stopped; it ends when the operator leaves.
bool awaitSuccess(const AaAsker& asker, u32 runningId)
{
    constexpr u32 lookUs = 1'000'000;
    while (aaShellAskerWaits()) {
        const AaMessage message = asker.await({TBTS_TEST_RESULT_IND_MSG, TBTS_TEST_TRACE_IND_MSG,
                                               TBTS_TEST_COMPLETE_IND_MSG, TBTS_TEST_START_IND_MSG},
                                              lookUs);
        if (!message)
            continue;
        const auto ended = message.as<STbtsTestResultInd>();
        if (message.id() == TBTS_TEST_RESULT_IND_MSG && ended.runningId == runningId)
            return ended.result == good;
        AaShellPrint("dummy terminal freeing message 0x%08x\r\n", message.id());
    }
    return false;
}

void printStatus(u32 status)
{
    constexpr const char* names[] = {"Ok", "NotRegistered", "ValidateFailed", "AllreadyRunning"};
    if (status < std::size(names))
        AaShellPrint("status = ETbtsTestStart_%s\r\n", names[status]);
    else
        AaShellPrint("status = %d\r\n", i32(status));
}

// words contains the subsystem, the test case and the values.
i32 executeTest(std::span<char*> words, u32 times)
{
    const AaAsker asker;
    if (!asker)
        return fail("No dynamic cpid available!");
    const std::vector<u8> parameters = parameterChain(words.subspan(2));
    const STbtsStartTestReq request{testName(words[0], words[1]), u32(parameters.size())};
    AaShellPrint("Starting test...\r\n");
    i32 result = 0;
    u32 successes = 0;
    for (u32 i = 0; i < times && aaShellAskerWaits(); ++i) {
        const AaMessage message =
            asker.ask(messageOf(TBTS_START_TEST_REQ_MSG, request, parameters, privateAddress()), patienceUs);
        if (message.size() < sizeof(STbtsStartTestResp)) {
            AaShellPrint("Test case start failed, service did not answer in time %dus\r\n", i32(patienceUs));
            result = failed;
            continue;
        }
        const auto answer = message.as<STbtsStartTestResp>();
        AaShellPrint("Test %s/%s start, response...\r\n", words[0], words[1]);
        printStatus(answer.status);
        if (answer.status != ETbtsTestStart_Ok)
            continue;
        // A singleton that was already running reports its result to its first starter.
        const RunnerPtr runner =
            findRunner([&](const CTbtsTestRunner& r) { return r.address == answer.runningId; });
        if (runner && sameName(runner->name, request.name) &&
            aaSysComCpid(runner->starter) != aaSysComCpid(asker.address()))
            continue;
        const bool success = awaitSuccess(asker, answer.runningId);
        successes += success;
        aaShellLine(success ? "test finished successfully" : "test failed");
    }
    if (times != 1)
        AaShellPrint("Test was called %u times, succeeded %u times\r\n", times, successes);
    return result;
}

i32 command(i32 argc, char** argv)
{
    const std::span words(argv, size_t(argc));
    if (argc < 2) {
        printHelp();
        return fail("type tbts -h to get usage info");
    }
    const std::string_view option = words[1];
    if (option == "-s")
        return list(nullptr);
    if (option == "-t")
        return argc == 3 ? list(words[2]) : fail("command format: tbts -t 'subsystemName'");
    if (option == "-e")
        return argc >= 4 ? executeTest(words.subspan(2), 1)
                         : fail("command format: tbts -e 'subsystemName' 'testcaseName' [variable count "
                                "values with cast: (u8), (u16), (u32)]");
    if (option == "-n") {
        const int times = argc >= 5 ? atoi(words[2]) : 0;
        return times > 0 ? executeTest(words.subspan(3), u32(times))
                         : fail("command format: tbts -n [number] 'subsystemName' 'testcaseName' [variable "
                                "count values with cast: (u8), (u16), (u32)]");
    }
    printHelp();
    return 0;
}
} // namespace

void AaTbtsAddShellCommands(void)
{
    AaShellAddCommand("tbts", "QOX test case control", command);
}
