// The shell command "aasyscomgw".
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaSysComGw.h"
#include "AaSysComGwRouteList.h"
#include "AaSysComOwnAddress.h"
#include "Print.h"
#include <span>

using namespace AaSysComCommon;
using namespace AaSysComGw;

namespace {

using Entries = std::span<const AaSysComGwRouteInfoExt>;

std::atomic<bool> printsToLog{false};

void printToShell(const AaShellLines& line, Entries routes, Entries defaults)
{
    constexpr const char* heading =
        "%-3.3s  %-3.3s  %-10.10s  %-10.10s  %-*.*s  %-5.5s  %-*.*s  %-5.5s   %-8.8s  %-6.6s  %-6.6s";
    constexpr const char* rule = "--------------------------------------------------";
    const int local = widthOf(routes, &AaSysComGwRouteInfoExt::localIp);
    const int remote = widthOf(routes, &AaSysComGwRouteInfoExt::remoteIp);
    line(heading, "ID", "FD", "LSIC", "RSIC", local, local, "LIP", "LPORT", remote, remote, "RIP", "RPORT",
         "PROTOCOL", "RETAIN", "MSGID");
    line(heading, rule, rule, rule, rule, local, local, rule, rule, remote, remote, rule, rule, rule, rule,
         rule);
    for (const AaSysComGwRouteInfoExt& route : routes) {
        line("%-3d  %-3d  0x%08X  0x%08X  %-*s  %.5hu  %-*s  %.5hu   %-8s  %-6s  0x%04X", int(route.routeId),
             route.fd, route.localSicad, route.remoteSicad, local, route.localIp.address,
             u16(route.localIp.port), remote, route.remoteIp.address, u16(route.remoteIp.port),
             DecodeProtocol(route.protocol), retainText(route), u16(route.msgId));
        pace();
    }
    line("PORT   DESTINATION SICAD  MSGID");
    line("-----  -----------------  ------");
    for (const AaSysComGwRouteInfoExt& route : defaults) {
        line("%-5hu  0x%-15X  0x%04X", u16(route.localIp.port), route.localSicad, u16(route.msgId));
        pace();
    }
}

void printToLog(const AaShellLines& line, Entries routes, Entries defaults)
{
    aaShellLine("Printed to the system log.");
    line("Printing SysComGW Routes:");
    for (const AaSysComGwRouteInfoExt& route : routes) {
        line("RouteId#%d fd:%d LSic:0x%X RSic:0x%X LIP:<QOXMCU_65>%s</QOXMCU_65>:%hu "
             "RIP:<QOXMCU_65>%s</QOXMCU_65>:%hu %s/%s/0x%X",
             int(route.routeId), route.fd, route.localSicad, route.remoteSicad, route.localIp.address,
             u16(route.localIp.port), route.remoteIp.address, u16(route.remoteIp.port),
             DecodeProtocol(route.protocol), retainText(route), u16(route.msgId));
        pace();
    }
    line("Printing SysComGW Default Routes:");
    for (const AaSysComGwRouteInfoExt& route : defaults) {
        line("Port:%hu DestinationSic:0x%X MsgID:0x%X", u16(route.localIp.port), route.localSicad,
             u16(route.msgId));
        pace();
    }
}

void printTable(bool toLog)
{
    const AaShellLines line(routePrint, toLog);
    line.timestamp();
    const AaSysComOwnAddress own;
    void* block = nullptr;
    if (!own || GetRouteListCopy(own.sicad(), &block) != 0) {
        print.in(__func__).dbg("Invalid input parameter.");
        return;
    }
    const std::unique_ptr<void*, void (*)(void**)> owner(&block, FreeRouteListCopy);
    const auto& list = *static_cast<const AaSysComGwRouteInfoReplyExt*>(block);
    const Entries all(list.entries, list.routeCount + list.defaultRouteCount);
    (toLog ? printToLog : printToShell)(line, all.first(list.routeCount), all.last(list.defaultRouteCount));
}

i32 command(i32 argc, char** argv)
{
    const int option = AaOptions(argc, argv, ":hrcst").next();
    switch (option) {
    case 'r':
    case 'c':
    case 's':
        printTable(option == 'r' ? printsToLog.load() : option == 's');
        return 0;
    case 't':
        aaShellToggle(printsToLog);
        return 0;
    default:
        aaShellUsage(argv[0], "QOX AaSysCom GW shell command",
                     {"    %s [operation]", "",
                      "    operations:", "      -t    Toggle between print to shell or SysLog",
                      "      -r    Print AaSysComGw routes",
                      "      -c    Print AaSysComGw routes to the shell",
                      "      -s    Print AaSysComGw routes to the system log", "", "Examples:", "    %s -t",
                      "    %s -r", "    %s -c", "    %s -s", ""});
        return option == 'h' || option == -1 ? 0 : -1;
    }
}

} // namespace

i32 AaSysComGwAddShellCommands()
{
    return AaShellAddCommand("aasyscomgw", "QOX AaSysCom GW info", command);
}
