#include "TransportHandler.h"
#include "AaFormat.h"
#include "AaSysComGw.h"
#include "Print.h"

namespace AaSysComGw {

using namespace Common;

namespace {

std::string socketText(const sockaddr_storage& local, EAaSysComGwProtocol protocol)
{
    const EndpointText text(local);
    return aaFormat("<QOXMCU_65>%s</QOXMCU_65>:%hu/%s", text.host, text.port, scgw_protocol_to_str(protocol));
}

} // namespace

CNMapGwTPHandler::CNMapGwTPHandler(Receiver& receiver)
{
    for (u32 protocol = 0; protocol < transports_.size(); ++protocol)
        transports_[protocol] = createTransport(EAaSysComGwProtocol(protocol), receiver);
}

EAaSysComGwStatus CNMapGwTPHandler::add(sockaddr_storage& local, int& socket, EAaSysComGwProtocol protocol,
                                        ERetainMsgHeader retain, int& connectionId)
{
    const auto found = sockets_.find({local, protocol}); // never with port 0
    if (found == sockets_.end())
        return createNewTransport(local, socket, protocol, retain, connectionId);
    SAaSysComGwTransportMappingData& entry = found->second;
    if (entry.protocol != protocol) {
        const EndpointText text(local);
        print.err("Socket <QOXMCU_65>%s</QOXMCU_65>:%hu is already used for %s - cannot add transport for %s",
                  text.host, text.port, scgw_protocol_to_str(entry.protocol), scgw_protocol_to_str(protocol));
        return EAaSysComGwStatus_SocketInUse;
    }
    print.in(__func__).dbg("Transport exists, incrementing ref count");
    ++entry.users;
    socket = entry.socket;
    connectionId = entry.connectionId;
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus CNMapGwTPHandler::createNewTransport(sockaddr_storage& local, int& socket,
                                                       EAaSysComGwProtocol protocol, ERetainMsgHeader retain,
                                                       int& connectionId)
{
    print.in(__func__).dbg("Transport does not exist, creating a new one");
    CNMapGwAbstractTransport* transport = getTransport(protocol);
    if (!transport) {
        print.err("Protocol (%d) is not supported, no handler exists", int(protocol));
        return EAaSysComGwStatus_TransportError;
    }
    if (!transport->isCtrlProcessRunning() && !transport->startControlProcess())
        return EAaSysComGwStatus_TransportError;
    socket = transport->addConnection(local, retain, connectionId);
    if (socket < 0)
        return EAaSysComGwStatus_SocketError;
    if (!sockets_.try_emplace({local, protocol}, protocol, connectionId, socket, 1u).second) {
        print.err("Failed to add transport for %s", socketText(local, protocol).c_str());
        transport->removeConnection(connectionId);
        return EAaSysComGwStatus_SocketError;
    }
    print.in(__func__).dbg("Added transport for %s", socketText(local, protocol).c_str());
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus CNMapGwTPHandler::remove(const sockaddr_storage& local, EAaSysComGwProtocol protocol)
{
    const std::string text = socketText(local, protocol);
    const auto found = sockets_.find({local, protocol});
    if (found == sockets_.end()) {
        print.err("Transport for socket %s does not exist - cannot remove transport", text.c_str());
        return EAaSysComGwStatus_TransportNotFound;
    }
    SAaSysComGwTransportMappingData& entry = found->second;
    if (entry.users > 1) {
        --entry.users;
        print.in(__func__).dbg("Transport for socket %s still has %d users - keeping it", text.c_str(),
                               int(entry.users));
        return EAaSysComGwStatus_Ok;
    }
    if (const EAaSysComGwStatus status = getTransport(entry.protocol)->removeConnection(entry.connectionId)) {
        print.err("Connection release failed - cannot remove transport for socket %s", text.c_str());
        return status;
    }
    sockets_.erase(found);
    print.in(__func__).dbg("Removed transport for socket %s", text.c_str());
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus CNMapGwTPHandler::removeAll()
{
    int failures = 0;
    bool someAreLeft = false;
    for (u32 protocol = 0; protocol < transports_.size(); ++protocol) {
        CNMapGwAbstractTransport* transport = transports_[protocol].get();
        if (!transport || !transport->isCtrlProcessRunning())
            continue;
        const char* name = scgw_protocol_to_str(protocol);
        if (const EAaSysComGwStatus status = transport->removeAllConnections()) {
            print.err("%s(): Failed to remove all %s connections! %s", __func__, name,
                      Utils::getHelpInfo(status).c_str());
            ++failures;
        }
        if (const u32 left = transport->getNumberOfConnections()) {
            print.wrn("Unexpected number of %s routes: %d", name, int(left));
            someAreLeft = true;
        }
    }
    sockets_.clear();
    if (failures)
        print.err("%s: %d transport connection releases failed", __func__, failures);
    return failures || someAreLeft ? EAaSysComGwStatus_TransportError : EAaSysComGwStatus_Ok;
}

void CNMapGwTPHandler::terminate()
{
    for (const auto& transport : transports_)
        if (transport)
            transport->terminate();
}

} // namespace AaSysComGw
