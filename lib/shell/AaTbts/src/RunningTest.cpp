// The functions that a running test calls.
#include "AaFormat.h"
#include "AaGpuHelpers.h"
#include "AaSysComAsk.h"
#include "Tbts.h"

using namespace tbts;

namespace {
void trace(const CTbtsTestRunner& runner, const char* text)
{
    print.inf("%s\\%s: %.255s", runner.name.subsystem, runner.name.testcase, text);
}

void tellOutcome(const STbtsStartTestResp& answer, TAaSysComSicad service)
{
    const auto& [subsystem, testcase] = answer.name;
    switch (answer.status) {
    case ETbtsTestStart_Ok:
        return print.inf("Test '%.47s\\%.47s' started to TBTS Service address=0x%08x", subsystem, testcase,
                         service);
    case ETbtsTestStart_NotRegistered:
        return print.err("Test '%.47s\\%.47s' is not registered", subsystem, testcase);
    case ETbtsTestStart_ValidateFailed:
        return print.err("Test '%.47s\\%.47s' validate failed, input parameters are wrong", subsystem,
                         testcase);
    case ETbtsTestStart_AllreadyRunning:
        return print.err("Test '%.47s\\%.47s' is defined as single mode and it is already running, another "
                         "test start  is not allowed",
                         subsystem, testcase);
    default:
        return print.err("ETbtsTestStart enum value = %d is not supported", i32(answer.status));
    }
}
} // namespace

void* AaTbtsTestcaseGetParametersPtr(void)
{
    const RunnerPtr runner = currentRunner(__func__);
    return runner ? runner->test->parameters.data() : nullptr;
}

u32 AaTbtsTestcaseGetParametersSize(void)
{
    const RunnerPtr runner = currentRunner(__func__);
    return runner ? u32(runner->test->parameters.size()) : 0;
}

u32 AaTbtsTestcaseGetSicAddress(void)
{
    const RunnerPtr runner = currentRunner(__func__);
    return runner ? runner->address : 0;
}

void AaTbtsTestcaseSetName(const char* name)
{
    if (const RunnerPtr runner = currentRunner(__func__); runner && name)
        runner->test->name = name;
}

void AaTbtsTestcaseSetValidateStatus(i32 status)
{
    if (const RunnerPtr runner = currentRunner(__func__))
        runner->test->validateStatus = status;
}

void AaTbtsTestcaseSetResultStatus(u32 status)
{
    const RunnerPtr runner = currentRunner(__func__);
    if (!runner)
        return;
    runner->test->resultStatus = status;
    if (status == good)
        print.inf("<<< End TC: testcase=%s, result=SUCCESS <<<", runner->test->name.c_str());
    else
        print.err("<<< End TC: testcase=%s, result=FAILED <<<", runner->test->name.c_str());
}

void AaTbtsTestcaseSetResultData(u32 size, const void* data)
{
    const RunnerPtr runner = currentRunner(__func__);
    if (!runner)
        return;
    if (!aaFits(aaSysComMaxPayload, sizeof(STbtsTestResultInd), 1, size))
        return print.err("%s(): memory allocation for test case result failed", __func__);
    const auto* bytes = static_cast<const u8*>(data);
    runner->test->resultData.assign(bytes, bytes + (data ? size : 0));
}

void AaTbtsTestcaseTracePrint(const char* format, ...)
{
    const RunnerPtr runner = currentRunner(__func__);
    if (!runner || !format)
        return;
    va_list arguments;
    va_start(arguments, format);
    const std::string text = aaFormatV(format, arguments);
    va_end(arguments);
    trace(*runner, text.c_str());
}

void AaTbtsTestcaseTraceDump(u32 length, const void* data)
{
    const RunnerPtr runner = currentRunner(__func__);
    auto* cursor = static_cast<u8*>(const_cast<void*>(data));
    for (u32 before = 0; runner && data && length && length != before;) {
        char line[68] = "";
        before = length;
        AaGpuHelpersHexdumpBuild(&cursor, &length, line, sizeof line, 1, 1, 1);
        trace(*runner, line);
    }
}

void AaTbtsTestcaseTraceComplete(u32 percent)
{
    const RunnerPtr runner = currentRunner(__func__);
    if (!runner)
        return;
    if (percent > 100)
        print.inf("illegal use of function");
    const STbtsTestValue progress{runner->address, std::min(percent, 100u)};
    AaMessage::with(TBTS_TEST_COMPLETE_IND_MSG, progress, privateAddress()).send(runner->address);
}

u32 AaTbtsTestControlStart(u32 targetService, const char* subsystem, const char* testcase, u32 parameterSize,
                           const void* parameters)
{
    constexpr u32 marker = 0xBABE;
    constexpr TAaSysComMsgId answerId[] = {TBTS_START_INTERNAL_TEST_RESP_MSG};
    const RunnerPtr runner = currentRunner(__func__);
    if (!runner || !subsystem || !testcase || (parameterSize && !parameters))
        return 0;
    while (AaMessage(aaSysComReceiveOnly(0, answerId))) { // a late answer to an earlier start
    }
    const STbtsStartInternalTestReq request{marker,
                                            runner->address,
                                            targetService ? targetService : privateAddress(),
                                            {testName(subsystem, testcase), parameterSize}};
    const bool sent = messageOf(TBTS_START_INTERNAL_TEST_REQ_MSG, request,
                                {static_cast<const u8*>(parameters), parameterSize}, privateAddress())
                          .send(runner->address);
    const AaMessage message(sent ? aaSysComReceiveOnly(patienceUs, answerId) : nullptr);
    if (message.size() < sizeof(STbtsStartTestResp)) {
        print.err(
            "%s(): communication failure! No TBTS_START_INTERNAL_TEST_RESP_MSG received in required timeout.",
            __func__);
        return 0;
    }
    const auto answer = message.as<STbtsStartTestResp>();
    tellOutcome(answer, request.targetService);
    return answer.status == ETbtsTestStart_Ok ? answer.runningId : 0;
}

void AaTbtsTestControlStop(u32 runningId)
{
    if (const RunnerPtr runner = currentRunner(__func__))
        AaMessage::with(TBTS_STOP_INTERNAL_TEST_REQ_MSG, runningId, privateAddress()).send(runner->address);
}

void* CTbtsTestControl_GetResultData(void* resultIndication)
{
    return resultIndication ? static_cast<STbtsTestResultInd*>(resultIndication) + 1 : nullptr;
}

u32 AaTbtsMultiboard_slavestart(const void* record, const char* subsystem, const char* testcase)
{
    struct Boards {
        u32 unused, toSecond, spare;
        struct {
            u8 board, cpu;
        } nodes[2];
    };
    static_assert(sizeof(Boards) == 16 && offsetof(Boards, nodes) == 12);
    u32 runningId = 0;
    if (const RunnerPtr runner = currentRunner(__func__); runner && record) {
        const auto boards = aaLoad<Boards>(record);
        const auto [board, cpu] = boards.nodes[boards.toSecond != 0];
        runningId =
            AaTbtsTestControlStart(AaSysComNmapGetSicad(board, cpu, AATBTS_CPID), subsystem,
                                   testcase ? testcase : runner->test->name.c_str(), sizeof boards, record);
    }
    if (runningId)
        print.inf("%s(): started test id 0x%x on slave board.", __func__, runningId);
    else
        print.err("%s(): failed to start test on slave board! slaveTestID = 0", __func__);
    return runningId;
}

u32 AaTbtsMultiboard_wait_slave_result(u32 runningId, u32 timeoutUs)
{
    while (const AaMessage message = AaMessage::receive(timeoutUs)) {
        if (message.id() != TBTS_TEST_RESULT_IND_MSG) {
            AaTbtsTestcaseTracePrint("Msg with bad Id 0x%x received!", message.id());
            continue;
        }
        if (message.size() < sizeof(STbtsTestResultInd)) {
            AaTbtsTestcaseTracePrint("Payload of message: 0x%x is GLO_NULL!", message.id());
            return ETbtsSlaveResult_NoPayload;
        }
        const auto ended = message.as<STbtsTestResultInd>();
        if (ended.runningId != runningId) {
            AaTbtsTestcaseTracePrint("Wrong test end notification (got 0x%x expected 0x%x) received!!",
                                     ended.runningId, runningId);
            return ETbtsSlaveResult_OtherTest;
        }
        AaTbtsTestcaseTracePrint("Another controlled test 0x%x was %s.", runningId,
                                 ended.result == good ? "SUCCESS" : "FAILED");
        return ended.result == good ? ETbtsSlaveResult_Success : ETbtsSlaveResult_Failure;
    }
    AaTbtsTestcaseTracePrint("No test result from slave obtained!");
    return ETbtsSlaveResult_Timeout;
}
