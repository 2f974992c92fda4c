// The settings of TCP routes, and sockets with these settings. Tags and R&D parameters are read at each use,
// so a change applies to new connections. Failures are printed.
#pragma once
#include "AaDescriptor.h"
#include "AaSysComGwRecords.h"
#include "AaSysComGwUtils.h"

namespace AaSysComGw::Tcp {

using AaSysComCommon::TcpParameters;

namespace Settings {
u32 threadsAmount();
u32 reconnectDelayMs();
bool postponesConnection(); // a client only connects when it has something to send
} // namespace Settings

namespace Utils {
bool updateOptions(int sd);
bool updateSupervision(int sd, const AaSysComGwRegTcpSupervisionParameters& parameters);
AaDescriptor createAndBindSocket(sockaddr_storage& local); // writes the bound address to local
bool listenOnServerRoute(int sd);
} // namespace Utils

} // namespace AaSysComGw::Tcp
