/*
 * Keeps a table of local sockets by unique id and turns calls about routes into work for the
 * control thread and the executor threads. A socket enters the table unused, and its first route
 * makes it a client or a listener; it never changes back, and only its removal ends that. Most
 * calls that need control_ use it without a check, so startControlProcess() must have succeeded
 * first. The table has no lock, so one thread must make all the calls. Closing is requested from
 * the other threads and waited for only for a limited time, after which the entry is gone here all
 * the same.
 */
#include "Communication.h"
#include "AaSysComInternal.h"
#include "Common/UniqueId.h"

namespace AaSysComGw::Tcp {

using namespace AaSysComCommon;

namespace {

// The caller passes its own name, because __func__ in here would print this helper's.
void printAdded(const char* function, const sockaddr_storage* remote, const char* what, int sd, int uniqueId,
                const TcpParameters& parameters)
{
    const auto& [route, keepAlive] = parameters;
    tcpPrint.in(function, remote)
        .inf("Successfully %s, sd=%d, uniqueId=%d, routeType=%d, msgSizePos=%u, msgSizeLen=%u, "
             "msgSizeFor=%u, validation=%d, keepAliveCnt=%u, keepIdle=%u, keepIntvl=%u.",
             what, sd, uniqueId, int(route.routeType), route.msgSizePos, route.msgSizeLen,
             route.msgSizeFormat, int(route.clientValidation), keepAlive.keepAliveCnt, keepAlive.keepIdle,
             keepAlive.keepIntvl);
}

// A null remote means a default route, which has no single peer; it also selects the function name
// in the log.
void printSharedSocket(const sockaddr_storage* remote, int sd, int uniqueId)
{
    const char* function = remote ? "handleAddPeer" : "handleAddDef";
    tcpPrint.in(function, remote).inf("Peer data already existing, psd=%d uniqueId=%d.", sd, uniqueId);
    tcpPrint.in(function, remote).inf("Remote peers already existing, psd=%d uniqueId=%d.", sd, uniqueId);
}

// Returns true if all were closed in time.
bool closeAll(const std::vector<Peer>& peers)
{
    // Request every closing before waiting for one, so that the executors can work on them at the
    // same time.
    std::vector<std::future<void>> closings;
    for (const Peer& peer : peers)
        closings.push_back(peer->executor.close(peer));
    // One deadline for the whole list: three slow peers cost at most one patience together, not
    // three. all_of stops at the first late one, and by then the deadline has passed for the
    // others too.
    const auto deadline = std::chrono::steady_clock::now() + patience;
    return std::ranges::all_of(closings, [&](const auto& closing) {
        return closing.wait_until(deadline) == std::future_status::ready;
    });
}

} // namespace

bool Communication::startControlProcess()
{
    auto control = std::make_unique<ControlThread>();
    // The control thread starts only if all executors did. Zero means success, so a failure of the
    // executors is turned into an error code here.
    const u32 result =
        control->startExecutorThreads(receiver_) ? control->start(control->name) : u32(EAaProEuRetVal_Error);
    if (result) {
        tcpPrint.err("%s(): Failed to create TCP control thread, name=%s, retVal=%d!", __func__,
                     control->name, int(result));
        // If the executors cannot be stopped, the object is given up without being destroyed,
        // because a thread that still runs may use it.
        if (!control->stopExecutorThreads())
            (void)control.release();
        return false;
    }
    tcpPrint.inf("%s(): Successfully created TCP control thread, name=%s, euId=0x%X.", __func__,
                 control->name, u32(control->euId()));
    // Stored only after both starts succeeded, so isCtrlProcessRunning() does not report a
    // half-started transport.
    control_ = std::move(control);
    return true;
}

void Communication::terminate()
{
    if (!control_)
        return tcpPrint.in(__func__).inf("TCP control thread is not running.");
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_Shutdown");
    tcpPrint.in(__func__).inf("Successfully triggered shutdown of control thread.");
    // The control thread stops before the executors to which it gives work. If either stop fails,
    // control_ is kept, isCtrlProcessRunning() stays true and a later call tries again. Once
    // control_ is reset, removeConnection() may not be called for a known id, so sockets have to
    // be removed before this.
    if (control_->stop() && control_->stopExecutorThreads())
        control_.reset();
}

int Communication::addConnection(sockaddr_storage& local, ERetainMsgHeader, int& uniqueId)
{
    AaDescriptor socket = Utils::createAndBindSocket(local);
    // Read now, because the descriptor is moved into the table below and the number is still
    // needed for the log and the result.
    const int sd = socket.get();
    // On failure both the result and uniqueId are INVALID_FD, and the table is unchanged.
    if (!socket)
        return uniqueId = Common::Utils::INVALID_FD;
    do
        uniqueId = Common::UniqueId::getInstance().getId();
    while (sockets_.contains(uniqueId)); // accepted connections use ids too, so old ids come again
    // Client and listener stay null here. makeClient() or serve() later moves the descriptor out
    // of unused, and that is how the other methods see that the socket has been taken.
    sockets_[uniqueId] = {local, std::move(socket)};
    tcpPrint.in(__func__, &local).inf("Successfully added connection, sd=%d uniqueId=%d.", sd, uniqueId);
    return sd;
}

// Never fails. What the threads have not finished in time, they finish later.
EAaSysComGwStatus Communication::removeConnection(int uniqueId)
{
    constexpr u32 removalStatusId = 0x1455; // printed as the message that did not come
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_RemSocket");
    // Taking the entry out first means that find() no longer returns it while the threads are
    // still closing. The node keeps the client or listener alive until this method returns. An
    // unknown id counts as already removed.
    const auto removed = sockets_.extract(uniqueId);
    if (!removed)
        return EAaSysComGwStatus_Ok;
    // Ids are given out again, so a subscription left under this one would later apply to a
    // different socket.
    control_->subscribers.ofDefaultRoutes.remove(uniqueId);
    bool inTime = true;
    if (const auto& listener = removed.mapped().listener) {
        // Close the listener before its children are collected. In the other order, a peer
        // accepted in between would be missed by removeAll().
        inTime = control_->close(listener).wait_for(patience) == std::future_status::ready;
        const std::vector<Peer> children = listener->removeAll();
        if (children.empty())
            tcpPrint.in(__func__).inf("No peers connected, parent uniqueId=%d.", uniqueId);
        // With &= closeAll() runs even if the listener was late; && would skip it and leave the
        // children open. The longest wait is therefore two patiences, one for the listener and one
        // for all children together.
        inTime &= closeAll(children);
    } else if (const Peer& client = removed.mapped().client) {
        inTime = closeAll({client});
    }
    if (inTime)
        tcpPrint.in(__func__).inf("Successfully removed connection, uniqueId=%d.", uniqueId);
    else
        tcpPrint.in(__func__).wrn("Failed to receive status, uniqueId=%d, timeout=%ld ms, msgId=0x%x.",
                                  uniqueId, long(std::chrono::milliseconds(patience).count()),
                                  removalStatusId);
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Communication::removeAllConnections()
{
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_RemAll");
    // removeConnection() drops only the subscribers of default routes, so those of ordinary routes
    // are cleared here.
    control_->subscribers.ofRoutes.removeAll();
    // Each round takes one entry out even if its closing is late, so the loop ends. The waits add
    // up from socket to socket. The key is passed by value and stays valid after its entry is
    // gone.
    while (!sockets_.empty())
        removeConnection(sockets_.begin()->first);
    tcpPrint.in(__func__).inf("Successfully removed all connections.");
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Communication::validateRequestParameters(EAaSysComGwProtocol protocol,
                                                           ERetainMsgHeader retain,
                                                           const AaSysComGwRegTcpParameters& parameters)
{
    // The names are bound by position, so they depend on the order of the members in
    // AaSysComGwRegTcpParameters. The first check that fails decides which warning is printed.
    const auto [type, position, length, format, validation] = parameters;
    if (protocol != EAaSysComGwProtocol_TCP) {
        tcpPrint.wrn("%s(): Invalid protocol %d. Shall be TCP.", __func__, int(protocol));
    } else if (!isServerRouteType(type) && type != EAaSysComGwTcpType_Client) {
        tcpPrint.wrn("%s(): Invalid TCP route type %d. Shall be server or client.", __func__, int(type));
    } else if (retain == ERetainMsgHeader_Yes &&
               (position != headerSizePos || length != headerSizeLen || format != msgSizeBigEndian)) {
        // With a retained header, the size field must be the header's own, so one differing value
        // out of the three is enough to refuse.
        tcpPrint.wrn("%s(): Invalid additional parameters for retained header, message size(position=%u, "
                     "length=%u, format=%u). Shall match syscom header (position=%d, length=%u, format=%u).",
                     __func__, position, length, format, int(headerSizePos), headerSizeLen, msgSizeBigEndian);
    } else if (position != AASYSCOM_GW_TCP_TRANSPARENT && length != sizeof(u8) && length != sizeof(u16) &&
               length != sizeof(u32)) {
        // Without a retained header, a length of 3 is refused here but passes if the position is
        // AASYSCOM_GW_TCP_TRANSPARENT, as no size is then read from the stream.
        tcpPrint.wrn("%s(): Invalid message size length %u.", __func__, length);
    } else if (format > msgSizeLittleEndian) {
        // The check relies on msgSizeLittleEndian being the highest valid format. It also applies
        // to transparent routes.
        tcpPrint.wrn("%s(): Invalid message size format %u.", __func__, format);
    } else if (validation > EClientValidation_IpOnly) {
        tcpPrint.wrn("%s(): Invalid client validation value %u.", __func__, u32(validation));
    } else {
        tcpPrint.in(__func__).dbg("Successfully validated route parameters.");
        return EAaSysComGwStatus_Ok;
    }
    return EAaSysComGwStatus_InvalidParameter;
}

// Returns null for an unknown id. The pointer stays valid while other sockets are added or
// removed, because a map does not move its entries, but not after removal of its own.
Communication::RouteSocket* Communication::find(int uniqueId)
{
    const auto found = sockets_.find(uniqueId);
    return found == sockets_.end() ? nullptr : &found->second;
}

bool Communication::makeClient(int uniqueId, const sockaddr_storage& remote, const TcpParameters& parameters)
{
    RouteSocket* socket = find(uniqueId);
    // Adding the same remote again succeeds and changes nothing: the new parameters are not
    // applied to the existing connection.
    if (socket && socket->client && Common::Utils::compareIpAndPort(&socket->client->remote, &remote))
        return true;
    // unused is empty if the socket already listens or is the client of another remote. One socket
    // can connect to one peer only.
    if (!socket || !socket->unused) {
        tcpPrint.in(__func__, &remote)
            .wrn("The local socket serves other peers and cannot connect, uniqueId=%d.", uniqueId);
        return false;
    }
    // A refusal here leaves the descriptor in unused, so the socket can still be given to another
    // route.
    if (!Utils::updateSupervision(socket->unused.get(), parameters.supervision))
        return false;
    // A client is its own parent, hence the id twice: link events are reported under the parent's
    // id, which must be the one the route knows. The empty listener pointer makes the executor
    // skip forget() when the connection is lost.
    socket->client = std::make_shared<PeerData>(
        Common::PeerState{PeerData::lifeTimeMs}, uniqueId, uniqueId, remote, parameters,
        control_->getNextExecutor(), std::weak_ptr<Listener>(), std::move(socket->unused), socket->local);
    // Set before adopt(), because afterwards the executor's thread works with the peer and changes
    // this flag itself.
    socket->client->isPostponed = Settings::postponesConnection();
    socket->client->executor.adopt(socket->client);
    return true;
}

// Calls allow() before a new listener is watched. Otherwise, a quick peer would be refused because its route
// is not there yet.
bool Communication::serve(int uniqueId, const TcpParameters& parameters,
                          const std::function<void(Listener&)>& allow)
{
    RouteSocket* socket = find(uniqueId);
    if (!socket || socket->client) {
        tcpPrint.in(__func__).wrn("The local socket is a client's and cannot listen, uniqueId=%d.", uniqueId);
        return false;
    }
    // False for the second and later routes on a socket. These skip listen() and the handover to
    // the control thread, and only check the supervision values and call allow().
    const bool isNew = !socket->listener;
    const int sd = isNew ? socket->unused.get() : socket->listener->sd;
    // Refuse keep-alive values here if every accepted socket would refuse them.
    if (!Utils::updateSupervision(sd, parameters.supervision) || (isNew && !Utils::listenOnServerRoute(sd)))
        return false;
    // sd was read above because this moves the descriptor away. The route type of the first route
    // is the one that the Listener is built with.
    if (isNew)
        socket->listener =
            std::make_shared<Listener>(uniqueId, std::move(socket->unused), parameters.route.routeType);
    allow(*socket->listener);
    return !isNew || Common::isDone(control_->add(socket->listener));
}

EAaSysComGwStatus Communication::addClient(const CAaSysComGwRouteEntry& route)
{
    tcpPrint.in(__func__, &route.remoteIp).dbg("CONTROL ControlAction_AddPeer");
    // Must be asked before the socket is used below, since that empties unused and even a first
    // route would then look shared. It only affects the log.
    if (const RouteSocket* socket = find(route.connectionId); socket && !socket->unused)
        printSharedSocket(&route.remoteIp, route.socket, route.connectionId);
    const TcpParameters parameters = route.tcpParameters();
    // For a server route type nothing connects from here: the remote is entered as a peer that the
    // listener may accept. The lambda runs before serve() returns, so capturing by reference is
    // sound.
    const bool added = isServerRouteType(parameters.route.routeType)
                           ? serve(route.connectionId, parameters,
                                   [&](Listener& listener) { listener.addRoute(route.remoteIp, parameters); })
                           : makeClient(route.connectionId, route.remoteIp, parameters);
    if (!added)
        return EAaSysComGwStatus_TransportError;
    printAdded(__func__, &route.remoteIp, "added client", route.socket, route.connectionId, parameters);
    return EAaSysComGwStatus_Ok;
}

// A client's connection stays until its socket is removed.
EAaSysComGwStatus Communication::removePeer(const CAaSysComGwRouteEntry& route)
{
    tcpPrint.in(__func__, &route.remoteIp).dbg("CONTROL ControlAction_RemPeer");
    if (const RouteSocket* socket = find(route.connectionId); socket && socket->listener) {
        // Removes the permission and returns the connections that depended on it. The listener
        // stays, even without routes, until removeConnection().
        const std::vector<Peer> children = socket->listener->removeRoute(route.remoteIp);
        if (children.empty())
            tcpPrint.in(__func__, &route.remoteIp)
                .inf("Peer is not connected, parent uniqueId=%d.", route.connectionId);
        // The result is ignored, so a late closing is finished by its executor and the caller
        // still gets Ok.
        closeAll(children);
    }
    tcpPrint.in(__func__, &route.remoteIp)
        .inf("Successfully removed client, uniqueId=%d.", route.connectionId);
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Communication::setDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                                    const TcpParameters& parameters, bool isUpdate)
{
    // serve() makes a listener of an unused socket for an update as well, so an update does not
    // need an earlier add.
    if (!serve(route.connectionId, parameters,
               [&](Listener& listener) { listener.setDefaultRoute(parameters, isUpdate); }))
        return EAaSysComGwStatus_TransportError;
    printAdded(isUpdate ? "updateDefaultReceiver" : "addDefaultReceiver", nullptr,
               isUpdate ? "updated default receiver" : "added default receiver", route.socket,
               route.connectionId, parameters);
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Communication::addDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                                    const TcpParameters& parameters)
{
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_AddDef");
    if (const RouteSocket* socket = find(route.connectionId); socket && !socket->unused)
        printSharedSocket(nullptr, route.socket, route.connectionId);
    return setDefaultReceiver(route, parameters, false);
}

EAaSysComGwStatus Communication::updateDefaultReceiver(const CAaSysComGwDefRouteEntry& route,
                                                       const TcpParameters& parameters)
{
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_UpdateDef");
    tcpPrint.in(__func__).dbg("IN: parent sd=%d, parent uniqueId=%d", route.socket, route.connectionId);
    return setDefaultReceiver(route, parameters, true);
}

EAaSysComGwStatus Communication::sendData(const CAaSysComGwRouteEntry& route, AaMessage& message,
                                          std::span<const u8> data)
{
    if (data.empty()) // a stream has no empty messages
        return EAaSysComGwStatus_InvalidMessageSize;
    const RouteSocket* socket = find(route.connectionId);
    Peer peer;
    if (socket && socket->listener) {
        peer = socket->listener->getRemotePeer(route.remoteIp, route.isIpOnly());
        // A missing peer is normal for a listener, so the message is dropped and the caller gets
        // Ok. For a client the connection state is not checked here; its executor gets the message
        // in any case.
        if (!peer) {
            if (aaSysComShouldLogLoss(message.get()))
                tcpPrint.in(__func__, &route.remoteIp)
                    .inf("Peer is not connected, uniqueId=%d. Msg dropped (id=%04x size=%u sender=%08X "
                         "receiver=%08X)",
                         route.connectionId, message.id(), u32(AaSysComMsgGetBulkMsgLength(message.get())),
                         message.sender(), message.receiver());
            // Outside the condition above, so that a drop is recorded even if it is not logged.
            Common::recordDrop(message.get());
            return EAaSysComGwStatus_Ok;
        }
    } else if (socket && socket->client &&
               Common::Utils::compareIpAndPort(&socket->client->remote, &route.remoteIp)) {
        peer = socket->client;
    } else {
        // Reached for an unknown id, for a socket without any route yet, and for a client whose
        // remote has another address or port.
        tcpPrint.in(__func__, &route.remoteIp).err("Peer data not found, uniqueId=%d!", route.connectionId);
        return EAaSysComGwStatus_TransportError;
    }
    tcpPrint.in(__func__, &route.remoteIp).dbg("CONTROL ControlAction_AddData");
    // Taken before peer is moved into the call below, after which peer must not be used.
    ExecutorThread& executor = peer->executor;
    // Only here is message moved from. After each earlier return the caller still holds it, also
    // after a drop that returned Ok.
    executor.send(std::move(peer), {std::move(message), data});
    return EAaSysComGwStatus_Ok;
}

bool Communication::subscribeForLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
{
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_SubEvents");
    // The table is not consulted, so a subscription does not depend on the socket's state. The
    // pair of route id and subscriber identifies it and is all that unsubscribing needs.
    control_->subscribers.ofRoutes.add(route.remoteIp, route.connectionId, {route.routeId, subscriber},
                                       route.isIpOnly());
    tcpPrint.in(__func__, &route.remoteIp)
        .dbg("Successfully subscribed for link events, psd=%d, routeId=%u, subscriberSicad=0x%x.",
             route.socket, route.routeId, subscriber);
    return true;
}

bool Communication::unsubscribeFromLinkEvents(const CAaSysComGwRouteEntry& route, TAaSysComSicad subscriber)
{
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_UnsubEvents");
    control_->subscribers.ofRoutes.remove({route.routeId, subscriber});
    tcpPrint.in(__func__, &route.remoteIp)
        .dbg("Successfully unsubscribed from link events(uniqueId=%d, routeId=%u, subscriberSicad=0x%x).",
             route.connectionId, route.routeId, subscriber);
    return true;
}

bool Communication::subscribeForDefLinkEvents(int uniqueId, TAaSysComSicad subscriber, u32 transactionId)
{
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_SubEventsDef");
    // The id is that of the listening socket. Accepted connections have ids of their own but
    // report under their parent's, so one subscription covers them.
    control_->subscribers.ofDefaultRoutes.add(uniqueId, {transactionId, subscriber});
    tcpPrint.in(__func__).dbg(
        "Successfully subscribed for link events, uniqueId=%#x subscriber=0x%x transactionId=%#x.",
        u32(uniqueId), subscriber, transactionId);
    return true;
}

bool Communication::unsubscribeFromDefLinkEvents(int uniqueId, TAaSysComSicad subscriber, u32 transactionId)
{
    tcpPrint.in(__func__).dbg("CONTROL ControlAction_UnsubEventsDef");
    // Needs the same transaction id as the subscription, since both values form the pair.
    // removeConnection() passes the unique id alone instead.
    control_->subscribers.ofDefaultRoutes.remove(uniqueId, {transactionId, subscriber});
    tcpPrint.in(__func__).dbg(
        "Successfully unsubscribed from link events, uniqueId=%#x subscriber=0x%x transactionId=%#x.",
        u32(uniqueId), subscriber, transactionId);
    return true;
}

} // namespace AaSysComGw::Tcp
