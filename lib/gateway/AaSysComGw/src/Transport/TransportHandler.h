// The transports and their local sockets. A socket is opened for its first route and closed after its last
// one. Only for the gateway EU.
#pragma once
#include "Transport.h"

namespace AaSysComGw {

class CNMapGwTPHandler {
public:
    explicit CNMapGwTPHandler(Receiver& receiver);

    // NULL if the protocol has no transport. Every existing route has one.
    CNMapGwAbstractTransport* getTransport(EAaSysComGwProtocol protocol) const
    {
        return protocol < transports_.size() ? transports_[protocol].get() : nullptr;
    }

    // Adds a user of the socket, and writes the bound address to local.
    EAaSysComGwStatus add(sockaddr_storage& local, int& socket, EAaSysComGwProtocol protocol,
                          ERetainMsgHeader retain, int& connectionId);
    // Removes a user, unless it fails.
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
