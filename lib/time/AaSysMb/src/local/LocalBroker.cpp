#include "LocalBroker.h"
#include "AaConfigRad.h"
#include "AaError.h"
#include "AaGuards.h"
#include "AaSysCom.h"
#include "AaSysLog.h"
#include "AaSysMbInfo.h"
#include "AaSysTime.h"
#include "IPC.h"
#include <cstring>
#include <new>

namespace {

constexpr auto dbg = EAaSysLogSeverityLevel_Dbg;
constexpr auto inf = EAaSysLogSeverityLevel_Inf;
constexpr auto wrn = EAaSysLogSeverityLevel_Wrn;
constexpr auto err = EAaSysLogSeverityLevel_Err;

bool isOwnNode(TAaSysComSicad address)
{
    const TAaSysComNid node = AaSysComSicadGetNid(address);
    return node == AASYSCOM_NODE_LOCAL || node == AaSysComGetOwnNid();
}

// One publication to one subscriber, as an ordinary message from the publisher.
bool deliver(TAaSysComMsgId msgId, const void* data, u16 size, u32 rsv, TAaSysComSicad publisher,
             TAaSysComSicad subscriber)
{
    constexpr auto* function = "AaSysMbLocalPublicationCreateAndSendToSubscriber";
    void* message = AaSysComMsgCreate(msgId, size, subscriber);
    void* payload = message ? AaSysComMsgGetPayload(message) : nullptr;
    if (!payload) {
        AaSysLogPrintE(
            err, aaMbFeature,
            "%s: Unable to create publication message ID=0x%04X from 0x%08X to 0x%08X (msg=%p payload=%p)",
            function, msgId, publisher, subscriber, message, payload);
        return false;
    }
    if (size != 0)
        memcpy(payload, data, size);
    const u32 format = aaMbFormat(rsv);
    if (format <= 3)
        AaSysComMsgSetApf(message, format);
    else
        AaSysLogPrintE(wrn, aaMbFeature, "%s: Unexpected APF=%d, message APF will not be set.",
                       "SetMessageApf", format);
    AaSysLogPrintE(dbg, aaMbFeature,
                   "%s: Sending publication id=0x%04X from 0x%08X to subscriber=0x%08X rsv=0x%08X APF=%u",
                   function, msgId, publisher, subscriber, rsv, format);
    AaSysComMsgSendS(&message, publisher);
    return true;
}

u32 processOf(TAaSysComSicad client)
{
    const u32 eu = AaSysComUserQueryEuid(AaSysComSicadGetCpid(client));
    return eu != 0 ? IPC_euQueryEeId(eu) : 0;
}

// A process that ended takes its subscriptions along; another one may have its address by now.
bool isGone(const AaMbSubscription& subscription)
{
    const u32 process = processOf(subscription.subscriber);
    return subscription.process != 0 && process != subscription.process &&
           (process != 0 || !aaThreadAlive(subscription.process));
}

// True when the client ended before its subscription was read. Peers that build their commands themselves may
// subscribe an address that comes later.
bool hasLeft(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    return !command.old && header.agent != aaMbAgentRaw && (header.rsv & aaMbRawMark) == 0 &&
           AaSysComUserQueryEuid(AaSysComSicadGetCpid(header.sicad)) == 0;
}

// The item of a client. All items are of this node, so its address fits with either node id.
template <class Store>
auto findOwn(Store& store, TAaSysComSicad client, TAaSysComMsgId msgId)
{
    auto item = store.find(client, msgId);
    for (auto i = store.first(msgId); item == store.end() && store.has(i, msgId); ++i)
        if (AaSysComSicadGetCpid(i->second.client()) == AaSysComSicadGetCpid(client))
            item = i;
    return item;
}

} // namespace

void AaMbLocalBroker::run()
{
    AaConfigRadSubscribeNotifs(aaMbStoragePrinterKey, server_.localAddress());
    printsStorage_ = AaConfigRadGetValue(aaMbStoragePrinterKey) != 0;
    for (;;) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (!message) { // the transport is closing
            AaSysTimeSleep(10, EAaSysTimeScale_Milliseconds);
            continue;
        }
        handle(message);
        AaSysComMsgDestroy(&message);
        if (printsStorage_)
            printStorage();
    }
}

void AaMbLocalBroker::handle(void*& message)
{
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    aaMbModernId(message);
    const TAaSysComMsgId id = AaSysComMsgGetId(message);
    AaSysLogPrintE(dbg, aaMbFeature, "%s: Received a message with ID 0x%04X from 0x%08X", "AaSysMbLocal", id,
                   sender);
    if (id == AASYSMB_RESET_ACK_MSG)
        return server_.acknowledged(message);
    if (id == AASYSMB_LOCAL_DATA_GET_REQ_MSG)
        return sendStorage(sender);
    if (id == AACONFIG_RAD_CHANGE_NOTIF_MSG) {
        printsStorage_ = AaConfigRadGetValue(aaMbStoragePrinterKey) != 0;
        return;
    }
    if (!aaMbIsCommand(id)) {
        AaSysLogPrintE(wrn, aaMbFeature, "%s: Received unknown message 0x%04X from 0x%08X. Discarding.",
                       "AaSysMbLocal", id, sender);
        return;
    }

    AaMbCommand command;
    if (!aaMbRead(message, command, aaMbFeature))
        return;
    if (server_.redirect(command)) {
        message = nullptr;
        return;
    }
    if (!command.old && command.header.agent == aaMbAgentRaw) {
        const AaMbStatus status = aaMbCheckRaw(command, aaMbFeature);
        aaMbReply(command, status, AASYSMB_LOCAL_CPID);
        if (status != AaMbStatus::Accepted)
            return;
        command.header.rsv &= ~(aaMbRawMark | aaMbReplyMark); // answered
    }
    AaMbStatus status = AaMbStatus::Accepted;
    switch (id) {
    case AASYSMB_PUBL_CMD_MSG:
        status = publish(command);
        break;
    case AASYSMB_FWD_CMD_MSG:
        status = forward(command);
        break;
    case AASYSMB_SUBS_CMD_MSG:
        subscribe(command);
        break;
    case AASYSMB_SND_CMD_MSG:
        subscribeGlobally(command);
        break;
    case AASYSMB_UNSUBS_CMD_MSG:
        unsubscribe(command);
        break;
    case AASYSMB_UNPUBL_CMD_MSG:
    case AASYSMB_DEL_CMD_MSG:
        unpublish(command);
        break;
    case AASYSMB_FLUSH_CMD_MSG:
        flush(command);
        break;
    case AASYSMB_RESET_IND_CMD_MSG:
        server_.masterChanged(command.header.sicad);
        return;
    default:
        AaSysLogPrintE(wrn, aaMbFeature, "%s: Received unknown message 0x%04X from 0x%08X. Discarding.",
                       "AaSysMbLocal", id, sender);
        return;
    }
    aaMbReply(command, status, AASYSMB_LOCAL_CPID);
}

AaMbStatus AaMbLocalBroker::publish(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalHandlePublMsg";
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(
        dbg, aaMbFeature,
        "%s: AASYSMB_PUBL_CMD_MSG received from 0x%08X (id=0x%04X publisher=0x%08X mode=0x%X zone=0x%X)",
        function, AaSysComMsgGetSender(command.message), header.msgId, header.sicad, header.oper,
        header.zone);
    if (header.oper > EAaSysMbPublMode_KeptUntilTaken) {
        AaSysLogPrintE(wrn, aaMbFeature,
                       "%s: Unknown publication mode=0x%X msgId=0x%04X publisher=0x%08X sender=0x%08X. "
                       "Message discarded",
                       function, header.oper, header.msgId, header.sicad,
                       AaSysComMsgGetSender(command.message));
        return AaMbStatus::WrongMode;
    }
    if (!makeRoom(command))
        return AaMbStatus::Refused;
    serveAndKeep(command);
    return AaMbStatus::Accepted;
}

AaMbStatus AaMbLocalBroker::forward(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(
        dbg, aaMbFeature,
        "%s: Received AASYSMB_FWD_CMD_MSG from 0x%08X msg=0x%04X publisher=0x%08X mode=0x%X operator=0x%X",
        "AaSysMbLocalHandleFwdCmdMsg", AaSysComMsgGetSender(command.message), header.msgId, header.sicad,
        header.oper, header.agent);
    const bool own = isOwnNode(header.sicad);
    if (own && !makeRoom(command)) {
        AaSysLogPrintE(
            wrn, aaMbFeature,
            "%s: Invalid publication, sending AASYSMB_DEL_CMD_MSG to server (msgId=0x%04X publisher=0x%08X)",
            "AaSysMbLocalSendDelCmdMsgToServer", header.msgId, header.sicad);
        tellServerToDelete({0, aaMbOperRefused, 0, header.zone, header.sicad, 0, header.msgId, 0});
        AaErrorExceptionRaise(EAaErrorFatality_NonFatal, 0x10009, nullptr, 0,
                              "Possible synchronization failure in SysMb proxy and server!", __FILE__,
                              __LINE__);
        return AaMbStatus::Refused;
    }
    if (own)
        serveAndKeep(command);
    else
        serve(command);
    return AaMbStatus::Accepted;
}

void AaMbLocalBroker::serveAndKeep(const AaMbCommand& command)
{
    const u32 receivers = serve(command);
    const u32 mode = command.header.oper;
    if (mode == EAaSysMbPublMode_KeptPerId || mode == EAaSysMbPublMode_KeptPerPublisher ||
        (mode == EAaSysMbPublMode_KeptUntilTaken && receivers == 0))
        store(command);
}

bool AaMbLocalBroker::makeRoom(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalPublicationCheckAndDeleteOld";
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(dbg, aaMbFeature,
                   "%s: Checking validity of the publication id 0x%04X, publisher 0x%08X, mode 0x%X",
                   function, header.msgId, header.sicad, header.oper);
    if (header.oper == EAaSysMbPublMode_NotKept || header.oper > EAaSysMbPublMode_KeptUntilTaken)
        return true;
    const bool perPublisher = header.oper == EAaSysMbPublMode_KeptPerPublisher;
    for (auto i = publications_.first(header.msgId); publications_.has(i, header.msgId);) {
        const AaMbPublication& old = i->second;
        if (perPublisher && old.mode != header.oper) {
            AaSysLogPrintE(err, aaMbFeature,
                           "%s: Invalid publication msgId=0x%04X client=0x%08X, mode=0x%04X", function,
                           header.msgId, old.publisher, old.mode);
            AaErrorExceptionRaise(EAaErrorFatality_NonFatal, 0x1000A, nullptr, 0,
                                  "Invalid publication detected by AaSysMb.", __FILE__, __LINE__);
            return false;
        }
        if (perPublisher && old.publisher != header.sicad) {
            ++i;
            continue;
        }
        AaSysLogPrintE(
            dbg, aaMbFeature,
            "%s: Publication ok, old one (msgId=0x%04X publisher=0x%08X mode=0x%X) will be removed", function,
            header.msgId, old.publisher, old.mode);
        i = publications_.erase(i);
    }
    return true;
}

void AaMbLocalBroker::store(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalPublicationAdd";
    const SAaSysMbHeader& header = command.header;
    try {
        const auto* data = static_cast<const u8*>(command.data);
        publications_.add(
            {header.sicad, header.msgId, header.zone, header.oper, header.rsv, {data, data + header.size}});
    } catch (const std::bad_alloc&) {
        AaSysLogPrintE(err, aaMbFeature, "%s: Unable to allocate memory for new publication (size=%u)",
                       function, header.size);
        return;
    }
    AaSysLogPrintE(
        dbg, aaMbFeature,
        "%s: New publication added to local storage, msgId 0x%x, publisher 0x%x, zone 0x%x, mode 0x%x, "
        "reserved 0x%x",
        function, header.msgId, header.sicad, header.zone, header.oper, header.rsv);
}

u32 AaMbLocalBroker::serve(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalServePublicationToSubscribers";
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(dbg, aaMbFeature,
                   "%s: Publication ID=0x%04X publisher=0x%08X mode=0x%X zone=0x%X is served to subscribers",
                   function, header.msgId, header.sicad, header.oper, header.zone);
    const bool foreign = header.zone == EAaSysMbZone_Global && !isOwnNode(header.sicad);
    u32 served = 0;
    for (auto i = subscriptions_.first(header.msgId); subscriptions_.has(i, header.msgId);) {
        const AaMbSubscription& subscription = i->second;
        if (isGone(subscription)) {
            if (subscription.zone == EAaSysMbZone_Global && server_.isOnline())
                tellServerToDelete({0, subscription.mode, 0, subscription.zone, subscription.subscriber, 0,
                                    subscription.msgId, 0});
            i = subscriptions_.erase(i);
            continue;
        }
        if (foreign && subscription.zone != header.zone) {
            AaSysLogPrintE(dbg, aaMbFeature,
                           "%s: Ignoring global publication 0x%04X for local subscription 0x%08X "
                           "mode=0x%X(publisher=0x%08X)",
                           function, header.msgId, subscription.subscriber, subscription.mode, header.sicad);
            ++i;
            continue;
        }
        if (!deliver(header.msgId, command.data, header.size, header.rsv, header.sicad,
                     subscription.subscriber))
            break;
        ++served;
        if (subscription.mode == EAaSysMbSubsMode_OneShot)
            i = subscriptions_.erase(i);
        else
            ++i;
    }
    return served;
}

u32 AaMbLocalBroker::sendStored(const SAaSysMbHeader& subscription, bool local)
{
    const TAaSysComMsgId msgId = subscription.msgId;
    u32 sent = 0;
    for (auto i = publications_.first(msgId); publications_.has(i, msgId);) {
        const AaMbPublication& publication = i->second;
        if ((publication.zone == EAaSysMbZone_Local) != local) {
            ++i;
            continue;
        }
        if (!deliver(msgId, publication.data.data(), u16(publication.data.size()), publication.rsv,
                     publication.publisher, subscription.sicad))
            break;
        ++sent;
        if (publication.mode == EAaSysMbPublMode_KeptUntilTaken)
            i = publications_.erase(i);
        else
            ++i;
    }
    return sent;
}

bool AaMbLocalBroker::isSubscribed(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    const auto present = subscriptions_.find(header.sicad, header.msgId);
    if (present == subscriptions_.end())
        return false;
    if (isGone(present->second)) {
        subscriptions_.erase(present);
        return false;
    }
    AaSysLogPrintE(
        inf, aaMbFeature,
        "%s: Subscriber 0x%08X already subscribed msg 0x%04X, ignoring subscription (mode=0x%X zone=0x%X "
        "rsv=0x%X sender=0x%08X)",
        "AaSysMbLocalSubscriptionFind", header.sicad, header.msgId, header.oper, header.zone, header.rsv,
        AaSysComMsgGetSender(command.message));
    return true;
}

void AaMbLocalBroker::book(const SAaSysMbHeader& subscription, u32 process)
{
    constexpr auto* function = "AaSysMbLocalSubscriptionBook";
    const auto& [agent, mode, ch, zone, subscriber, size, msgId, rsv] = subscription;
    try {
        subscriptions_.add({subscriber, msgId, mode, zone, process});
    } catch (const std::bad_alloc&) {
        AaSysLogPrintE(err, aaMbFeature, "%s: Unable to allocate memory for new subscription", function);
        return;
    }
    AaSysLogPrintE(dbg, aaMbFeature,
                   "%s: Added new subscription (client=0x%08x, msg=0x%04X, mode=0x%X, zone=0x%X)", function,
                   subscriber, msgId, mode, zone);
}

void AaMbLocalBroker::subscribe(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalHandleSubsMsg";
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(
        dbg, aaMbFeature,
        "%s: AASYSMB_SUBS_CMD_MSG received (Id=0x%04X subscriber=0x%08X mode=0x%X zone=0x%X sender=0x%08X)",
        function, header.msgId, header.sicad, header.oper, header.zone,
        AaSysComMsgGetSender(command.message));
    if (isSubscribed(command) || hasLeft(command))
        return;
    if (header.oper > EAaSysMbSubsMode_OneShot) {
        AaSysLogPrintE(
            wrn, aaMbFeature,
            "%s: Unknown subscription mode 0x%X (msgId=0x%04X subscriber=0x%08X zone=0x%X rsv=0x%08X "
            "sender=0x%08X) message discarded",
            function, header.oper, header.msgId, header.sicad, header.zone, header.rsv,
            AaSysComMsgGetSender(command.message));
        return;
    }
    const u32 process = processOf(header.sicad); // it may end as soon as it has what it wanted
    u32 sent = 0;
    if (header.oper != EAaSysMbSubsMode_NewOnly) {
        sent = sendStored(header, false);
        sent += sendStored(header, true);
    }
    if (header.oper == EAaSysMbSubsMode_ExistOnly || (header.oper == EAaSysMbSubsMode_OneShot && sent != 0))
        return;
    book(header, process);
}

void AaMbLocalBroker::subscribeGlobally(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalHandleSndCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    AaSysLogPrintE(dbg, aaMbFeature,
                   "%s: Received AASYSMB_SND_CMD_MSG message from server 0x%08X (0x%X 0x%08X 0x%X 0x%04X)",
                   function, sender, header.oper, header.sicad, header.zone, header.msgId);
    if (header.zone != EAaSysMbZone_Global) {
        AaSysLogPrintE(
            wrn, aaMbFeature,
            "%s: Unexpected subscription in zone 0x%X. Ignoring subscription 0x%04X subscriber=0x%08X "
            "mode=0x%X sender=0x%08X",
            function, header.zone, header.msgId, header.sicad, header.oper, sender);
        return;
    }
    if (!isOwnNode(header.sicad)) {
        if (header.oper != EAaSysMbSubsMode_NewOnly)
            sendStored(header, false);
        return;
    }
    if (isSubscribed(command) || hasLeft(command))
        return;
    if (header.ch == aaMbChKnown) {
        // The server still had the subscription of an ended process with this address: it shall start anew.
        tellServerToDelete(header);
        server_.subscribe(header);
        return;
    }
    const u32 process = processOf(header.sicad);
    u32 global = 0, local = 0;
    if (header.oper != EAaSysMbSubsMode_NewOnly) {
        global = sendStored(header, false);
        local = sendStored(header, true);
    }
    if (header.oper == EAaSysMbSubsMode_OneShot && local != 0 && global == 0) {
        // Used up by a publication that the server doesn't know.
        tellServerToDelete(header);
        AaSysLogPrintE(dbg, aaMbFeature,
                       "%s: AASYSMB_DEL_CMD_MSG sent to server 0x%08X msgId=0x%04X subscriber=0x%08X "
                       "mode=0x%X zone=0x%X",
                       "AaSysMbLocalRemoveSubscriptionInServer", server_.serverAddress(), header.msgId,
                       header.sicad, header.oper, header.zone);
    }
    if (header.oper == EAaSysMbSubsMode_All || header.oper == EAaSysMbSubsMode_NewOnly ||
        (header.oper == EAaSysMbSubsMode_OneShot && global + local == 0))
        book(header, process);
}

void AaMbLocalBroker::tellServerToDelete(SAaSysMbHeader header)
{
    header.agent = aaMbAgentLocal;
    void* message = aaMbCreate(AASYSMB_DEL_CMD_MSG, header, server_.serverAddress());
    if (message)
        AaSysComMsgSendS(&message, server_.localAddress());
    else
        AaSysLogPrintE(err, aaMbFeature,
                       "%s: Unable to create AASYSMB_DEL_CMD_MSG to server, message=%p payload=%p",
                       "AaSysMbLocalRemoveSubscriptionInServer", message, message);
}

void AaMbLocalBroker::unsubscribe(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(dbg, aaMbFeature,
                   "%s: AASYSMB_UNSUBS_CMD_MSG received from 0x%08X (id=0x%04X subscriber=0x%08X zone=0x%X)",
                   "AaSysMbLocalHandleUnsubsMsg", AaSysComMsgGetSender(command.message), header.msgId,
                   header.sicad, header.zone);
    if (auto item = findOwn(subscriptions_, header.sicad, header.msgId); item != subscriptions_.end())
        subscriptions_.erase(item);
}

void AaMbLocalBroker::unpublish(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(dbg, aaMbFeature, "%s: %s received from 0x%08X (id=0x%04X, publisher=0x%08X zone=0x%X)",
                   "AaSysMbLocalHandleUnpublMsg",
                   command.id == AASYSMB_DEL_CMD_MSG ? "AASYSMB_DEL_CMD_MSG" : "AASYSMB_UNPUBL_CMD_MSG",
                   AaSysComMsgGetSender(command.message), header.msgId, header.sicad, header.zone);
    if (auto item = findOwn(publications_, header.sicad, header.msgId); item != publications_.end())
        publications_.erase(item);
}

void AaMbLocalBroker::flush(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(dbg, aaMbFeature, "%s: Flush message received, mode 0x%X, sicad 0x%08X.",
                   "AaSysMbLocalHandleFlushMsg", header.oper, header.sicad);
    if (header.oper > EAaSysMbFlushMode_Both) {
        AaSysLogPrintE(
            err, aaMbFeature, "%s: Unknown flush mode 0x%X, sicad=0x%08X, sender=0x%08X, discarding message!",
            "AaSysMbLocalHandleFlushMsg", header.oper, header.sicad, AaSysComMsgGetSender(command.message));
        return;
    }
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(header.sicad);
    const auto fits = [&](const auto& item) {
        return (header.zone == EAaSysMbZone_Any || item.zone == header.zone) &&
               (cpid == 0xFFFF || AaSysComSicadGetCpid(item.client()) == cpid);
    };
    if (header.oper != EAaSysMbFlushMode_Subscriptions) {
        const size_t count = publications_.eraseIf(fits);
        AaSysLogPrintE(dbg, aaMbFeature, "%s: Flushing publications for publisher 0x%08X zone=0x%X: %zu",
                       "AaSysMbLocalFlushPublications", header.sicad, header.zone, count);
    }
    if (header.oper != EAaSysMbFlushMode_Publications) {
        const size_t count = subscriptions_.eraseIf(fits);
        AaSysLogPrintE(dbg, aaMbFeature, "%s: Flushing subscriptions for subscriber 0x%08X (zone=0x%X): %zu",
                       "AaSysMbLocalFlushSubscriptions", header.sicad, header.zone, count);
    }
}
