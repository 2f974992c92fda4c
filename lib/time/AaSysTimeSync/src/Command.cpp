// The shell command "systime".
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaSysTimeSync.h"
#include "AaSysTimeZone.h"

namespace {

constexpr AaFeaturePrint shellLog{aaRadKey("AaShell")};

// The getter decides between UTC and local time. If it fails, nothing is printed.
void logTime(EAaSysTimeRetVal (*get)(SAaTime*))
{
    if (SAaTime t; get(&t) == EAaSysTimeRetVal_NoError)
        shellLog.inf("%d-%d-%dT%d:%d:%d.%d\n", t.year, t.month, t.day, t.hour, t.minute, t.second,
                     t.millisecond);
}

} // namespace

i32 AaSysTimeShellCommand(i32 argc, char** argv)
{
    AaOptions options(argc, argv, ":tlzb");
    if (argc < 2 || options.wantHelp()) {
        aaShellUsage(argv[0], "QOX AaSysTime Info Command", {});
        AaShellPrint("    %s [option]...\r\n ", argv[0]);
        aaShellPage(argv[0],
                    {"", "    -t    Prints current UTC time.", "    -l    Prints current local time.",
                     "    -z    Prints current timezone set in system in minutes.",
                     "    -b    Prints current BCN.", ""});
        return -1;
    }
    // Options are handled in the order given, so one call can print several values. Letters
    // without a branch here are passed over, and the result is still 0; only a missing option or a
    // wish for help returns -1.
    for (int option; (option = options.next()) != -1;) {
        if (option == 't') {
            logTime(AaUtcTimeGet);
        } else if (option == 'l') {
            logTime(AaLocalTimeGet);
        } else if (option == 'z') {
            shellLog.inf("%d\n", AaSysTimeTimezoneGetOffset());
        } else if (option == 'b') {
            // The BCN goes to the log and to the shell, whereas the values of the other options go
            // to the log only.
            const unsigned long long bcn = AaSysTimeBcnGet();
            shellLog.inf("%llx\n", bcn);
            AaShellPrint("%llx\n", bcn);
        }
    }
    return 0;
}

// With 0 this does nothing; it doesn't remove a command that was added earlier.
void AaSysTimeAddShellCommands(u32 enable)
{
    if (enable)
        AaShellAddCommand("systime", "QOX AaSysTime info", AaSysTimeShellCommand);
}
