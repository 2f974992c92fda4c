// The transports of the gateway and their settings.
#include "AaConfigTag.h"
#include "Print.h"
#include "SCTP/Communication.h"
#include "TCP/Communication.h"
#include "Transport.h"
#include "Udp/UdpTransport.h"
#include "Udpcp/UdpcpTransport.h"

namespace AaSysComGw {

namespace {

void readSetting(const char* tag, void (*set)(u32))
{
    u32 value = 0;
    if (const EAaConfigRet result = AaConfigTagGetU32(tag, &value); result != EAaConfigRet_Ok) {
        GW_DEBUG("Failed to get tag %s, error code is %d.", tag, int(result));
        return;
    }
    set(value);
    print.inf("Tag %s is set to %u.", tag, value);
}

} // namespace

// Once, when the gateway is created.
void readTransportSettings()
{
    // UDP
    readSetting(CNMapGwUDPCommunication::broadcastTag, CNMapGwUDPCommunication::setBroadcast);
    CNMapGwUDPCommunication::registerBroadcastListener();

    // UDPCP
    for (const auto& [tag, set] : CNMapGwUDPCPCommunication::settings())
        readSetting(tag, set);

    // SCTP
    readSetting(Sctp::threadsAmountTag, Sctp::Communication::setControlThreadsAmount);
}

// In the gateway EU, at its start. A protocol without transport refuses its routes with TransportError.
std::unique_ptr<CNMapGwAbstractTransport> createTransport(EAaSysComGwProtocol protocol, Receiver& receiver)
{
    switch (protocol) {
    case EAaSysComGwProtocol_UDP:
        return std::make_unique<CNMapGwUDPCommunication>(receiver);

    case EAaSysComGwProtocol_UDPCP:
        return std::make_unique<CNMapGwUDPCPCommunication>(receiver);

    case EAaSysComGwProtocol_TCP:
        return std::make_unique<Tcp::Communication>(receiver);

    case EAaSysComGwProtocol_SCTP:
        return std::make_unique<Sctp::Communication>(receiver);

    default:
        return nullptr;
    }
}

} // namespace AaSysComGw
