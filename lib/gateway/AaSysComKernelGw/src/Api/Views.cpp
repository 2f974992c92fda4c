#include "Views.h"
#include "AaDescriptor.h"
#include "AaFormat.h"
#include "AaSysComAsk.h"
#include "AaSysComGw.h"
#include "AaSysComGwRouteList.h"
#include "Common/Requests.h"
#include "Print.h"
#include "SysComNet.h"
#include <sstream>

namespace AaSysComKernelGw {

using namespace AaSysComCommon;

std::optional<RouteInfos> getRouteListCopy()
{
    const AaAsker asker;
    RouteList list;
    const AaSysComGwRouteInfoReq request{listCookie, 1};
    const std::string complaint =
        !asker ? "Cannot register cpid."
        : !asker.send(AaMessage::with(AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, request, controlThreadSicad))
            ? "Could not allocate memory for route info message."
            : list.collect();
    if (!complaint.empty()) {
        print.in(__func__).wrn("%s", complaint.c_str());
        return std::nullopt;
    }
    print.in(__func__).dbg("Route list finished, %u frames, %u bytes, %d errors.", list.frames,
                           u32(sizeof list.head + list.entries.size() * sizeof list.head.entries), 0);
    return std::move(list.entries);
}

void writeRouteTable(const RouteInfos& routes, const LineWriter& write)
{
    constexpr const char* heading =
        "%-10.10s  %-10.10s  %-10.10s  %-*.*s  %-5.5s  %-*.*s  %-5.5s  %-8.8s  %-6.6s  %-6.6s";
    constexpr const char* rule = "-------------------------------------------------------";
    const int local = widthOf(routes, &AaSysComGwRouteInfoExt::localIp);
    const int remote = widthOf(routes, &AaSysComGwRouteInfoExt::remoteIp);
    write(aaFormat(heading, "ID", "LSIC", "RSIC", local, local, "LIP", "LPORT", remote, remote, "RIP",
                   "RPORT", "PROTOCOL", "RETAIN", "MSGID"));
    write(aaFormat(heading, rule, rule, rule, local, local, rule, rule, remote, remote, rule, rule, rule,
                   rule, rule));
    for (const AaSysComGwRouteInfoExt& route : routes) {
        write(aaFormat("%#-8X  %#08X  %#08X  %-*s  %-5hu  %-*s  %-5hu  %-8s  %-6s  %#04X", route.routeId,
                       route.localSicad, route.remoteSicad, local, route.localIp.address,
                       u16(route.localIp.port), remote, route.remoteIp.address, u16(route.remoteIp.port),
                       DecodeProtocol(route.protocol), retainText(route), route.msgId));
        pace();
    }
    write("");
}

std::string commandOf(const char* table)
{
    return aaFormat("cat /proc/net/%s", table);
}

bool writeKernelTable(const char* table, const LineWriter& write)
{
    const AaDescriptor file(SysComNetOpenTable(table));
    if (!file) {
        print.in(__func__).wrn("failed to open, errno=%d (%s)!", errno, strerror(errno));
        return false;
    }
    std::stringstream text;
    char block[4096];
    for (ssize_t size; (size = read(file.get(), block, sizeof block)) > 0;)
        text.write(block, size);
    write(commandOf(table));
    for (std::string line; std::getline(text, line);)
        write(line);
    return true;
}

} // namespace AaSysComKernelGw
