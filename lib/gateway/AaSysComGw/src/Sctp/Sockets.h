// Creates the transport's sockets and sets their options. Failures are printed.
#pragma once
#include "AaDescriptor.h"
#include "AaSysComGwUtils.h"
#include "Config.h"
#include <netinet/sctp.h>

namespace AaSysComGw::Sctp {

// Returns a listening one-to-many socket, and writes the bound address to local.
AaDescriptor createAndBindSocket(sockaddr_storage& local, const Config& config);
// Options may fail. SCTP_FUTURE_ASSOC: for all associations that will begin on a listening socket.
void socketUpdateOptions(int csd, sctp_assoc_t assocId, const Config& config);

// True: the socket may be used.
bool increaseBufferSize(int sd, int option, int size);
bool socketSetDscp(int sd, unsigned dscp);

} // namespace AaSysComGw::Sctp
