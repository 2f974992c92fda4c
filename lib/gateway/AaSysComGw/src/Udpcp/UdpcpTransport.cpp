#include "UdpcpTransport.h"
#include "AaSysComInternal.h"
#include "Common/EventThread.h"
#include "Common/Statistics.h"
#include "Print.h"

namespace AaSysComGw {

using namespace Common;

namespace {

class GatewayClient : public Udpcp::Client {
public:
    explicit GatewayClient(Receiver& receiver) : receiver_(receiver) {}

    // Always acknowledges, because a message that the gateway refuses would be refused again.
    bool deliver(const Udpcp::Letter& letter) override
    {
        receiver_.routeIncomingMsg(indicationOf(letter));
        return true;
    }
    void reportUndelivered(const Udpcp::Letter& letter) override
    {
        receiver_.handleUDPCPDeliveryErrorInd(indicationOf(letter));
    }

private:
    static Indication indicationOf(const Udpcp::Letter& letter)
    {
        return {EAaSysComGwProtocol_UDPCP, letter.socket, letter.peer, letter.data};
    }

    Receiver& receiver_;
};

} // namespace

CNMapGwUDPCPCommunication::CNMapGwUDPCPCommunication(Receiver& receiver)
    : client_(std::make_shared<GatewayClient>(receiver))
{
}

bool CNMapGwUDPCPCommunication::startControlProcess()
{
    constexpr u32 priority = 6;
    const UDPCP_StartParameters p = getUdpcpConfiguration();
    print.inf("UDPCP start params: %d %d %d %d %d %d %d %d %d %d %d", p.resendTimeout, p.resendRetries, p.mtu,
              p.discardTimeout, p.reserved1, p.sendDelay, p.reserved2, p.taskScheduler, p.ackMode, p.crcInUse,
              p.packetsPriority);
    task_ = Udpcp::Task::create(priority, priority, &p);
    if (!task_)
        print.err("UDPCP task creation failed, UDPCP connections will not work!");
    return isCtrlProcessRunning();
}

void CNMapGwUDPCPCommunication::terminate()
{
    if (!task_)
        return print.inf("UDPCP thread is not running.");
    std::exchange(task_, nullptr)->terminate().wait();
}

int CNMapGwUDPCPCommunication::addConnection(sockaddr_storage& local, ERetainMsgHeader, int& connectionId)
{
    constexpr std::chrono::seconds patience{2}; // longer than a failing thread start takes
    connectionId = Utils::INVALID_FD;
    sockaddr_storage bound = local;
    AaDescriptor socket(UDPCP_createAndBindSocket(asSockaddr(bound)));
    if (!socket) {
        print.err("%s: Failed to create and bind UDPCP socket for address <QOXMCU_65>%s</QOXMCU_65>",
                  __func__, EndpointText(local).host);
        return connectionId;
    }
    if (!isDone(task_->addSocket(socket.get(), local.ss_family, client_), patience)) {
        print.err("%s: Socket registration fail - closing socket #%d for address <QOXMCU_65>%s</QOXMCU_65>",
                  __func__, socket.get(), EndpointText(local).host);
        return connectionId;
    }
    local = bound;
    connectionId = socket.get();
    sockets_[connectionId] = std::move(socket);
    return connectionId;
}

EAaSysComGwStatus CNMapGwUDPCPCommunication::removeConnection(int connectionId)
{
    if (!task_->removeSocket(connectionId)) {
        print.in(__func__).dbg(
            "Transport releasing failed, UDPCP_removeListeningSocket() returned invalid status");
        return EAaSysComGwStatus_TransportError;
    }
    print.in(__func__).dbg("Closing socket #%d", connectionId);
    sockets_.erase(connectionId);
    return EAaSysComGwStatus_Ok;
}

// This is not repeated after a failure, so the task itself closes the sockets, even if this takes long.
EAaSysComGwStatus CNMapGwUDPCPCommunication::removeAllConnections()
{
    task_->changeSubscribers({UDPCP_LinkEvents_UnsubscribeAll});
    bool all = true;
    for (auto& [number, socket] : std::exchange(sockets_, {}))
        all &= task_->removeSocket(number, std::move(socket));
    return all ? EAaSysComGwStatus_Ok : EAaSysComGwStatus_TransportError;
}

EAaSysComGwStatus CNMapGwUDPCPCommunication::sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                                                      std::span<const u8> data)
{
    const u16 flags = Udpcp::Flag::data | (AaSysComMsgGetMtm(message.get()) ? Udpcp::Flag::noAck : 0);
    CNMapGwStatistics::instance().increment(EAaSysComGwCount::SentUdpcp);
    task_->send({{route.connectionId, route.remoteIp, flags, data},
                 Udpcp::Buffer(message.release(), {.isSysComMessage = true})});
    return EAaSysComGwStatus_Ok;
}

bool CNMapGwUDPCPCommunication::subscribeForLinkEvents(const CAaSysComGwRouteEntry& route,
                                                       TAaSysComSicad subscriber)
{
    task_->changeSubscribers(
        {UDPCP_LinkEvents_Subscribe, route.remoteIp, {route.routeId, subscriber}, route.connectionId});
    return true;
}

bool CNMapGwUDPCPCommunication::unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route,
                                                          TAaSysComSicad subscriber)
{
    task_->changeSubscribers(
        {UDPCP_LinkEvents_Unsubscribe, route.remoteIp, {route.routeId, subscriber}, route.connectionId});
    return true;
}

} // namespace AaSysComGw
