// The settings of TCP routes, and sockets made by them. Tags and R&D parameters are read at each use, so a
// change holds for what is set up after it. Whatever fails is printed.
#pragma once
#include "AaDescriptor.h"
#include "AaSysComGwRecords.h"
#include "AaSysComGwUtils.h"

namespace AaSysComGw::Tcp {

using AaSysComCommon::TcpParameters;

namespace Settings {
u32 threadsAmount();
u32 reconnectDelayMs();
bool postponesConnection(); // of a client, until it has something to send
} // namespace Settings

namespace Utils {
bool updateOptions(int sd);
bool updateSupervision(int sd, const AaSysComGwRegTcpSupervisionParameters& parameters);
AaDescriptor createAndBindSocket(sockaddr_storage& local); // the bound address is written back
bool listenOnServerRoute(int sd);
} // namespace Utils

} // namespace AaSysComGw::Tcp
