// The commands that every shell has: "?", "help", "quit" and "cmd".
#include "AaFileHelpers.h"
#include "AaOptions.h"
#include "AaShellLines.h"
#include "CommandTable.h"
#include <cstring>

namespace {
constexpr u32 maxNesting = 8; // how deep command files may run "cmd" again

void printHelpOfHelp()
{
    aaShellPage(nullptr, {
                             "",
                             "NAME:",
                             "    QOX Shell help command",
                             "    Prints installed commands name and description",
                             "",
                             "USAGE:",
                             "    help [options]",
                             "    -h        Prints command help",
                             "    -s        Prints names only, without description",
                             "    -c name   Prints commands description matching given name pattern",
                             "    -i        Makes '-c name' case insensitive",
                             "",
                             "EXAMPLES:",
                             "     help",
                             "     help -h",
                             "     help -s",
                             "     help -c msg",
                             "     help -i -c msg",
                             "     help -s -i -c msg",
                             "",
                         });
}

i32 help(i32 argc, char** argv)
{
    u32 shortForm = 0, caseInsensitive = 0;
    const char* pattern = nullptr;
    AaOptions options(argc, argv, ":hsic:");
    for (int option; (option = options.next()) != -1;) {
        switch (option) {
        case 's':
            shortForm = 1;
            break;
        case 'i':
            caseInsensitive = 1;
            break;
        case 'c':
            pattern = options.argument;
            break;
        case '?':
            AaShellPrint("Unknown '-%c' option\r\n", options.option);
            printHelpOfHelp();
            return 0;
        case ':':
            AaShellPrint("Invalid or missing argument for '-%c' option\r\n", options.option);
            [[fallthrough]];
        default:
            printHelpOfHelp();
            return 0;
        }
    }
    aaShellHelpExec(shortForm, pattern, caseInsensitive);
    return 0;
}

i32 quit(i32 argc, char** argv)
{
    if (!AaOptions(argc, argv, "").wantHelp())
        return shellQuit;
    aaShellUsage(argv[0], "Quit shell session", {"    %s", ""});
    return 0;
}

void printHelpOfCmd()
{
    aaShellPage(nullptr, {
                             "",
                             "NAME",
                             "     QOX Shell Commands from File",
                             "",
                             "USAGE",
                             "     cmd source",
                             "",
                             "Example:",
                             "     cmd /ram/cmdfile.txt",
                             "",
                         });
}

void executeFromFile(char* line)
{
    print.dbg("%s: command line = %s", "AaShellReadCommandsFromFile", line);
    char* argv[maxShellArguments + 1];
    u32 argc;
    AaShellGetCommandArgs(line, argv, &argc);
    if (!argc)
        return;
    AaShellPrint("\r\nExecute command:");
    for (u32 i = 0; i < argc; ++i)
        AaShellPrint(" %s", argv[i]);
    AaShellPrint("\r\n");
    AaShellCommandDetectAndExecute(i32(argc), argv);
}

i32 readCommandsFromFile(i32 argc, char** argv)
{
    if (argc == 1 || AaOptions(argc, argv, "").wantHelp()) {
        printHelpOfCmd();
        return -1;
    }
    static constinit thread_local u32 depth = 0;
    struct Nesting {
        Nesting() { ++depth; }
        ~Nesting() { --depth; }
    } nesting;
    if (depth > maxNesting) {
        AaShellPrint("More than %u command files inside each other\r\n", maxNesting);
        return -1;
    }
    const AaFileStream file(AaFileOpen(argv[1], "r"));
    if (!file) {
        AaShellPrint("Unable to open file '%s'\r\n", argv[1]);
        return -1;
    }
    for (bool more = true; more;) {
        char line[shellLineSize] = "";
        const auto read = [&] { // the last line may have no line end
            more = AaFileReadLine(line, sizeof line, file.get());
            return !more || strchr(line, '\n');
        };
        if (read()) {
            executeFromFile(line);
            continue;
        }
        AaShellPrint("\r\nLine is too long: %s\r\n", line);
        while (!read()) {
        }
    }
    return 0;
}

struct Listing {
    bool shortForm;
    const char* pattern;
    bool caseInsensitive;
};

void printRow(const SAaShellCommand* row, void* argument)
{
    const auto& listing = *static_cast<const Listing*>(argument);
    if (!aaShellContains(row->name, listing.pattern, listing.caseInsensitive))
        return;
    if (listing.shortForm)
        AaShellPrint("%s\r\n", row->name);
    else
        AaShellPrint("%-24s %s\r\n", row->name, row->description);
}
} // namespace

void AaShellHelpExec(u32 shortForm, const char* pattern, u32 caseInsensitive)
{
    const char* line = shortForm ? "---------\r\n" : "------------------------------------\r\n";
    if (shortForm)
        AaShellPrint("Commands:\r\n");
    else
        AaShellPrint("%-24s %s\r\n", "Command", "Description");
    AaShellPrint("%s", line);
    {
        Listing listing{shortForm != 0, pattern, caseInsensitive != 0};
        ShellTableReader held;
        aaShellCommandForEachUnsafe(printRow, &listing);
    }
    AaShellPrint("%s", line);
}

char* AaShellHelpPrepare(char* buffer, u64 size, u32 shortForm, const char* pattern, u32 caseInsensitive)
{
    if (!buffer || !size)
        return nullptr;
    *buffer = 0;
    auto add = [&](const char* text) { buffer = aaShellUtilsCopyStringAtPosition(buffer, &size, text); };
    add("help");
    if (shortForm == 1)
        add(" -s");
    if (pattern) {
        if (caseInsensitive)
            add(" -i");
        add(" -c ");
        add(pattern);
    }
    return buffer;
}

void AaShellAddAaShellCommands()
{
    AaShellAddCommand("?", "Print description of commands", help);
    AaShellAddCommand("help", "Print description of commands", help);
    AaShellAddCommand("quit", "Quit shell session", quit);
    AaShellAddCommand("cmd", "Read commands from file", readCommandsFromFile);
}
