// The transport's sockets and their options. Whatever fails is printed.
#pragma once
#include "AaDescriptor.h"
#include "AaSysComGwUtils.h"
#include "Config.h"
#include <netinet/sctp.h>

namespace AaSysComGw::Sctp {

// A listening one-to-many socket; the bound address is written back.
AaDescriptor createAndBindSocket(sockaddr_storage& local, const Config& config);
// An association is used whatever of this fails. SCTP_FUTURE_ASSOC: all that begin on a listening socket.
void socketUpdateOptions(int csd, sctp_assoc_t assocId, const Config& config);

// True: the socket may be used.
bool increaseBufferSize(int sd, int option, int size);
bool socketSetDscp(int sd, unsigned dscp);

} // namespace AaSysComGw::Sctp
