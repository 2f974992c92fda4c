#include "Service.h"
#include "AaClock.h"
#include "AaForeignWords.h"
#include "AaSysComServer.h"

namespace tbts {
namespace {
constexpr char step[] = "CTbtsService_HandleMessages";
constexpr u32 lookUs = 1'000'000;

STbtsTestName terminated(const STbtsTestName& name)
{
    return testName(name.subsystem, name.testcase);
}

RunnerPtr runnerOf(u32 runningId)
{
    return findRunner([=](const CTbtsTestRunner& runner) { return runner.address == runningId; });
}

// Returns the runner of the test that the message reports, or NULL if another address has sent it. So no
// forwarded message can go in a circle.
RunnerPtr runnerThatSent(const AaMessage& message)
{
    const RunnerPtr runner = runnerOf(message.as<u32>());
    return runner && aaSysComCpid(message.sender()) == aaSysComCpid(runner->address) ? runner : nullptr;
}

template <class Record>
void tell(TAaSysComMsgId id, const Record& record, TAaSysComSicad receiver)
{
    if (receiver)
        AaMessage::with(id, record, receiver).send(publicAddress());
}

void passOn(AaMessage message, TAaSysComSicad receiver)
{
    if (!message || !receiver)
        return;
    AaSysComMsgSetReceiver(message.handle(), receiver);
    message.send(publicAddress());
}

bool holds(const AaMessage& message, size_t head, u32 size)
{
    if (aaFits(message.size(), head, 1, size))
        return true;
    print.err("%s(): message 0x%x of %u bytes claims %u bytes of data", step, message.id(), message.size(),
              size);
    return false;
}

// Converts the numbers of messages that the services of two nodes exchange when a test starts another one on
// the other node. These messages don't mark the byte order of their numbers.
void turnForeignWords(AaMessage& message)
{
    const auto turn = [&](u32 offset, u32 words) {
        for (; words--; offset += sizeof(u32))
            aaStore(message.payload() + offset, aaSwap(message.as<u32>(offset)));
    };
    const u32 first = message.as<u32>();
    switch (message.id()) {
    case TBTS_START_TEST_REQ_MSG:
        if (constexpr u32 at = offsetof(STbtsStartTestReq, parameterSize);
            aaIsForeignNumber(message, message.as<u32>(at)))
            turn(at, 1);
        break;
    case TBTS_START_TEST_RESP_MSG:
        if (const auto started = message.as<STbtsStartTestResp>();
            aaIsForeignNumber(message, started.status) || aaIsForeignAddress(message, started.runningId))
            turn(offsetof(STbtsStartTestResp, status), 2);
        break;
    case TBTS_STOP_TEST_REQ_MSG: // for a test of this node
        if (!runnerOf(first) && runnerOf(aaSwap(first)))
            turn(0, 1);
        break;
    case TBTS_TEST_TRACE_IND_MSG:
    case TBTS_TEST_COMPLETE_IND_MSG:
    case TBTS_TEST_RESULT_IND_MSG:
        if (aaIsForeignAddress(message, first))
            turn(0, message.id() == TBTS_TEST_RESULT_IND_MSG ? 3 : 2);
        break;
    default:
        break;
    }
}

// Converts the message's numbers. If the message is marked with the other byte order, it must be a request of
// a tool, which contains one number; other marked messages are refused.
bool toHostOrder(AaMessage& message)
{
    if (AaSysComIsHostAndMsgEndianSame(message.get())) {
        turnForeignWords(message);
        return true;
    }
    const TAaSysComMsgId id = message.id();
    if (id != TBTS_START_TEST_REQ_MSG && id != TBTS_STOP_TEST_REQ_MSG && id != TBTS_SUBSYSTEM_LIST_REQ_MSG &&
        id != TBTS_TESTCASE_LIST_REQ_MSG) {
        print.err("%s(): endianess of 0x%x message differs from host's %s", step, id,
                  aaHostIsBigEndian ? "Big Endian" : "Little Endian");
        return false;
    }
    const u32 offset = id == TBTS_START_TEST_REQ_MSG ? offsetof(STbtsStartTestReq, parameterSize) : 0;
    aaStore(message.payload() + offset, aaSwap(message.as<u32>(offset)));
    return true;
}

// Returns NULL when there is no such test.
std::unique_ptr<CTbtsTestCase> buildTest(const STbtsTestName& name)
{
    const CTbtsSubsystem* subsystem = CTbtsServiceControl_FindSubsystemByName(name.subsystem);
    if (!subsystem) {
        print.err("%s(): subsystem '%s' is not registered", step, name.subsystem);
        return nullptr;
    }
    for (const auto& known : subsystem->cases)
        if (known.name == name.testcase)
            return std::unique_ptr<CTbtsTestCase>(known.construct());
    print.err("%s(): test '%s\\%s' is not registered", step, name.subsystem, name.testcase);
    return nullptr;
}

// Validates the new parameters on the fresh test case, because the running one keeps its own.
bool restartSingleton(const CTbtsTestRunner& running, const RunnerPtr& fresh)
{
    fresh->address = running.address;
    const auto& parameters = fresh->test->parameters;
    return validate(fresh) &&
           messageOf(TBTS_SINGLETON_START_IND_MSG, u32(parameters.size()), parameters, running.address)
               .send(running.address);
}

void listEntry(const AaMessage& request, TAaSysComMsgId id, const std::string& name, const std::string& brief)
{
    constexpr size_t spare = 4, longestBrief = aaSysComMaxPayload - sizeof(STbtsListInd) - spare - 1;
    std::vector<u8> text(brief.begin(), brief.begin() + std::min(brief.size(), longestBrief));
    STbtsListInd entry{request.as<u32>(), {}, text.empty() ? 0 : u32(text.size() + 1)};
    aaCopyText(entry.name, name.c_str());
    text.resize(entry.briefLength + spare);
    messageOf(id, entry, text, request.sender()).send(publicAddress());
}

void listSubsystems(AaMessage& request)
{
    const auto all = subsystems();
    tell(TBTS_SUBSYSTEM_LIST_RESP_MSG, STbtsListResp{request.as<u32>(), u32(all.size())}, request.sender());
    for (const CTbtsSubsystem* subsystem : all)
        listEntry(request, TBTS_SUBSYSTEM_LIST_IND_MSG, subsystem->name, subsystem->brief);
}

void listTestCases(AaMessage& request)
{
    const auto wanted = request.as<STbtsTestcaseListReq>();
    const CTbtsSubsystem* subsystem =
        CTbtsServiceControl_FindSubsystemByName(testName(wanted.subsystem, "").subsystem);
    tell(TBTS_TESTCASE_LIST_RESP_MSG, STbtsListResp{wanted.tag, subsystem ? u32(subsystem->cases.size()) : 0},
         request.sender());
    if (subsystem)
        for (const auto& known : subsystem->cases)
            listEntry(request, TBTS_TESTCASE_LIST_IND_MSG, known.name, known.brief);
}

void stopAnswered(AaMessage& answer)
{
    if (answer.as<STbtsTestValue>().value)
        print.inf("%s(): test is not running anymore.", step);
    else
        print.inf("%s(): stop indication forwarded to test thread.", step);
}
} // namespace

void CTbtsService::run()
{
    const auto own = [this](void (CTbtsService::*handler)(AaMessage&)) {
        return std::bind_front(handler, this);
    };
    std::vector<AaServer::Row> rows = {
        {TBTS_START_TEST_REQ_MSG, sizeof(STbtsStartTestReq), own(&CTbtsService::start)},
        {TBTS_TEST_VALIDATE_IND_MSG, sizeof(STbtsTestValue), own(&CTbtsService::validated)},
        {TBTS_STOP_TEST_REQ_MSG, sizeof(u32), own(&CTbtsService::stop)},
        {TBTS_STOP_TEST_RESP_MSG, sizeof(STbtsTestValue), stopAnswered},
        {TBTS_TEST_TRACE_IND_MSG, sizeof(STbtsTestValue), own(&CTbtsService::progressed)},
        {TBTS_TEST_COMPLETE_IND_MSG, sizeof(STbtsTestValue), own(&CTbtsService::progressed)},
        {TBTS_TEST_RESULT_IND_MSG, sizeof(STbtsTestResultInd), own(&CTbtsService::ended)},
        {TBTS_START_INTERNAL_TEST_REQ_MSG, sizeof(STbtsStartInternalTestReq),
         own(&CTbtsService::startControlled)},
        {TBTS_START_TEST_RESP_MSG, sizeof(STbtsStartTestResp), own(&CTbtsService::controlledStarted)},
        {TBTS_STOP_INTERNAL_TEST_REQ_MSG, sizeof(u32), own(&CTbtsService::stopControlled)},
        {TBTS_SUBSYSTEM_LIST_REQ_MSG, sizeof(u32), listSubsystems},
        {TBTS_TESTCASE_LIST_REQ_MSG, sizeof(STbtsTestcaseListReq), listTestCases},
    };
    for (AaServer::Row& row : rows)
        row.handle = [handle = row.handle](AaMessage& message) {
            if (toHostOrder(message))
                handle(message);
        };
    AaServer server(print, step, std::move(rows));
    server.onUnknown = [&](AaMessage& message) {
        if (message.id() != AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG || !stopOrder.take())
            return print.inf("%s(): unsupported message = 0x%x", step, message.id());
        print.inf("%s(): AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG received, terminating TBTS Service.",
                  "CTbtsService");
        server.stop();
    };
    while (server.serve(isOfDaemon() ? lookUs : AASYSCOM_WAIT_FOREVER))
        if (isOfDaemon())
            takeFreeAddresses();
}

void CTbtsService::start(AaMessage& request)
{
    const auto wanted = request.as<STbtsStartTestReq>();
    if (!holds(request, sizeof wanted, wanted.parameterSize))
        return;
    if (aaSysComCpid(request.receiver()) == AATBTS_CPID_DEPRECATED)
        moveToDeprecatedCpid();
    const auto fresh = std::make_shared<CTbtsTestRunner>();
    const STbtsTestName& name = fresh->name = terminated(wanted.name);
    const auto answer = [&](u32 status, u32 runningId = 0) {
        tell(TBTS_START_TEST_RESP_MSG, STbtsStartTestResp{name, status, runningId}, request.sender());
    };
    if (!(fresh->test = buildTest(name)))
        return answer(ETbtsTestStart_NotRegistered);
    print.inf(">>> Start TC: subsystem=%s, testcase=%s >>>", name.subsystem, name.testcase);
    const u8* parameters = request.payload() + sizeof wanted;
    fresh->test->parameters.assign(parameters, parameters + wanted.parameterSize);
    fresh->starter = request.sender();

    const RunnerPtr running =
        findRunner([&](const CTbtsTestRunner& runner) { return sameName(runner.name, name); });
    switch (running ? fresh->test->instanceType : u32(ETbtsInstanceType_Multiple)) {
    case ETbtsInstanceType_Single:
        return answer(ETbtsTestStart_AllreadyRunning);
    case ETbtsInstanceType_Singleton:
        return restartSingleton(*running, fresh) ? answer(ETbtsTestStart_Ok, running->address)
                                                 : answer(ETbtsTestStart_ValidateFailed);
    case ETbtsInstanceType_Multiple:
        if (!CTbtsTestRunner_Start(fresh))
            answer(ETbtsTestStart_ValidateFailed);
        return;
    default:
        print.err("%s(): testcase instance type: %d is not supported!", step, i32(fresh->test->instanceType));
    }
}

void CTbtsService::validated(AaMessage& indication)
{
    const auto [runningId, status] = indication.as<STbtsTestValue>();
    const RunnerPtr runner = runnerThatSent(indication);
    if (!runner)
        return print.err("%s(): starter address not found (runningId = 0x%08x)", step, runningId);
    if (status != good)
        remove(runner);
    const u32 outcome = status == good ? ETbtsTestStart_Ok : ETbtsTestStart_ValidateFailed;
    tell(TBTS_START_TEST_RESP_MSG, STbtsStartTestResp{runner->name, outcome, runningId}, runner->starter);
}

void CTbtsService::stop(AaMessage& request)
{
    const u32 runningId = request.as<u32>();
    const bool runs = runnerOf(runningId) != nullptr;
    if (runs)
        tell(TBTS_STOP_TEST_IND_MSG, u32(0), runningId);
    else
        print.err("%s(): test is not running anymore (runningId = 0x%08x)", step, runningId);
    tell(TBTS_STOP_TEST_RESP_MSG, STbtsTestValue{runningId, !runs}, request.sender());
}

void CTbtsService::progressed(AaMessage& indication)
{
    if (const Control* control = findControl(indication.as<u32>()))
        passOn(std::move(indication), audienceOf(*control->controller));
    else if (const RunnerPtr runner = runnerThatSent(indication))
        passOn(std::move(indication), runner->starter);
}

void CTbtsService::ended(AaMessage& indication)
{
    const auto result = indication.as<STbtsTestResultInd>();
    const RunnerPtr runner = runnerThatSent(indication);
    if (!holds(indication, sizeof result, result.resultSize) || (runner && !remove(runner)))
        return;
    const Control* control = findControl(result.runningId);
    if (control) {
        const RunnerPtr controller = control->controller;
        controls_.erase(controls_.begin() + (control - controls_.data()));
        passOn(AaMessage(AaSysComMsgCreateCopy(indication.get())), audienceOf(*controller));
        passOn(std::move(indication), controller->address);
    } else if (runner) {
        passOn(std::move(indication), runner->starter);
    } else {
        print.err("%s(): cannot remove test - unexpected test remove (runningId = 0x%08x)", step,
                  result.runningId);
    }
}

// Sends the request from the private address, so that the answer and the result come back to this process.
void CTbtsService::startControlled(AaMessage& request)
{
    const auto wanted = request.as<STbtsStartInternalTestReq>();
    if (!holds(request, sizeof wanted, wanted.start.parameterSize))
        return;
    const RunnerPtr controller = runnerOf(wanted.controllerId);
    if (!controller)
        return print.err("%s(): test starter not found (runningId = 0x%08x)", step, wanted.controllerId);
    controls_.push_back({controller, wanted.targetService, terminated(wanted.start.name), aaNow()});
    messageOf(TBTS_START_TEST_REQ_MSG, wanted.start,
              request.bytes().subspan(sizeof wanted, wanted.start.parameterSize), wanted.targetService)
        .send(privateAddress());
}

void CTbtsService::controlledStarted(AaMessage& answer)
{
    const auto started = answer.as<STbtsStartTestResp>();
    const STbtsTestName name = terminated(started.name);
    std::erase_if(controls_, [](const Control& c) {
        return !c.runningId && aaNow() - c.askedAt > u64(patienceUs) * 1000;
    });
    const auto control = std::ranges::find_if(
        controls_, [&](const Control& c) { return !c.runningId && sameName(c.name, name); });
    if (control == controls_.end()) {
        print.err("%s(): test control not found from terminal control list", step);
        return print.err("%s(): cannot update internal started test control information (runningId = 0x%08x)",
                         step, started.runningId);
    }
    const RunnerPtr controller = control->controller;
    if (started.status == ETbtsTestStart_Ok)
        control->runningId = started.runningId;
    else
        controls_.erase(control);
    tell(TBTS_TEST_START_IND_MSG, STbtsTestStartInd{name, started.runningId, controller->address},
         audienceOf(*controller));
    tell(TBTS_START_INTERNAL_TEST_RESP_MSG, started, controller->address);
}

void CTbtsService::stopControlled(AaMessage& request)
{
    const Control* control = findControl(request.as<u32>());
    if (!control)
        return print.err("%s(): test is not under this service control", step);
    AaMessage::with(TBTS_STOP_TEST_REQ_MSG, control->runningId, control->service).send(privateAddress());
    controls_.erase(controls_.begin() + (control - controls_.data()));
}

const CTbtsService::Control* CTbtsService::findControl(u32 runningId) const
{
    const auto control = std::ranges::find(controls_, runningId, &Control::runningId);
    return runningId && control != controls_.end() ? &*control : nullptr;
}

// Returns the starter of the first test in the chain, which gets the reports of all; 0 if it is this service.
TAaSysComSicad CTbtsService::audienceOf(const CTbtsTestRunner& runner) const
{
    const CTbtsTestRunner* first = &runner;
    for (size_t steps = controls_.size(); steps && findControl(first->address); --steps)
        first = findControl(first->address)->controller.get();
    const bool isHere = aaSysComNid(first->starter) == aaSysComNid(publicAddress()) ||
                        aaSysComNid(first->starter) == AASYSCOM_NODE_LOCAL;
    return isHere && AaSysComUserQueryEuid(aaSysComCpid(first->starter)) == AaProEuCurrent() ? 0
                                                                                             : first->starter;
}

// Also asks the tests that it has started to stop.
bool CTbtsService::remove(const RunnerPtr& runner)
{
    if (!runner->performed) {
        print.err("%s(): runningId = 0x%08x not valid, test is still running", step, runner->address);
        return false;
    }
    for (const Control& control : controls_)
        if (control.controller == runner && control.runningId)
            AaMessage::with(TBTS_STOP_TEST_REQ_MSG, control.runningId, control.service)
                .send(privateAddress());
    std::erase_if(controls_, [&](const Control& control) { return control.controller == runner; });
    removeRunner(runner);
    return true;
}
} // namespace tbts
