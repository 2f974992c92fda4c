// The command "mtrace". It uses the C library's own tracing, in a process started with its debug library.
//
// muntrace() would close the stream while other threads write to it. So tracing never ends once it was
// started; while it is off, the stream's descriptor points to /dev/null.
#include "AaDescriptor.h"
#include "AaFile.h"
#include "AaFormat.h"
#include "AaWire.h"
#include "Shell/Commands.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <mcheck.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace aamemadapter {
namespace {

constexpr char outputVariable[] = "MALLOC_TRACE", debugLibrary[] = "libc_malloc_debug.so.0";

// Says whether the stream currently goes to the output file, not whether the C library traces.
bool mtraceStatus;
// Stays -1 until beginTrace() has found the stream. Then it is kept, because each later switch
// redirects the same descriptor.
int streamDescriptor = -1; // of the C library's trace stream
// Empty until writeMaps() has succeeded once; showStatus() depends on that.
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

// The C library hides its stream. To find the descriptor, trace to a file that only the stream has open.
int beginTrace(const std::string& output)
{
    // Device and inode together identify a file, whichever descriptor it was opened through.
    const auto inodeOf = [](int descriptor) {
        struct stat file {};
        fstat(descriptor, &file);
        return std::pair(file.st_dev, file.st_ino);
    };
    // An anonymous file in memory that nothing else in the process can have open, so a second
    // descriptor with its inode must be the stream's.
    const AaDescriptor mark(memfd_create(outputVariable, MFD_CLOEXEC));
    // mtrace() reads the variable when it is called, so it names the mark for just this call and
    // gets the real name back afterwards. The output has to be a copy, since a pointer from
    // getenv() may not survive setenv().
    setenv(outputVariable, aaFormat("/proc/self/fd/%d", mark.get()).c_str(), 1);
    mtrace();
    setenv(outputVariable, output.c_str(), 1);
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", error))
        if (const int descriptor = atoi(entry.path().filename().c_str());
            descriptor != mark.get() && inodeOf(descriptor) == inodeOf(mark.get()))
            return descriptor;
    // No second descriptor shows the mark, so mtrace() opened no stream; switchStatus() then keeps
    // -1 and tries again at the next ON.
    return -1;
}

// Fills the stream's buffer of 512 bytes with lines of failed allocations, which don't matter.
void pushOutTrace()
{
    void* (*volatile allocate)(size_t) = malloc; // otherwise the compiler removes the calls
    // 32 lines fill 512 bytes as soon as each has 16 characters. No allocation can provide
    // PTRDIFF_MAX bytes, so each call returns null, which free() ignores.
    for (int line = 0; line < 32; ++line)
        free(allocate(PTRDIFF_MAX));
}

i32 switchStatus(bool on)
{
    if (mtraceStatus == on) {
        shellLine("Nothing done: mtrace status already is %s", on ? "ON" : "OFF");
        return commandDone;
    }
    // OFF just has another destination, so both directions run through the same steps below.
    const char* const output = on ? getenv(outputVariable) : "/dev/null";
    if (!AaMemAdapter_Helpers_IsDynLibMapped(debugLibrary))
        return fail(aaFormat("this process was not started with LD_PRELOAD=%s!", debugLibrary));
    if (!output)
        return fail("no output file is set (-o)!");
    // O_TRUNC makes each ON start with an empty file, also when the name is the same as before.
    const AaDescriptor file(open(output, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!file)
        return fail(aaFormat("could not open %s for writing!", output));
    if (streamDescriptor < 0 && (streamDescriptor = beginTrace(output)) < 0)
        return fail("the C library did not begin to trace!");
    // Has to come before dup3(): lines still in the stream's buffer belong to the old destination
    // and would otherwise end up in the new one.
    pushOutTrace();
    // Replaces the file behind the descriptor in one step, so a thread that is writing never meets
    // a closed descriptor. The flag is given again because a duplicate doesn't inherit it.
    dup3(file.get(), streamDescriptor, O_CLOEXEC);
    mtraceStatus = on;
    return commandDone;
}

// While mtrace is on, the trace stays in its current file; the new name counts from the next ON,
// when switchStatus() reads the variable. showStatus() shows the new name at once.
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
    // The whole text is read before the copy is opened, so that an unreadable source doesn't empty
    // an existing file.
    const std::string text(std::istreambuf_iterator<char>(maps), {});
    SAaFileStream* const copy = AaFileOpen(name, "w");
    if (!copy)
        return fail(aaFormat("could not open %s for writing!", name));
    const bool isWritten = AaFileWrite(text.data(), 1, text.size(), copy) == text.size();
    // Closes after a failed write too. The result counts, because buffered data may fail to reach
    // the file only now.
    const bool isClosed = AaFileClose(copy) == 0;
    if (!isWritten || !isClosed)
        return fail(aaFormat(isWritten ? "%s not correctly closed!" : "when writing to %s!", name));
    aaCopyText(mapsFileName, name);
    return commandDone;
}

} // namespace

i32 AaMemAdapterShellMtraceCommand(i32 argc, char** argv)
{
    // Missing arguments become empty strings, so the comparisons below need no check of argc for
    // their own safety.
    const std::string_view option = argc > 1 ? argv[1] : "", value = argc > 2 ? argv[2] : "";
    if (argc == 3 && (option == "-o" || option == "-m"))
        return value.empty() ? fail("invalid file name")
                             : (option == "-o" ? setOutputFile : writeMaps)(argv[2]);
    if (argc == 2 && option == "-s") {
        showStatus();
    } else if (argc == 3 && option == "-s" && (value == "ON" || value == "OFF")) {
        return switchStatus(value == "ON");
    } else {
        printHelp(argv[0]);
        // The help is a success when it was asked for, by "-h" or by giving no argument. After
        // anything else, such as "-s on" in lower case, it marks a failed command.
        return argc == 1 || (argc == 2 && option == "-h") ? commandDone : commandFailed;
    }
    return commandDone;
}

} // namespace aamemadapter

void AaMemAdapterShellMtraceCleanup(void)
{
    using namespace aamemadapter;
    // streamDescriptor isn't reset with the rest: the C library's stream stays open, and a later
    // ON has to find it again.
    unsetenv(outputVariable);
    *mapsFileName = '\0';
    mtraceStatus = false;
}
