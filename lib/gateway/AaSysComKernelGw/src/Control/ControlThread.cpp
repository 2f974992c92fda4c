/*
 * Serves route requests in a message loop: handleMessage() picks a handler by message id and runs
 * it under the storage lock, because the event thread works on the same Storage. Handlers that
 * need a payload check its size first, then leave the work to RouteProgramming or the subscriber
 * list. Route requests get a reply; the reconnect and exit messages get none. kernel_gw() fixes
 * the order: register CPID and link, open the event socket and start the event thread, serve until
 * an accepted exit message, then remove the routes and give back link and CPIDs.
 */
#include "ControlThread.h"
#include "AaAssert.h"
#include "AaConfigTag.h"
#include "AaSysComGwRouteList.h"
#include "AaSysComOwnNode.h"
#include "AaSysComServer.h"
#include "Events/EventThread.h"
#include "Print.h"
#include "RouteProgramming.h"

namespace AaSysComKernelGw {

using namespace AaSysComCommon;
using AaSysComGw::Common::toIpAddressExt;
using AaSysComGw::Common::Utils;

namespace {

constexpr u32 linkId = AASYSCOM_KERNELGW_CPID;

// Goes from false to true in allowExit() and is not reset. It is atomic because allowExit() may be
// called from another thread than the one that reads it in handleExitMessage().
std::atomic<bool> mayExit{false};

// An EU of its own sets the tag: the owner of the tag lock may be waiting for the control thread.
u32 kernelgw_tag(void*)
{
    AaConfigTagPublicSetU32("qox.service.aasyscomkernelgw.online", 1);
    return 0;
}

void setKernelGwOnlineTag()
{
    constexpr u32 stackSize = 256, priority = 9;
    TAaProEuId eu;
    // A nonzero result means failure. It is only logged, so routes are served even if the tag
    // could not be set.
    if (AaProEuCreateAndStart(&eu, "kernelgw_tag", kernelgw_tag, stackSize, priority, nullptr, 0))
        print.in(__func__).err("Failed to create kernelgw_tag thread");
    else
        print.in(__func__).inf("kernelgw_tag thread started");
}

bool send(AaMessage reply, const AaMessage& request)
{
    // The missing reply is logged with the id it would have had, the request's id plus one.
    if (!reply)
        print.in(__func__).wrn("Failed to create reply, id=0x%x.", request.id() + 1);
    return reply.send();
}

// Relies on the numbering of the messages: the response to request n has the id n + 1. A new
// request answered through this function must keep that pairing.
template <class Reply>
bool answer(const AaMessage& request, const Reply& reply)
{
    return send(request.replyWith(TAaSysComMsgId(request.id() + 1), reply), request);
}

// Answers a request that is too short with zeros and the status. Returns false, because the request was not
// handled.
template <class Reply>
bool refuse(const AaMessage& request)
{
    print.in(__func__).wrn("Failed to get request payload, request=%p.", request.get());
    // Names only the status, so a Reply type used here must be an aggregate with a member called
    // status.
    answer(request, Reply{.status = EAaSysComGwStatus_InvalidParameter});
    return false;
}

bool convert(SAaSysComGwIpAddressExt text, bool isLocal, sockaddr_storage& address)
{
    // The text comes from a message and may lack a terminator. Ending it here keeps the conversion
    // and the %s in the warning within the array; the parameter is a copy, so the request itself
    // stays unchanged.
    text.address[sizeof text.address - 1] = '\0';
    const auto toBinary = isLocal ? Utils::convertLocalIpAddressToBinary : Utils::convertIpAddressToBinary;
    // Both converters report success as zero, which becomes true here.
    if (!toBinary(text.ipVersion, text.address, text.port, &address, print))
        return true;
    print.in(__func__).wrn(text.ipVersion == EAaSysComGwIpVer_IPv6
                               ? "Failed to convert [<QOXMCU_65>%s</QOXMCU_65>]:%d %s IP address."
                               : "Failed to convert <QOXMCU_65>%s</QOXMCU_65>:%d %s IP address.",
                           text.address, int(text.port), isLocal ? "local" : "remote");
    return false;
}

// The two request types describe the remote range differently, this one by wildcards within the
// SICAD and the LPM one by a length. prepareRouteEntry() selects the overload by request type, so
// a further type needs its own.
u32 validBitsOf(const AaSysComGwRegReqExt& request)
{
    return getMaskLenFromWildcards(request.remoteSicad);
}

u32 validBitsOf(const AaSysComGwRegReqLpm& request)
{
    // A length above sicBits is lowered to sicBits here, not refused.
    return std::min(request.remoteSicMaskLen, sicBits);
}

// Returns null if one of the addresses cannot be converted. The id, the gateway and the connection
// state are not set here; RouteProgramming and the event thread fill them in later.
template <class Request>
std::shared_ptr<RouteEntry> prepareRouteEntry(const Request& request, std::span<const u8> tail)
{
    auto entry = std::make_shared<RouteEntry>();
    if (!convert(request.localIp, true, entry->localIp) || !convert(request.remoteIp, false, entry->remoteIp))
        return nullptr;
    entry->localSicad = request.localSicad;
    entry->remoteSicad = request.remoteSicad;
    entry->remoteSicValidBits = validBitsOf(request);
    entry->protocol = request.protocol;
    entry->retainMsgHeader = request.retainMsgHeader;
    entry->msgId = TAaSysComMsgId(request.msgId);
    // The tail is read only for TCP. For other protocols it is left alone here, though
    // handleRegReq() still passes it on to the reply.
    if (entry->isTcp())
        entry->protocolData = fillTcpParameters(tail, request.retainMsgHeader);
    return entry;
}

// Holds the state of the control EU. The calls must come in the order init(), run(), cleanup(), as
// in kernel_gw().
class ControlThread {
public:
    explicit ControlThread(const ControlThreadInParams& parameters) : parameters_(parameters) {}

    bool init();
    void run();
    void cleanup();

private:
    // A handler returns true if it has handled its message.
    using Handler = bool (ControlThread::*)(const AaMessage&);

    bool startEventThread(NotificationSocket socket);
    void handleMessage(AaMessage& message);
    static Handler handlerOf(TAaSysComMsgId id);
    template <class Request, class Reply>
    bool handleRegReq(const AaMessage& message);
    bool handleUnregReq(const AaMessage& message);
    bool handleUnregAllReq(const AaMessage& message);
    bool handleInfoExtReq(const AaMessage& message);
    bool handleSupervReq(const AaMessage& message);
    bool handleReconnectMessage(const AaMessage& message);
    bool handleExitMessage(const AaMessage& message);
    EAaSysComGwStatus addRemoveSubscriber(const AaSysComGwRouteSupervisionReq& request);

    const ControlThreadInParams parameters_;
    // The order of the members from here on matters, since they are initialized in the order of
    // declaration: storage_ needs ownNid_ and notifier_, and programming_ needs storage_.
    const TAaSysComNid ownNid_ = AaSysComGetOwnNid();
    // The sender of status indications. On a node without dynamic CPIDs, it is the gateway's own CPID.
    const TAaSysComCpid notifier_ = AaSysComEuUserRegister(0);
    // Shared with the event thread, which reads and changes the same routes, gateways and
    // subscribers. Access to them needs the storage's lock.
    const std::shared_ptr<Storage> storage_ = std::make_shared<Storage>(
        ownNid_, aaSysComAddress(notifier_ ? notifier_ : AASYSCOM_KERNELGW_CPID, ownNid_));
    RouteProgramming programming_{*storage_};
    // The callback captures this, so the object must stay at the address where it was constructed.
    AaServer server_{[this](AaMessage& message) { handleMessage(message); }};
};

// --- Start and end

bool ControlThread::init()
{
    constexpr u32 maxPduSize = 0xFF80;
    // The CPID is registered first because the link is registered for it. Nothing is rolled back
    // on failure, as kernel_gw() asserts on the result.
    if (!AaSysComEuUserRegister(AASYSCOM_KERNELGW_CPID)) {
        print.in(__func__).err("Failed to register 0x%x cpid!", AASYSCOM_KERNELGW_CPID);
        return false;
    }
    if (!AaSysComLinkRegister(linkId, AASYSCOM_KERNELGW_CPID, 0, 0, maxPduSize)) {
        print.in(__func__).err("Failed to register 0x%x link!", linkId);
        return false;
    }
    return true;
}

bool ControlThread::startEventThread(NotificationSocket socket)
{
    constexpr const char* name = "kernel_gw_ev";
    const auto [stackSize, priority, policy] = parameters_;
    auto thread = std::make_unique<EventThread>(storage_, std::move(socket));
    // What is handed over is the pointer value, as sizeof argument bytes. kernel_gw_ev() loads it
    // from there and takes over the object.
    EventThread* const argument = thread.get();
    TAaProEuId eu;
    if (const u32 result = AaSysComEuCreateAndStartWithPolicy(&eu, name, kernel_gw_ev, stackSize,
                                                              EAaProEuSchedulingPolicy_RealTime, priority, 0,
                                                              &argument, sizeof argument, 0)) {
        print.in(__func__).err("Failed to create %s thread, priority=%u stackSize=%u policy=%d, result=%d!",
                               name, priority, stackSize, int(policy), int(result));
        return false;
    }
    // The new EU now owns the object and deletes it when its loop ends, which may already have
    // happened, so it must not be used below. On the failure path release() is not reached and the
    // unique_ptr frees the object.
    thread.release();
    print.in(__func__).inf("Successfully created %s thread, euId=0x%X priority=%u stackSize=%u policy=%d.",
                           name, eu, priority, stackSize, int(policy));
    return true;
}

// Opens the socket before the first route can cause an event.
void ControlThread::run()
{
    NotificationSocket socket;
    // The event thread is started only if the socket could be created, and it takes the socket
    // over, so the local variable must not be used afterwards.
    if (!socket.create() || !startEventThread(std::move(socket))) {
        print.in(__func__).err("Without the kernel's events no route can be served.");
        return;
    }
    print.in(__func__).inf("Successfully initialized, cpId=0x%x, linkId=0x%x.", AASYSCOM_KERNELGW_CPID,
                           linkId);
    // Set only now, when the event thread has been started and requests are about to be served.
    setKernelGwOnlineTag();
    // handleExitMessage() ends this loop with stop(), after which kernel_gw() goes on to
    // cleanup().
    server_.run();
}

void ControlThread::cleanup()
{
    // The event thread may still be running, hence the lock. It is held to the end of this if
    // statement, so it covers the removal and the warning but not the deregistrations below.
    if (const std::lock_guard held(storage_->lock); programming_.removeAllEntries())
        print.in(__func__).wrn("Failed to remove all routes.");
    const u32 link = AaSysComLinkDeregister(linkId);
    // A deregistration returns what it has released, so a different value means failure. That is
    // only logged, and the remaining steps still run.
    if (link != linkId)
        print.in(__func__).wrn("Failed to unregister 0x%x link.", linkId);
    const TAaSysComCpid cpid = AaSysComUserDeregister(AASYSCOM_KERNELGW_CPID);
    if (cpid != AASYSCOM_KERNELGW_CPID)
        print.in(__func__).wrn("Failed to unregister 0x%x cpid.", AASYSCOM_KERNELGW_CPID);
    else if (link == linkId)
        print.in(__func__).inf("Successfully cleaned-up, linkId=0x%x, cpId=0x%x.", link, cpid);
    // Zero means that no CPID was obtained at construction, so there is none to give back.
    if (notifier_)
        AaSysComUserDeregister(notifier_);
}

bool ControlThread::handleExitMessage(const AaMessage&)
{
    // The event thread is told first. If the notification cannot be sent, the server keeps running
    // and a later exit message can try again; stopping first would leave the event thread waiting
    // for an exit that never went out.
    if (!mayExit || !NotificationSocket::sendExit(ownNid_))
        return false;
    server_.stop();
    return true;
}

// --- Requests

ControlThread::Handler ControlThread::handlerOf(TAaSysComMsgId id)
{
    switch (id) {
    case AASYSCOM_GW_REG_EXT_REQ_MSG:
        return &ControlThread::handleRegReq<AaSysComGwRegReqExt, AaSysComGwRegRespExt>;
    case AASYSCOM_GW_REG_LPM_REQ_MSG:
        return &ControlThread::handleRegReq<AaSysComGwRegReqLpm, AaSysComGwRegRespLpm>;
    case AASYSCOM_GW_DEREG_REQ_MSG:
        return &ControlThread::handleUnregReq;
    case AASYSCOM_GW_DEREG_ALL_REQ_MSG:
        return &ControlThread::handleUnregAllReq;
    case AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG:
        return &ControlThread::handleInfoExtReq;
    case AASYSCOM_GW_ROUTE_SUPERVISION_REQ_MSG:
        return &ControlThread::handleSupervReq;
    case AASYSCOM_KERNELGW_RECONNECT_MSG:
        return &ControlThread::handleReconnectMessage;
    case AASYSCOM_KERNELGW_EXIT_MSG:
        return &ControlThread::handleExitMessage;
    }
    // handleMessage() drops a message with such an id without a reply or a warning.
    return nullptr;
}

void ControlThread::handleMessage(AaMessage& message)
{
    print.in(__func__).dbg("Received 0x%x message from 0x%x sender.", message.id(), message.sender());
    // Messages that a hop passes to this link are for another node.
    const Handler handler = handlerOf(message.id());
    if (!handler || !aaSysComIsOwnNode(aaSysComNid(message.receiver())))
        return;
    // Held for the whole handler including its reply, so the handlers and the RouteProgramming
    // methods they call take no lock themselves. The event thread's handlers wait in the meantime.
    const std::lock_guard held(storage_->lock);
    if ((this->*handler)(message))
        print.in(__func__).dbg("Successfully handled 0x%x message from %#x sender.", message.id(),
                               message.sender());
    else
        print.in(__func__).wrn("Failed to handle 0x%x message from %#x sender.", message.id(),
                               message.sender());
}

// Validation, conversion and programming form a chain in which the first step that fails sets the
// status and skips the rest. A reply is sent in each of these cases, so the requester also learns
// of a failure.
template <class Request, class Reply>
bool ControlThread::handleRegReq(const AaMessage& message)
{
    const auto tail = tailOf<Request>(message);
    if (!tail)
        return refuse<Reply>(message);
    const auto request = message.as<Request>();
    auto reply = replyRepeating<Reply>(request);
    reply.localPort = request.localIp.port;
    if (!isValidRegistration(request)) {
        reply.status = EAaSysComGwStatus_InvalidParameter;
    } else if (const auto entry = prepareRouteEntry(request, *tail); !entry) {
        print.in(__func__).wrn("Failed to prepare route entry.");
        reply.status = EAaSysComGwStatus_InternalError;
    } else if ((reply.status = programming_.addEntry(entry, reply.routeId))) {
        // addEntry() may have set reply.routeId even though it failed, namely to the id of a route
        // that already exists.
        print.in(__func__).wrn("Failed to add route.");
    } else {
        entry->print();
    }
    return send(createReplyWithTail(message, reply, *tail), message) && !reply.status;
}

bool ControlThread::handleUnregReq(const AaMessage& message)
{
    if (message.size() < sizeof(AaSysComGwDeRegReq))
        return refuse<AaSysComGwDeRegReply>(message);
    // The status is InvalidParameter until removeEntry() replaces it, so an id that fails
    // isValidRouteId() keeps it. An id in range without a route gives Ok, because removeEntry()
    // treats it as already removed.
    AaSysComGwDeRegReply reply{message.as<AaSysComGwDeRegReq>().routeId, EAaSysComGwStatus_InvalidParameter};
    if (isValidRouteId(reply.routeId) && (reply.status = programming_.removeEntry(reply.routeId)))
        print.in(__func__).wrn("Failed to remove route 0x%x.", reply.routeId);
    if (!answer(message, reply) || reply.status)
        return false;
    print.in(__func__).inf("Route 0x%x removed.", reply.routeId);
    return true;
}

bool ControlThread::handleUnregAllReq(const AaMessage& message)
{
    // The request's payload is not read, so its size needs no check. The reply consists of the
    // bare status.
    const EAaSysComGwStatus status = programming_.removeAllEntries();
    if (!answer(message, status))
        return false;
    if (status)
        print.in(__func__).wrn("Failed to remove all routes, status=%d.", int(status));
    else
        print.in(__func__).inf("All routes removed.");
    return !status;
}

bool ControlThread::handleInfoExtReq(const AaMessage& message)
{
    // Longer lists are split. With 700 routes, three frames carry 300, 300 and 100 entries, and
    // only the third has lastFrame set.
    constexpr size_t mostInOneFrame = 300;
    if (message.size() < sizeof(AaSysComGwRouteInfoReq))
        return refuse<AaSysComGwRouteInfoReplyExt>(message);
    const auto request = message.as<AaSysComGwRouteInfoReq>();
    AaSysComGwRouteInfoReplyExt head{.cookie = request.cookie, .details = request.details, .lastFrame = 1};
    if (!request.details) {
        head.routeCount = u32(storage_->routeEntries.size());
        return answer(message, head);
    }
    std::vector<AaSysComGwRouteInfoExt> list;
    for (const auto& [id, route] : storage_->routeEntries)
        list.push_back({id, 0, route->localSicad, route->remoteSicad, toIpAddressExt(route->localIp),
                        toIpAddressExt(route->remoteIp), route->protocol, route->retainMsgHeader,
                        route->msgId, route->protocol != EAaSysComGwProtocol_UDP, route->tcpParameters()});
    std::span<const AaSysComGwRouteInfoExt> left(list);
    // The body runs at least once, so an empty route table still gives one frame, with routeCount
    // 0 and lastFrame set.
    do {
        // Room is checked again before each frame that has entries. If there is none, the rest is
        // dropped and an empty last frame with OutOfMemory tells the receiver that the list is
        // incomplete.
        if (!left.empty() && !hasRoomForList(message, AASYSCOM_KERNELGW_CPID)) {
            head.status = EAaSysComGwStatus_OutOfMemory;
            left = {};
        }
        const auto entries = left.first(std::min(left.size(), mostInOneFrame));
        left = left.subspan(entries.size());
        head.routeCount = u32(entries.size());
        head.lastFrame = left.empty();
        if (!send(createList(message, head, entries, entries.size() + 1), message))
            return false;
    } while (!left.empty());
    return !head.status;
}

bool ControlThread::handleSupervReq(const AaMessage& message)
{
    if (message.size() < sizeof(AaSysComGwRouteSupervisionReq))
        return refuse<AaSysComGwRouteSupervisionResp>(message);
    const auto request = message.as<AaSysComGwRouteSupervisionReq>();
    const bool isValid = isValidSubReqType(request.type) && isValidRouteId(request.routeId) &&
                         Utils::isValidSubscriber(request.subscriber, print);
    const AaSysComGwRouteSupervisionResp reply{request, isValid ? addRemoveSubscriber(request)
                                                                : EAaSysComGwStatus_InvalidParameter};
    return answer(message, reply) && !reply.status;
}

EAaSysComGwStatus ControlThread::addRemoveSubscriber(const AaSysComGwRouteSupervisionReq& request)
{
    const auto found = storage_->routeEntries.find(request.routeId);
    if (found == storage_->routeEntries.end())
        return EAaSysComGwStatus_RouteNotFound;
    const RouteEntry& entry = *found->second;
    const Subscriber subscriber{request.routeId, request.subscriber};
    Subscribers& subscribers = storage_->subscribers;
    if (request.type == EAaSysComGwRouteSubReqType_Unsubscribe) {
        // Ok does not tell whether the subscriber was listed.
        subscribers.remove(entry.subscriberKey(), subscriber);
        return EAaSysComGwStatus_Ok;
    }
    subscribers.add(entry.subscriberKey(), subscriber);
    // Later notifications come only with a change, so a new subscriber is told the present state
    // at once: Up for Connected, Lost for Disconnected. While the state is Unknown there is
    // nothing to report yet.
    if (entry.status != RouteStatus::Unknown)
        subscribers.notify(subscriber, entry.status == RouteStatus::Connected ? EAaSysComGwRouteStatus_Up
                                                                              : EAaSysComGwRouteStatus_Lost);
    return EAaSysComGwStatus_Ok;
}

bool ControlThread::handleReconnectMessage(const AaMessage& message)
{
    // The payload is the route id. No reply is sent, because the message is meant to come from the
    // route's own timer; reconnect() checks that by the time passed.
    if (message.size() >= sizeof(u32))
        return programming_.reconnect(message.as<u32>());
    print.in(__func__).wrn("Failed to get request payload, request=%p.", message.get());
    return false;
}

} // namespace

void allowExit()
{
    mayExit = true;
}

u32 kernel_gw(void* parameters)
{
    if (!parameters) {
        print.in(__func__).err("Parameters are missing!");
        return 0;
    }
    ControlThread thread(aaLoad<ControlThreadInParams>(parameters));
    const auto init = [&] { return thread.init(); };
    AA_ASSERT(init());
    thread.run();
    // Also reached if run() gave up early for want of a socket or event thread, so what init()
    // registered is given back in that case too.
    thread.cleanup();
    return 0;
}

} // namespace AaSysComKernelGw
