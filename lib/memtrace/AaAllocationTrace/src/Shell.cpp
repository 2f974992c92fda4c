// The command "atrace".
#include "AaShell.h"
#include "AaShellLines.h"
#include "Config.h"
#include "Control.h"
#include "Hooks.h"

namespace aaallocationtrace {
namespace {

// This is also the answer to a missing or unknown option, and to "-m" without exactly one argument
// after it.
void printHelp(const char* command)
{
    aaShellUsage(command, "QOX AaAllocationTraceShellPrint Service Command",
                 {"    %s [option]", "", "    -h    This help message",
                  "    -m (ON|STOP|OFF)  Set tracing mode.", "        ON - enables allocation tracing.",
                  "        STOP - pause allocation tracing.", "        OFF  - disable allocation tracing",
                  "               It will compress and remove memory pools.",
                  "    -c     Print configuration information.",
                  "    -d     Dump undecoded allocation traces to file.",
                  "    -s     Dump decoded allocation traces to file.", "           File will be saved as:",
                  "           memory_allocation_trace<process_name>.zip"});
}

// Runs an operation and prints its outcome. The texts must fit into the sentences below: "stop
// allocation tracing" gives "Requested to stop allocation tracing.", followed by "Tracing stopped
// successfully." or "Stopping tracing failed with message: ...". The operation is a plain function
// pointer, so a lambda passed here can't capture anything.
void request(const char* what, EAaAllocationTraceRet (*operation)(), const char* done, const char* doing)
{
    aaShellLine();
    aaShellLine("Requested to %s.", what);
    const EAaAllocationTraceRet result = operation();
    if (result == EAaAllocationTraceRet_Ok)
        return aaShellLine("%s successfully.", done);
    aaShellLine("%s failed with message: \"%s\"", doing, retErrorName(result));
    // AllocationTracer::dumpTraces() returns this before it empties a pool, so the records are
    // kept, and a dump can succeed once the old report is gone.
    if (result == EAaAllocationTraceRet_AlreadyDumped)
        aaShellLine("%s is still there. A snapshot takes it along and removes it.", reportPath().c_str());
}

// The comparison is exact: "on" in lower case counts as unsupported.
void setMode(std::string_view mode)
{
    if (mode == "ON")
        return request("start allocation tracing", enableTracing, "Tracing enabled", "Enabling tracing");
    if (mode == "STOP")
        return request("stop allocation tracing", stopTracing, "Tracing stopped", "Stopping tracing");
    if (mode == "OFF")
        return request("disable allocation tracing", disableTracing, "Tracing disabled", "Disabling tracing");
    aaShellLine();
    // Printing data() with %s works because the view covers a whole element of argv, which ends
    // with a null character. A view of a part of a string would print too much.
    aaShellLine("Unsupported mode \"%s\"", mode.data());
}

void printConfig()
{
    // Read once, so that all comparisons below see the same state, even if it changes meanwhile.
    const EAaAllocationTraceFlag status = statusFlag;
    aaShellLine();
    aaShellLine("Allocation tracing is %s", status == EAaAllocationTraceFlag_Enabled   ? "running"
                                            : status == EAaAllocationTraceFlag_Stopped ? "stopped."
                                            : status == EAaAllocationTraceFlag_Dumping ? "during dumping."
                                                                                       : "not running.");
    // Reads the settings afresh. They can differ from those of a running tracer, which keeps the
    // copy that it got in configure().
    Config config;
    config.readConfiguration();
    aaShellLine("Configuration:");
    aaShellLine("Trace mode: %u", config.mode);
    aaShellLine("Pool memory quota: %u", config.poolMemoryQuota);
    aaShellLine("Pool count: %u", config.poolCount);
    aaShellLine("Compressed pool memory quota: %u", config.compressedPoolMemoryQuota);
    aaShellLine("Callstack depth: %u", config.callStackDepth);
    aaShellLine("Time stamp enabled: %u", config.allocationTimestampEnabled);
    aaShellLine("Report file location: %s", config.fileLocation.c_str());
}

// Returns 0 even if the operation failed; the failure shows in the printed text.
i32 AaAllocationTraceShellCommand(i32 argc, char** argv)
{
    // Without an argument, the option is empty, matches none of the cases below and leads to the
    // help text.
    const std::string_view option = argc > 1 ? argv[1] : "";
    if (option == "-d")
        request(
            "dump allocation traces", [] { return dump(false); }, "Dumping traces finished",
            "Dumping traces");
    else if (option == "-s")
        request(
            "dump decoded allocation traces", [] { return dump(true); }, "Dumping decoded traces finished",
            "Dumping decoded traces");
    else if (option == "-c")
        printConfig();
    else if (option == "-m" && argc == 3)
        setMode(argv[2]);
    else
        printHelp(argv[0]);
    aaShellLine();
    return 0;
}

} // namespace
} // namespace aaallocationtrace

i32 AaAllocationTraceAddShellCommands(void)
{
    return AaShellAddCommand("atrace", "QOX Allocation Tracing info",
                             aaallocationtrace::AaAllocationTraceShellCommand);
}
