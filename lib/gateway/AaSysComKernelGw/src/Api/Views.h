// The output of the shell command and the snapshot's file: the gateway's routes and the kernel's tables.
#pragma once
#include "AaSysComGwMessages.h"
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace AaSysComKernelGw {

using RouteInfos = std::vector<AaSysComGwRouteInfoExt>;
using LineWriter = std::function<void(const std::string&)>; // lines have no newline

// Gets the routes from the control thread.
std::optional<RouteInfos> getRouteListCopy();
void writeRouteTable(const RouteInfos& routes, const LineWriter& write);

constexpr const char* kernelTables[] = {"syscom", "syscom_gw", "syscom_route"};
std::string commandOf(const char* table); // the command that shows the table; printed as its title
bool writeKernelTable(const char* table, const LineWriter& write);

} // namespace AaSysComKernelGw
