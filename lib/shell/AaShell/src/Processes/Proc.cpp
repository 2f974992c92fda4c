// The command "proc".
#include "AaOptions.h"
#include "AaPro.h"
#include "AaShellLines.h"
#include "ProcessTable.h"
#include <string>

using namespace std::chrono_literals;

namespace {
// Two processes that ask each other must not wait forever. A process that doesn't answer in time is listed
// without its commands.
constexpr auto longestAnswer = 500ms;

void printHelp()
{
    aaShellPage(
        nullptr,
        {
            "",
            "NAME:",
            "    QOX Shell proc command",
            "    Prints list of running processes",
            "",
            "USAGE:",
            "    proc [options]",
            "    -h        Prints command help",
            "    -v        Prints running processes information verbosely",
            "    -p name   Prints information only for processes matching given name pattern",
            "    -c        Prints running processes and commands installed in each process",
            "    -c name   Prints running processes and installed commands matching given name pattern",
            "    -s        Makes '-c' and '-c name' short",
            "    -i        Makes '-p name' and '-c name' case insensitive",
            "",
            "EXAMPLES:",
            "    proc",
            "    proc -h",
            "    proc -v",
            "    proc -p QOX",
            "    proc -i -p qox",
            "    proc -c",
            "    proc -c -p QOX",
            "    proc -c msg",
            "    proc -i -c msg",
            "    proc -s -i -c msg",
            "    proc -s -i -c msg -p qox",
            "",
        });
}

void printCommandsOf(u32 euId, const char* helpLine)
{
    std::string answer;
    const auto collect = [&answer](const char* data, u32 length) { answer.append(data, length); };
    if (aaShellProcessAsk(helpLine, euId, aaShellWithin(longestAnswer), collect) == 0)
        AaShellPrintData(answer.data(), u32(answer.size()));
}
} // namespace

std::optional<ShellListOptions> aaShellParseListOptions(i32 argc, char** argv, bool isProcessPatternNeeded)
{
    ShellListOptions wanted;
    AaOptions options(argc, argv, isProcessPatternNeeded ? ":hvisc::p:" : ":hvisc::p::");
    for (int option; (option = options.next()) != -1;) {
        switch (option) {
        case 'v':
            wanted.verbose = true;
            break;
        case 'i':
            wanted.caseInsensitive = true;
            break;
        case 's':
            wanted.shortForm = true;
            break;
        case 'c':
            wanted.withCommands = true;
            wanted.commandPattern = options.following();
            break;
        case 'p':
            wanted.withProcesses = true;
            wanted.processPattern = isProcessPatternNeeded ? options.argument : options.following();
            break;
        case '?':
            AaShellPrint("Unknown '-%c' option\r\n", options.option);
            return {};
        case ':':
            AaShellPrint("Invalid or missing argument for '-%c' option\r\n", options.option);
            return {};
        default:
            return {};
        }
    }
    return wanted;
}

i32 AaShellProc(i32 argc, char** argv)
{
    if (const auto wanted = aaShellParseListOptions(argc, argv, true))
        aaShellProcExec(wanted->verbose, wanted->processPattern, wanted->caseInsensitive,
                        wanted->withCommands, wanted->shortForm, wanted->commandPattern);
    else
        printHelp();
    return 0;
}

void AaShellProcExec(u32 verbose, const char* processPattern, u32 caseInsensitive, u32 withCommands,
                     u32 shortForm, const char* commandPattern)
{
    AaShellPrint("Running processes:\n\r");
    AaShellPrint("------------------\n\r");
    if (verbose) {
        AaShellPrint("%-15s | %-10s | %-10s\r\n", "eeName", "eeId", "euId");
        AaShellPrint("-----------------------------------------\n\r");
    }
    char helpLine[120];
    aaShellHelpPrepare(helpLine, sizeof helpLine, shortForm, commandPattern, caseInsensitive);
    for (const SAaShellProcess& process : aaShellProcesses()) {
        if (!aaShellContains(process.eeName, processPattern, caseInsensitive))
            continue;
        if (verbose)
            AaShellPrint("%-15s | 0x%08X | 0x%08X\r\n", process.eeName, process.eeId, process.euId);
        else
            AaShellPrint("%s\r\n", process.eeName);
        if (!withCommands)
            continue;
        if (process.eeId == AaProEeCurrent())
            aaShellHelpExec(shortForm, commandPattern, caseInsensitive);
        else
            printCommandsOf(process.euId, helpLine);
    }
}
