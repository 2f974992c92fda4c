// The EU of a running test. It validates the test, reports that, performs the test, and reports the result.
#include "AaFormat.h"
#include "AaRTOSApi.h"
#include "Tbts.h"
#include <unistd.h>

using namespace std::chrono_literals;

namespace tbts {
namespace {
std::mutex& mutex = *new std::mutex;
auto& runners = *new std::vector<RunnerPtr>;
constinit thread_local const RunnerPtr* current = nullptr;

struct AsCurrent {
    explicit AsCurrent(const RunnerPtr& runner) { current = &runner; }
    ~AsCurrent() { current = nullptr; }
};

bool tellValidation(const CTbtsTestRunner& runner)
{
    const STbtsTestValue validation{runner.address, u32(runner.test->validateStatus)};
    return AaMessage::with(TBTS_TEST_VALIDATE_IND_MSG, validation, privateAddress()).send(runner.address);
}

bool tellResult(const CTbtsTestRunner& runner)
{
    const CTbtsTestCase& test = *runner.test;
    const STbtsTestResultInd result{runner.address, test.resultStatus, u32(test.resultData.size())};
    return messageOf(TBTS_TEST_RESULT_IND_MSG, result, test.resultData, privateAddress())
        .send(runner.address);
}

void perform(const RunnerPtr& runner)
{
    CTbtsTestCase& test = *runner->test;
    const AsCurrent asCurrent(runner);
    usleep(10'000); // the starter receives the running id before any message of the test
    if (test.perform)
        test.perform(&test);
    else
        print.err("%s(): performing test case failed! performFunctionPtr = GLO_NULL",
                  "CTbtsTestCase_Perform");
    runner->performed = true;
    tellResult(*runner);
}

u32 run(void*)
{
    static constexpr char step[] = "TbtsTestRunner";
    const RunnerPtr runner = findRunner([](const CTbtsTestRunner& r) { return r.euId == AaProEuCurrent(); });
    if (!runner)
        return 1;
    print.inf("%s(): Test thread started {pid=%d runningId = 0x%08x}", step, i32(runner->euId),
              runner->address);
    bool valid = false;
    try {
        valid = validate(runner);
        runner->performed = !valid;
        tellValidation(*runner);
        if (valid) {
            perform(runner);
            print.inf("%s(): Terminate test thread {pid=%d runningId = 0x%08x}", step, i32(runner->euId),
                      runner->address);
        }
    } catch (...) { // the test, or a shutdown message, may end the thread
        const AaRtos::ThreadStays stays;
        if (!runner->performed.exchange(true)) {
            if (!valid)
                runner->test->validateStatus = 0;
            if (valid ? tellResult(*runner) : tellValidation(*runner))
                runner->removed.try_acquire_for(5s);
        }
        throw;
    }
    // When this EU ends, its running id becomes free. So wait until the service has removed the test.
    runner->removed.try_acquire_for(60s);
    return 0;
}
} // namespace

bool CTbtsTestRunner_Start(const RunnerPtr& runner)
{
    constexpr u32 stackSize = 4096;
    const std::string name = aaFormat("TBTS_Test_%.39s", runner->name.testcase);
    const TAaSysComNid node = aaSysComNid(publicAddress());
    {
        const AaMutexLock lock(mutex); // the new EU waits for this lock, and then finds its test in the list
        if (AaSysComEuCreateAndStart(&runner->euId, name.c_str(), run, stackSize, priority(), nullptr, 0) ==
            0)
            if (const TAaSysComCpid cpid = AaSysComUserRegister(0, runner->euId)) {
                runner->address = aaSysComAddress(cpid, node);
                runners.push_back(runner);
                return true;
            }
    }
    print.err("%s(): create thread '%s' failed!", __func__, name.c_str());
    return false;
}

void removeRunner(const RunnerPtr& runner)
{
    {
        const AaMutexLock lock(mutex);
        std::erase(runners, runner);
    }
    if (AaSysComUserQueryEuid(aaSysComCpid(runner->address)) == runner->euId)
        AaSysComUserDeregister(aaSysComCpid(runner->address));
    runner->removed.release();
}

RunnerPtr findRunner(const std::function<bool(const CTbtsTestRunner&)>& matches)
{
    const AaMutexLock lock(mutex);
    for (const RunnerPtr& runner : runners)
        if (matches(*runner))
            return runner;
    return nullptr;
}

bool validate(const RunnerPtr& runner)
{
    CTbtsTestCase& test = *runner->test;
    const AsCurrent asCurrent(runner);
    if (test.validate)
        test.validate(&test);
    else
        print.err("%s(): validation test case failed! validateFunctionPtr = GLO_NULL",
                  "CTbtsTestCase_Validate");
    return test.validateStatus == good;
}

RunnerPtr currentRunner(const char* caller)
{
    if (current)
        return *current;
    {
        const AaMutexLock lock(mutex);
        if (runners.size() == 1)
            return runners.front();
    }
    print.err("%s(): get test runner instance failed", "getTestcaseInstancePtr");
    print.err("%s(): getTestcaseInstancePtr = GLO_NULL", caller);
    return nullptr;
}
} // namespace tbts
