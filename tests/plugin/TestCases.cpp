// A plug-in with test cases. Processes find and load it at their start.
#include "AaTbts.h"
#include <unistd.h>

namespace {
CTbtsTestCase* build(const char* name, TAaTbtsTestcaseFunction perform)
{
    CTbtsTestCase* test = AaTbtsTestcaseAllocInstance();
    AaTbtsTestcaseBuild(
        test, name, [](CTbtsTestCase*) { AaTbtsTestcaseSetValidateStatus(1); }, perform);
    return test;
}

template <u32 status>
void endWith(CTbtsTestCase*)
{
    AaTbtsTestcaseSetResultStatus(status);
}

// Executes code of the plug-in until the process ends.
void neverEnd(CTbtsTestCase*)
{
    AaTbtsTestcaseTraceComplete(1);
    for (;;)
        usleep(100);
}

void addCases(CTbtsSubsystem* subsystem)
{
    AaTbtsSubsystemAddTestCase2(subsystem, [] { return build("passes", endWith<1>); });
    AaTbtsSubsystemAddTestCase2(subsystem, [] { return build("fails", endWith<0>); });
    AaTbtsSubsystemAddTestCase2(subsystem, [] { return build("endless", neverEnd); });
}
} // namespace

AA_API void registerTbtsQoxTest()
{
    AaTbtsServiceRegisterSubsystem(
        [](CTbtsSubsystem* own) { AaTbtsSubsystemBuild(own, "plugin", addCases); });
}
