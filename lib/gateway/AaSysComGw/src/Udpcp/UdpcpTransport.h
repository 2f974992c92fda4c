// The gateway as a client of UDPCP: one instance (Task.h), and a listening socket for each local endpoint.
#pragma once
#include "Task.h"
#include "Transport/Transport.h"

namespace AaSysComGw {

class CNMapGwUDPCPCommunication : public CNMapGwAbstractTransport {
public:
    struct Setting {
        const char* tag;
        void (*set)(u32);
    };
    // The settings are used when the first route starts the task. An R&D parameter has priority over its tag.
    static std::span<const Setting> settings();
    static UDPCP_StartParameters getUdpcpConfiguration();

    explicit CNMapGwUDPCPCommunication(Receiver& receiver);

    bool startControlProcess() override;
    bool isCtrlProcessRunning() const override { return task_ != nullptr; }
    void terminate() override;
    int addConnection(sockaddr_storage& local, ERetainMsgHeader retain, int& connectionId) override;
    EAaSysComGwStatus removeConnection(int connectionId) override;
    EAaSysComGwStatus removeAllConnections() override;
    u32 getNumberOfConnections() const override { return u32(sockets_.size()); }
    EAaSysComGwStatus sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                               std::span<const u8> data) override;
    bool subscribeForLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber) override;
    bool unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber) override;

private:
    const std::shared_ptr<Udpcp::Client> client_;
    std::shared_ptr<Udpcp::Task> task_;
    std::map<int, AaDescriptor> sockets_;
};

} // namespace AaSysComGw
