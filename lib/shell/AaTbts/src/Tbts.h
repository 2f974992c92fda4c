// Shared by the service, its runners and the shell command.
//
// One mutex guards the subsystems and the runners. Test code never runs with it held. The list and the
// runner's EU share the runner, so neither can free it while the other uses it.
#pragma once
#include "AaFeaturePrint.h"
#include "AaMessage.h"
#include "AaSysComMsg.h"
#include "AaTbts.h"
#include "AaTbtsMsg.h"
#include <atomic>
#include <functional>
#include <memory>
#include <semaphore>
#include <string>
#include <vector>

static_assert(sizeof(STbtsStartTestReq) == 100 && sizeof(STbtsStartTestResp) == 104 &&
                  sizeof(STbtsTestResultInd) == 12 && sizeof(STbtsStartInternalTestReq) == 112 &&
                  sizeof(STbtsTestcaseListReq) == 52 && sizeof(STbtsListInd) == 56,
              "test tools rely on them");

struct CTbtsTestCase {
    std::string name, brief;
    TAaTbtsTestcaseFunction validate = nullptr, perform = nullptr;
    u32 instanceType = ETbtsInstanceType_Single;
    u32 processProperties[2] = {};
    std::vector<u8> parameters, resultData;
    i32 validateStatus = 0;
    u32 resultStatus = 0;
};

struct CTbtsSubsystem {
    struct Case {
        std::string name, brief;
        TAaTbtsTestcaseConstructor construct;
    };
    std::string name, brief;
    TAaTbtsSubsystemFunction initialize = nullptr;
    std::vector<Case> cases;
};

namespace tbts {
constexpr AaFeaturePrint print{aaRadKey("TbtsMcu")};
constexpr u32 good = 1;               // the status of a valid test and of a successful result
constexpr u32 patienceUs = 5'000'000; // the longest wait for a service's answer

// publicAddress() is the service's address for tools; another process may have taken it over.
// privateAddress() belongs to this process alone; it is 0 while the service doesn't run.
TAaSysComSicad publicAddress();
TAaSysComSicad privateAddress();
TAaProEuPriority priority();

std::vector<const CTbtsSubsystem*> subsystems(); // the subsystems live until the process ends
const CTbtsSubsystem* CTbtsServiceControl_FindSubsystemByName(const char* name); // prints when there is none

struct CTbtsTestRunner {
    STbtsTestName name;
    std::unique_ptr<CTbtsTestCase> test;
    TAaSysComSicad starter = 0;
    TAaSysComSicad address = 0; // the running id
    TAaProEuId euId = 0;
    std::atomic<bool> performed{false};
    std::binary_semaphore removed{0};
};
using RunnerPtr = std::shared_ptr<CTbtsTestRunner>;

bool CTbtsTestRunner_Start(const RunnerPtr& runner);
void removeRunner(const RunnerPtr& runner);
RunnerPtr findRunner(const std::function<bool(const CTbtsTestRunner&)>& matches);
// Validates the test in the calling thread. Meanwhile, it is the thread's current test.
bool validate(const RunnerPtr& runner);
RunnerPtr currentRunner(const char* caller); // prints when there is none

inline STbtsTestName testName(const char* subsystem, const char* testcase)
{
    STbtsTestName name{};
    aaCopyText(name.subsystem, subsystem);
    aaCopyText(name.testcase, testcase);
    return name;
}
inline bool sameName(const STbtsTestName& a, const STbtsTestName& b)
{
    return !strcmp(a.subsystem, b.subsystem) && !strcmp(a.testcase, b.testcase);
}

// Returns a message of a record and the bytes after it, or an empty one when they don't fit.
template <class Head>
AaMessage messageOf(TAaSysComMsgId id, const Head& head, std::span<const u8> tail, TAaSysComSicad receiver)
{
    if (!aaFits(aaSysComMaxPayload, sizeof head, 1, tail.size()))
        return {};
    AaMessage message = AaMessage::create(id, u32(sizeof head + tail.size()), receiver);
    if (message) {
        aaStore(message.payload(), head);
        std::ranges::copy(tail, message.payload() + sizeof head);
    }
    return message;
}

// Converts words such as "(u16)0x10" to parameters. Returns nothing if one is invalid.
std::vector<u8> parameterChain(std::span<char*> words);
} // namespace tbts
