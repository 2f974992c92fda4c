// The transports of the gateway and their settings.
#include "AaConfigTag.h"
#include "AaSysComGwProtocol.h"
#include "Common/Statistics.h"
#include "Print.h"
#include "Sctp/Communication.h"
#include "Tcp/Communication.h"
#include "Transport.h"
#include "Udp/UdpTransport.h"
#include "Udpcp/UdpcpTransport.h"

namespace AaSysComGw {

namespace {

// All transports get the same function signature this way, so the table below can hold a plain
// pointer for each; the returned pointer converts to the base class.
template <class Transport>
std::unique_ptr<CNMapGwAbstractTransport> make(Receiver& receiver)
{
    return std::make_unique<Transport>(receiver);
}

// The protocol's number is the index into this table, so the rows must stand in the order of the
// enum; the assertions below check only the number of rows and their contents. UDPCP names UDP as
// its port space because it runs on UDP ports.
constexpr Protocol protocols[] = {
    {"UNKNOWN", 'X', EAaSysComGwProtocol_Unknown, {}, nullptr},
    {"UDP", 'U', EAaSysComGwProtocol_UDP, EAaSysComGwCount::ReceivedUdp, make<CNMapGwUDPCommunication>},
    {"UDPCP", 'X', EAaSysComGwProtocol_UDP, EAaSysComGwCount::ReceivedUdpcp, make<CNMapGwUDPCPCommunication>},
    {"TCP", 'T', EAaSysComGwProtocol_TCP, {}, make<Tcp::Communication>},
    {"SCTP", 'S', EAaSysComGwProtocol_SCTP, EAaSysComGwCount::ReceivedSctp, make<Sctp::Communication>}};
static_assert(std::size(protocols) == EAaSysComGwProtocol_Last, "each protocol has its line");
// The check starts at the second row, because the first one stands for an unknown protocol and has
// no port space and no create function.
static_assert(std::all_of(std::begin(protocols) + 1, std::end(protocols),
                          [](const Protocol& each) { return each.letter && each.portSpace && each.create; }),
              "and that is whole");

void readSetting(const char* tag, void (*set)(u32))
{
    // If the tag cannot be read, the setter is not called and the setting keeps the value it had.
    u32 value = 0;
    if (const EAaConfigRet result = AaConfigTagGetU32(tag, &value); result != EAaConfigRet_Ok) {
        print.in(__func__).dbg("Failed to get tag %s, error code is %d.", tag, int(result));
        return;
    }
    set(value);
    print.inf("Tag %s is set to %u.", tag, value);
}

} // namespace

const Protocol& protocolOf(u32 protocol)
{
    // A number beyond the table selects the first row, so the reference is valid for any input:
    // with five rows, 4 gives SCTP and 5 gives UNKNOWN.
    return protocols[protocol < std::size(protocols) ? protocol : EAaSysComGwProtocol_Unknown];
}

// Called once, when the gateway is created.
void readTransportSettings()
{
    // UDP
    readSetting(CNMapGwUDPCommunication::broadcastTag, CNMapGwUDPCommunication::setBroadcast);
    // The line above reads the tag once; this listener takes over later changes.
    CNMapGwUDPCommunication::registerBroadcastListener();

    // UDPCP
    for (const auto& [tag, set] : CNMapGwUDPCPCommunication::settings())
        readSetting(tag, set);

    // SCTP
    readSetting(Sctp::threadsAmountTag, Sctp::Communication::setControlThreadsAmount);
}

// Returns NULL if the protocol has no transport. Its routes are then refused with TransportError.
std::unique_ptr<CNMapGwAbstractTransport> createTransport(EAaSysComGwProtocol protocol, Receiver& receiver)
{
    const auto create = protocolOf(protocol).create;
    return create ? create(receiver) : nullptr;
}

} // namespace AaSysComGw
