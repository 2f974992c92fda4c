// Converts the data that a transport has received into SysCom messages, in the transport's thread.
#pragma once
#include "RouteTable.h"
#include "Transport/Transport.h"

namespace AaSysComGw {

class Incoming final : public Receiver {
public:
    Incoming(const RouteTable& table, TAaSysComSicad own) : table_(table), own_(own) {}

    EAaSysComGwStatus routeIncomingMsg(const Indication& indication) override;
    std::shared_ptr<const CAaSysComGwRouteEntry> findRoute(EAaSysComGwProtocol protocol, int connectionId,
                                                           const sockaddr_storage& peer) const override
    {
        return table_.findLocal(protocol, connectionId, peer);
    }
    void handleUDPCPDeliveryErrorInd(const Indication& lost) override;

private:
    EAaSysComGwStatus route(const Indication& indication) const;
    bool wouldGoBack(const CAaSysComGwRouteEntry& route, std::span<const u8> data) const;
    EAaSysComGwStatus handleDefaultRouteMessages(const Indication& indication) const;

    const RouteTable& table_;
    const TAaSysComSicad own_;
};

// Records the message as dropped, notifies the error subscribers and destroys it.
void reportUndelivered(AaMessage message, EAaSysComGwStatus status);

} // namespace AaSysComGw
