// The shell command "aasyscomkernelgw".
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaSysComGw.h"
#include "AaSysComGwRouteList.h"
#include "AaSysComKernelGw.h"
#include "Print.h"
#include "Views.h"

using namespace AaSysComKernelGw;

namespace {

std::atomic<bool> printsToLog{false};

void logRoutes(const RouteInfos& routes)
{
    aaShellLine("Printed to the system log.");
    print.inf("Printing SysComKernelGw Routes:");
    for (const AaSysComGwRouteInfoExt& route : routes) {
        print.inf("RouteId:%#X LSic:%#X RSic:%#X LIP:<QOXMCU_65>%s</QOXMCU_65>:%hu "
                  "RIP:<QOXMCU_65>%s</QOXMCU_65>:%hu %s/%s/%#X",
                  route.routeId, route.localSicad, route.remoteSicad, route.localIp.address,
                  u16(route.localIp.port), route.remoteIp.address, u16(route.remoteIp.port),
                  DecodeProtocol(route.protocol), AaSysComCommon::retainText(route), route.msgId);
        AaSysComCommon::pace();
    }
}

void printSocketInfo(bool toLog)
{
    const AaShellLines lines(print, toLog);
    const LineWriter write = [&](const std::string& line) { lines("%s", line.c_str()); };
    if (const auto routes = getRouteListCopy(); !routes)
        print.in(__func__).wrn("failed to get route list!");
    else if (toLog)
        logRoutes(*routes);
    else
        writeRouteTable(*routes, write);
    for (const char* table : kernelTables)
        if (writeKernelTable(table, write) && !toLog)
            aaShellLine();
}

void togglePrintMode()
{
    constexpr AaFeaturePrint shellPrint{aaRadKey("AaShell")};
    const bool toLog = printsToLog = !printsToLog;
    aaShellLine(toLog ? "Printouts will be redirected to SysLog."
                      : "Printouts will be redirected to console.");
    if (toLog)
        shellPrint.inf("Printouts will b redirected to SysLog.");
}

void printHelp(const char* command)
{
    aaShellUsage(
        command, "QOX AaSysComKernel GW shell command",
        {"    %s [operation] [type] [name]",
         "    operations:", "      -t    Toggle between print to shell or SysLog",
         "      -r    Print AaSysComKernelGw routes and syscom sockets from both QOX and VYR point of view",
         "      -c    Print AaSysComKernelGw info to the shell",
         "      -s    Print AaSysComKernelGw info to the system log", "", "Examples:", "    %s -t",
         "    %s -r", "    %s -c", "    %s -s", ""});
}

i32 AaSysComKernelGwShellMain(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "-h";
    if (option == "-r" || option == "-c" || option == "-s") {
        printSocketInfo(option == "-r" ? printsToLog.load() : option == "-s");
    } else if (option == "-t") {
        togglePrintMode();
    } else {
        printHelp(argv[0]);
        return option == "-h" ? 0 : -1;
    }
    return 0;
}

} // namespace

i32 AaSysComKernelGwAddShellCommands()
{
    return AaShellAddCommand("aasyscomkernelgw", "QOX AaSysComKernel GW info", AaSysComKernelGwShellMain);
}
