// The shell command "udslink".
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaSysComAsk.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComMsg.h"
#include "Print.h"
#include <string_view>

using namespace AaSysComLink;

namespace {

std::atomic<bool> printsToLog{false};

AaMessage getRoutesList()
{
    constexpr u32 patienceUs = 1'000'000;
    AaMessage request =
        AaMessage::create(AASYSCOM_UDSLINK_ROUTESLIST_COPY_REQ_MSG, 0,
                          aaSysComAddress(AASYSCOM_INTERNAL_CONTROL_CPID, AASYSCOM_NODE_LOCAL));
    if (!request) {
        udsPrint.in(__func__).wrn("Failed to create AASYSCOM_UDSLINK_ROUTESLIST_COPY_REQ_MSG message.");
        return {};
    }
    AaMessage list = aaAsk(std::move(request), patienceUs);
    if (!list)
        udsPrint.in(__func__).wrn("Failed to get AASYSCOM_UDSLINK_ROUTESLIST_COPY_RESP_MSG message.");
    return list;
}

const char* typeName(u32 type)
{
    return type == EAaSysComUdsLinkRouteType_Server   ? "Server"
           : type == EAaSysComUdsLinkRouteType_Client ? "Client"
                                                      : "N/A";
}

void printRoutes(bool toLog)
{
    const AaShellLines line(udsPrint, toLog);
    line.timestamp();
    const AaMessage list = getRoutesList();
    const u32 count = list.size() / sizeof(SAaSysComUdsLinkRoute);
    if (!count)
        return;
    if (toLog) {
        aaShellLine("Printed to the system log.");
        line("Printing SysComUdsLink Routes:");
    } else {
        constexpr const char *columns = "%-3.3s %-10.10s %-13.13s %-10.10s %-6.6s", *rule = "--------------";
        line(columns, "ID", "LSIC", "RSIC/BITS", "PeerSIC", "Type");
        line(columns, rule, rule, rule, rule, rule);
    }
    for (u32 i = 0; i < count; ++i) {
        const auto [route, id] = list.as<SAaSysComUdsLinkRoute>(i * sizeof(SAaSysComUdsLinkRoute));
        line(toLog ? "RouteId#%d LSic:0x%X RSic/Bits:0x%X/%d PeerSic:0x%X Type:%s"
                   : "%-3d 0x%08X 0x%08X/%d 0x%08X %s",
             int(id), route.localSicAddr, route.remoteSicAddr, int(route.remoteSicValidBits),
             route.peerSicAddr, typeName(route.routeType));
    }
}

void printHelp(const char* command)
{
    aaShellUsage(
        command, "QOX AaSysComUdsLink shell command",
        {"    %s [operation]", "", "    operations:", "      -t    Toggle between print to shell or SysLog",
         "      -r    Print AaSysComUdsLink routes", "      -c    Print AaSysComUdsLink routes to the shell",
         "      -s    Print AaSysComUdsLink routes to the system log", "", "Examples:", "    %s -t",
         "    %s -r", "    %s -c", "    %s -s", ""});
}

i32 AaSysComUdsLinkShellCommand(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "-h";
    if (option == "-t") {
        aaShellToggle(printsToLog);
    } else if (option == "-r" || option == "-c" || option == "-s") {
        printRoutes(option == "-r" ? printsToLog.load() : option == "-s");
    } else {
        printHelp(argv[0]);
        return option == "-h" ? 0 : -1;
    }
    return 0;
}

} // namespace

u32 AaSysComLinkAddShellCommands()
{
    return u32(AaShellAddCommand("udslink", "QOX AaSysComUdsLink info", AaSysComUdsLinkShellCommand));
}
