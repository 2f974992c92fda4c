// The shell command "aastat".
#include "AaMem.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaStatistics.h"
#include "AaSysCom.h"
#include <cstring>

namespace {

AaShellLines say{AaFeaturePrint{aaRadKey("Statistics")}}; // "-t" changes the destination

i32 usage(const char* command, i32 result)
{
    static const char* const before[] = {"", "NAME", "    QOX Statistics Service Command", "", "USAGE"};
    static const char* const after[] = {
        "",
        "    operations:",
        "      -p    Print statistics",
        "      -c    Clear statistics",
        "      -e    Enable statistics",
        "      -d    Disable statistics",
        "      -t    Toggle between print to shell or SysLog",
        "    types:",
        "      count AaGpuCount statistics",
        "      dur   AaGpuDur statistics",
        "    name:",
        "      statistics name. Notice that the partial names will match of names are also supported",
        "",
        "Examples:"};
    static const char* const examples[] = {"-p count qox.aasyscom", "-p dur qox.aasyscom",
                                           "-c count qox.aasyscom.counter1", "-c dur qox.aasyscom"};
    for (const char* line : before)
        say("%s", line);
    say("    %s [operation] [type] [name]", command);
    for (const char* line : after)
        say("%s", line);
    for (const char* example : examples)
        say("    %s %s", command, example);
    say("%s", "");
    return result;
}

u32 counters(const char* prefix, bool clear)
{
    AaGpuLinkedQueue* names = nullptr;
    u32 count = AaGpuCountGetChildNameSet(prefix, &names);
    for (char* name; names && (name = AaGpuCountGetNextChildName(names)); AaMemUnRef(&name)) {
        AaGpuCount* copy = AaGpuCountGetCopy(name);
        if (!copy)
            continue; // deleted in the meantime
        i32 value = AaGpuCountGetValue(copy);
        AaGpuCountCopyFree(copy);
        if (clear) {
            say("clearing %s: value before clear %u", name, u32(value));
            AaGpuCountResetByName(name);
        } else {
            say("%s: %d", name, value);
        }
    }
    AaGpuCountFreeChildNameSet(names);
    return count;
}

u32 durations(const char* prefix, bool clear)
{
    AaGpuLinkedQueue* names = nullptr;
    u32 count = AaGpuDurGetChildNameSet(prefix, &names);
    for (char* name; names && (name = AaGpuDurGetNextName(names)); AaMemUnRef(&name)) {
        AaGpuDur* copy = AaGpuDurGetCopy(name);
        if (!copy)
            continue;
        int average = int(AaGpuDurGetAvgMicros(copy)), last = int(AaGpuDurGetLastMicros(copy));
        int min = int(AaGpuDurGetMinMicros(copy)), max = int(AaGpuDurGetMaxMicros(copy));
        AaGpuDurCopyFree(copy);
        if (clear) {
            say("clearing %s: value before clear last=%d min=%d max=%d avg=%d", name, last, min, max,
                average);
            AaGpuDurResetByName(name);
        } else if (average == 0) {
            say("%s: N/A", name);
        } else {
            say("%s: last=%d min=%d max=%d avg=%d", name, last, min, max, average);
        }
    }
    AaGpuDurFreeChildNameSet(names);
    return count;
}

i32 printOrClear(i32 argc, char** argv, bool clear)
{
    if (argc != 4)
        return usage(argv[0], -1);
    bool count = std::strcmp(argv[2], "count") == 0;
    if (!count && std::strcmp(argv[2], "dur") != 0) {
        say("Invalid type %s", argv[2]);
        return usage(argv[0], -1);
    }
    say.timestamp();
    u32 found = count ? counters(argv[3], clear) : durations(argv[3], clear);
    say("%u %scounters found %swith %s", found, count ? "" : "dur ", clear ? "and cleared " : "", argv[3]);
    return 0;
}

i32 AaStatisticsShellCommand(i32 argc, char** argv)
{
    const char* operation = argc > 1 ? argv[1] : "-h";
    if (std::strcmp(operation, "-p") == 0)
        return printOrClear(argc, argv, false);
    if (std::strcmp(operation, "-c") == 0)
        return printOrClear(argc, argv, true);
    if (const bool enable = std::strcmp(operation, "-e") == 0; enable || std::strcmp(operation, "-d") == 0) {
        say.timestamp();
        (enable ? AaSysComStatsEnable : AaSysComStatsDisable)();
        (enable ? AaSysComGwStatsEnable : AaSysComGwStatsDisable)();
        say("Statistics %s request has been sent.", enable ? "enable" : "disable");
        return 0;
    }
    if (std::strcmp(operation, "-t") == 0) {
        say.toggle();
        say("Printouts will be redirected to %s.", say.toLog() ? "SysLog" : "console");
        return 0;
    }
    return usage(argv[0], std::strcmp(operation, "-h") == 0 ? 0 : -1);
}

} // namespace

void AaStatisticsAddShellCommands()
{
    AaShellAddCommand("aastat", "QOX statistics info", AaStatisticsShellCommand);
}
