// The transports, and who uses which local socket: it opens with its first route and closes after its last.
// For the gateway EU.
#pragma once
#include "Transport.h"

namespace AaSysComGw {

class CNMapGwTPHandler {
public:
    explicit CNMapGwTPHandler(Receiver& receiver);

    // NULL for a protocol that has none; there is one for every route.
    CNMapGwAbstractTransport* getTransport(EAaSysComGwProtocol protocol) const
    {
        return protocol < transports_.size() ? transports_[protocol].get() : nullptr;
    }

    // One user more; local becomes the bound address.
    EAaSysComGwStatus add(sockaddr_storage& local, int& socket, EAaSysComGwProtocol protocol,
                          ERetainMsgHeader retain, int& connectionId);
    // One less, unless it fails.
    EAaSysComGwStatus remove(const sockaddr_storage& local, EAaSysComGwProtocol protocol);
    EAaSysComGwStatus removeAll();
    void terminate();

private:
    struct SAaSysComGwTransportMappingData {
        EAaSysComGwProtocol protocol;
        int connectionId;
        int socket;
        u32 users;
    };

    EAaSysComGwStatus createNewTransport(sockaddr_storage& local, int& socket, EAaSysComGwProtocol protocol,
                                         ERetainMsgHeader retain, int& connectionId);

    std::array<std::unique_ptr<CNMapGwAbstractTransport>, EAaSysComGwProtocol_Last> transports_;
    std::map<SInSocketKey, SAaSysComGwTransportMappingData> sockets_; // by the bound address
};

} // namespace AaSysComGw
