// Each message is one datagram, without any additional data. The gateway EU sends, and UdpControl receives.
#pragma once
#include "Common/EventThread.h"
#include "Datagrams.h"
#include "Transport/Transport.h"

namespace AaSysComGw {

// The EU "AaSysComGwUdpCtrl".
class UdpControl final : public Common::SocketThread<Common::LocalSocket> {
public:
    explicit UdpControl(Receiver& receiver) : receiver_(receiver) {}

private:
    void handleSocketEvent(u32 events, const std::shared_ptr<Common::LocalSocket>& socket) override;
    int finishRound() override { return -1; }

    // Gets every datagram in the control thread, not in the EU that sends.
    Receiver& receiver_;
    // Its buffers are reused by each read, so only the control thread may use it.
    DatagramReader reader_;
};

// sockets_ and waitsAgainAt_ have no lock, so all calls that use them must come from one EU.
class CNMapGwUDPCommunication : public CNMapGwAbstractTransport {
public:
    static constexpr const char* broadcastTag = "qox.service.aasyscom.gw.allow.udp.broadcast";
    static void setBroadcast(u32 allowed); // for new sockets
    static void registerBroadcastListener();

    explicit CNMapGwUDPCommunication(Receiver& receiver) : receiver_(receiver) {}

    bool startControlProcess() override;
    // True from a successful start until a successful stop.
    bool isCtrlProcessRunning() const override { return control_ != nullptr; }
    void terminate() override;
    // On success local holds the address that was really bound, including a port chosen by the
    // kernel. The result equals connectionId, which is INVALID_FD after a failure.
    int addConnection(sockaddr_storage& local, ERetainMsgHeader retain, int& connectionId) override;
    EAaSysComGwStatus removeConnection(int connectionId) override;
    EAaSysComGwStatus removeAllConnections() override;
    u32 getNumberOfConnections() const override { return u32(sockets_.size()); }
    // The message serves only to decide whether a loss is logged; what is sent is data.
    EAaSysComGwStatus sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                               std::span<const u8> data) override;

private:
    void printNumberOfConnections() const;
    // Returns what sendto returned; if that is negative, errno tells the reason.
    ssize_t sendDatagram(const CAaSysComGwRouteEntry& route, std::span<const u8> data);

    Receiver& receiver_;
    std::unique_ptr<UdpControl> control_;
    std::map<int, std::shared_ptr<Common::LocalSocket>> sockets_;
    u64 waitsAgainAt_ = 0; // when it may wait for room in a socket again
};

} // namespace AaSysComGw
