// The commands "node" and "nodes".
#include "AaShellLines.h"
#include "AaSysCom.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Nodes.h"
#include "Processes/ProcessTable.h"
#include <cstdlib>
#include <string>

namespace {
constexpr char routingToken = '#';
constexpr char aboutNode[] = "Prints own node related information";
constexpr char aboutNodes[] = "Prints node related information for known nodes";

void printHelp(const char* command, const char* about)
{
    aaShellPage(command, {"", "NAME:", "    QOX Shell %s command"});
    aaShellLine("    %s", about);
    aaShellPage(
        command,
        {
            "",
            "USAGE:",
            "    %s [options]",
            "    -h        Prints command help",
            "    -p        Prints %s related information and all running processes",
            "    -p name   Prints %s related information and running processes matching given name pattern",
            "    -v        Makes '-p' and '-p name' verbose",
            "    -c        Prints %s related information and list of all installed commands",
            "    -c name   Prints %s related information and list of installed commands matching given name "
            "pattern",
            "    -s        Makes '-c' and '-c name' short",
            "    -i        Makes '-p name' and '-c name' case insensitive",
            "",
            "EXAMPLES:",
            "    %s",
            "    %s -h",
            "    %s -p",
            "    %s -v -p",
            "    %s -p QOX",
            "    %s -i -p qox",
            "    %s -c",
            "    %s -c -p QOX",
            "    %s -c msg",
            "    %s -s -c msg",
            "    %s -i -c msg",
            "    %s -s -i -c msg",
            "    %s -s -i -c msg -v -p qox",
            "",
        });
}

// Returns nothing when it has printed the help.
std::optional<ShellListOptions> parse(i32 argc, char** argv, const char* about)
{
    const auto wanted = aaShellParseListOptions(argc, argv, false);
    if (!wanted)
        printHelp(argv[0], about);
    return wanted;
}

i32 printNode(i32 argc, char** argv)
{
    const auto wanted = parse(argc, argv, aboutNode);
    if (!wanted)
        return 0;
    const char* name = getenv("QOX_CE_NAME");
    AaShellPrint("#############################################\r\n");
    AaShellPrint("ceName: %s, ownNid: 0x%04X, masterNid: 0x%04X\r\n", name ? name : "NOT SET",
                 AaSysComGetOwnNid(), aaTagU16(aaTagMasterNid).value_or(0));
    AaShellPrint("---------------------------------------------\r\n");
    if (wanted->withProcesses)
        aaShellProcExec(wanted->verbose, wanted->processPattern, wanted->caseInsensitive,
                        wanted->withCommands, wanted->shortForm, wanted->commandPattern);
    else if (wanted->withCommands)
        aaShellHelpExec(wanted->shortForm, wanted->commandPattern, wanted->caseInsensitive);
    return 0;
}

i32 printNodes(i32 argc, char** argv)
{
    const auto wanted = parse(argc, argv, aboutNodes);
    if (!wanted)
        return 0;
    std::string line = wanted->caseInsensitive ? "node -i" : "node";
    if (wanted->withCommands)
        line.append(wanted->shortForm ? " -s -c " : " -c ")
            .append(wanted->commandPattern ? wanted->commandPattern : "");
    if (wanted->withProcesses)
        line.append(wanted->verbose ? " -v -p " : " -p ")
            .append(wanted->processPattern ? wanted->processPattern : "");
    return aaShellServerSicRouteToTarget(line.c_str(), shellAllNodes);
}
} // namespace

void AaShellServerSicInitEe()
{
    AaShellAddCommand("node", aboutNode, printNode);
    AaShellAddCommand("nodes", aboutNodes, printNodes);
    aaShellRouterSet(routingToken,
                     [](char* command, char* target) { return aaShellServerSicRouteCmd(command, target); });
}

void AaShellServerSicUninitEe()
{
    aaShellRouterClear(routingToken);
    AaShellDeleteCommand("nodes");
    AaShellDeleteCommand("node");
}
