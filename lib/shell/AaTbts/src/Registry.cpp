// Subsystems and their test cases.
#include "Tbts.h"

using tbts::print;

namespace {
std::mutex& mutex = *new std::mutex;
auto& registered = *new std::vector<const CTbtsSubsystem*>;
} // namespace

std::vector<const CTbtsSubsystem*> tbts::subsystems()
{
    const AaMutexLock lock(mutex);
    return registered;
}

const CTbtsSubsystem* tbts::CTbtsServiceControl_FindSubsystemByName(const char* name)
{
    for (const CTbtsSubsystem* subsystem : subsystems())
        if (subsystem->name == name)
            return subsystem;
    print.err("%s(): cannot find subsystem '%s'", __func__, name);
    return nullptr;
}

void AaTbtsServiceRegisterSubsystem(TAaTbtsSubsystemFunction constructor)
{
    if (!constructor)
        return print.err("%s(): cancel subsystem registration, constructor is GLO_NULL!", __func__);
    if (!tbts::privateAddress())
        return print.err("%s(): cancel subsystem registration, service is not initialized", __func__);
    auto subsystem = std::make_unique<CTbtsSubsystem>();
    constructor(subsystem.get());
    if (subsystem->initialize)
        subsystem->initialize(subsystem.get());
    else
        print.err("%s(): initialize subsystem failed! initializeFunctionPtr = GLO_NULL", __func__);
    {
        const AaMutexLock lock(mutex);
        if (!std::ranges::count(registered, subsystem->name, &CTbtsSubsystem::name))
            return registered.push_back(subsystem.release());
    }
    print.inf("%s(): subsystem '%s' already registered", __func__, subsystem->name.c_str());
}

void AaTbtsSubsystemBuild(CTbtsSubsystem* subsystem, const char* name, TAaTbtsSubsystemFunction initialize)
{
    if (subsystem && name)
        *subsystem = {.name = {name, strnlen(name, AATBTS_MAX_TESTCASE_NAME_LENGTH)},
                      .initialize = initialize};
}

void AaTbtsSubsystemSetBrief2(CTbtsSubsystem* subsystem, const char* brief)
{
    if (subsystem)
        subsystem->brief = brief ? brief : "";
}

void AaTbtsSubsystemAddTestCase2(CTbtsSubsystem* subsystem, TAaTbtsTestcaseConstructor constructor)
{
    const std::unique_ptr<CTbtsTestCase> test(subsystem && constructor ? constructor() : nullptr);
    if (!test)
        return print.err("%s(): no test case to register", __func__);
    const char* name = test->name.c_str();
    if (std::ranges::count(subsystem->cases, test->name, &CTbtsSubsystem::Case::name))
        return print.inf("%s(): cannot register same test twice! Second test '%s' is ignored.", __func__,
                         name);
    if (test->name.size() > AATBTS_MAX_TESTCASE_NAME_LENGTH)
        return print.err("%s(): cannot register test case '%s', name is too long! Allowed lenght is at most "
                         "AATBTS_MAX_TESTCASE_NAME_LENGTH characters.",
                         __func__, name);
    subsystem->cases.push_back({test->name, test->brief, constructor});
    print.inf("%s(): registered test case '%s' to subsystem '%s'", __func__, name, subsystem->name.c_str());
}

CTbtsTestCase* AaTbtsTestcaseAllocInstance(void)
{
    return new CTbtsTestCase;
}

void AaTbtsTestcaseBuild(CTbtsTestCase* testcase, const char* name, TAaTbtsTestcaseFunction validate,
                         TAaTbtsTestcaseFunction perform)
{
    if (testcase && name)
        *testcase = {.name = name, .validate = validate, .perform = perform};
}

void AaTbtsTestcaseSetBrief2(CTbtsTestCase* testcase, const char* brief)
{
    if (testcase)
        testcase->brief = brief ? brief : "";
}

void AaTbtsTestcaseSetInstanceType2(CTbtsTestCase* testcase, u32 type)
{
    if (testcase)
        testcase->instanceType = type;
}

void AaTbtsTestcaseSetProcessProperties2(CTbtsTestCase* testcase, u32 first, u32 second)
{
    if (!testcase)
        return;
    testcase->processProperties[0] = first;
    testcase->processProperties[1] = second;
}
