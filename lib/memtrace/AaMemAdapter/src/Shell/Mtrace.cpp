// The command "mtrace": the C library's own tracing. That works only in a process which was started with
// LD_PRELOAD=libc_malloc_debug.so.0.
#include "AaFile.h"
#include "AaFormat.h"
#include "AaWire.h"
#include "Shell/Commands.h"

#include <fstream>
#include <mcheck.h>
#include <unistd.h>

namespace aamemadapter {
namespace {

constexpr char outputVariable[] = "MALLOC_TRACE";

bool mtraceStatus;
char mapsFileName[240];

void printHelp(const char* command)
{
    aaShellUsage(command, "Helper command for glibc mtrace",
                 {"    %s { -s [ ON | OFF ] } | { -m <mfile> } | { -h }",
                  "",
                  "<operation>:",
                  "    -s  Set or show status",
                  "    -o  Set filename for output (reflected by env var MALLOC_TRACE)",
                  "    -m  Write maps file",
                  "    -h  Show this help",
                  "",
                  "<mfile>:",
                  "    maps file name",
                  "",
                  "<ofile>:",
                  "    output file name",
                  "",
                  "EXAMPLES",
                  "    %s -s           (show current status of mtrace)",
                  "    %s -s ON        (switch mtrace on)",
                  "    %s -s OFF       (switch mtrace off)",
                  "    %s -m /ram/maps (write maps file of this process to /ram/maps)",
                  ""});
}

i32 fail(const std::string& what)
{
    shellLine("ERROR: %s", what.c_str());
    return commandFailed;
}

void showStatus()
{
    const char* const output = getenv(outputVariable);
    shellLine("mtrace status: %s", mtraceStatus ? "ON" : "OFF");
    shellLine("output file:   %s", output ? output : "NOT SET");
    shellLine("maps file:     %s", *mapsFileName ? mapsFileName : "NOT YET WRITTEN");
}

void switchStatus(bool on)
{
    if (mtraceStatus == on)
        return shellLine("Nothing done: mtrace status already is %s", on ? "ON" : "OFF");
    on ? mtrace() : muntrace();
    mtraceStatus = on;
}

i32 setOutputFile(const char* name)
{
    return setenv(outputVariable, name, 1) == 0 ? commandDone : fail("when setting env. var. MALLOC_TRACE");
}

i32 writeMaps(const char* name)
{
    const std::string mapsPath = aaFormat("/proc/%u/maps", getpid());
    std::ifstream maps(mapsPath);
    if (!maps)
        return fail(aaFormat("could not open %s for reading!", mapsPath.c_str()));
    const std::string text(std::istreambuf_iterator<char>(maps), {});
    SAaFileStream* const copy = AaFileOpen(name, "w");
    if (!copy)
        return fail(aaFormat("could not open %s for writing!", name));
    const bool isWritten = AaFileWrite(text.data(), 1, text.size(), copy) == text.size();
    const bool isClosed = AaFileClose(copy) == 0;
    if (!isWritten || !isClosed)
        return fail(aaFormat(isWritten ? "%s not correctly closed!" : "when writing to %s!", name));
    aaCopyText(mapsFileName, name);
    return commandDone;
}

} // namespace

i32 AaMemAdapterShellMtraceCommand(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "", value = argc > 2 ? argv[2] : "";
    if (argc == 3 && (option == "-o" || option == "-m"))
        return value.empty() ? fail("invalid file name")
                             : (option == "-o" ? setOutputFile : writeMaps)(argv[2]);
    if (argc == 2 && option == "-s") {
        showStatus();
    } else if (argc == 3 && option == "-s" && (value == "ON" || value == "OFF")) {
        switchStatus(value == "ON");
    } else {
        printHelp(argv[0]);
        return argc == 1 || (argc == 2 && option == "-h") ? commandDone : commandFailed;
    }
    return commandDone;
}

} // namespace aamemadapter

void AaMemAdapterShellMtraceCleanup(void)
{
    using namespace aamemadapter;
    unsetenv(outputVariable);
    *mapsFileName = '\0';
    mtraceStatus = false;
}
