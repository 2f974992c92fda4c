// One datagram for one message, and nothing added. The gateway EU sends; UdpControl receives.
#pragma once
#include "UdpControl.h"

namespace AaSysComGw {

class CNMapGwUDPCommunication : public CNMapGwAbstractTransport {
public:
    static constexpr const char* broadcastTag = "qox.service.aasyscom.gw.allow.udp.broadcast";
    static void setBroadcast(u32 allowed); // for the sockets to come
    static void registerBroadcastListener();

    explicit CNMapGwUDPCommunication(Receiver& receiver) : receiver_(receiver) {}

    bool startControlProcess() override;
    bool isCtrlProcessRunning() const override { return control_ != nullptr; }
    void terminate() override;
    int addConnection(sockaddr_storage& local, ERetainMsgHeader retain, int& connectionId) override;
    EAaSysComGwStatus removeConnection(int connectionId) override;
    EAaSysComGwStatus removeAllConnections() override;
    u32 getNumberOfConnections() const override { return connections_; }
    EAaSysComGwStatus sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                               std::span<const u8> data) override;

private:
    void setNumberOfConnections(u32 count);
    ssize_t sendDatagram(const CAaSysComGwRouteEntry& route, std::span<const u8> data);

    Receiver& receiver_;
    std::unique_ptr<UdpControl> control_;
    TAaProEuId controlEu_ = 0;
    u32 connections_ = 0;
    u64 waitsAgainAt_ = 0; // for room in a socket
};

} // namespace AaSysComGw
