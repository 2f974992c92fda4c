// What the server does with each global command: it keeps a record and tells the local brokers concerned.
#include "AaError.h"
#include "AaSysCom.h"
#include "Server.h"

namespace {

constexpr u32 marks = aaMbRawMark | aaMbReplyMark;

void withoutMarks(SAaSysMbHeader& header)
{
    header.rsv &= ~marks;
}

const char* nameOf(TAaSysComMsgId command)
{
    switch (command) {
    case AASYSMB_SND_CMD_MSG:
        return "AASYSMB_SND_CMD_MSG";
    case AASYSMB_DEL_CMD_MSG:
        return "AASYSMB_DEL_CMD_MSG";
    case AASYSMB_UNSUBS_CMD_MSG:
        return "AASYSMB_UNSUBS_CMD_MSG";
    default:
        return "AASYSMB_FLUSH_CMD_MSG";
    }
}

} // namespace

bool AaMbServer::send(TAaSysComMsgId id, SAaSysMbHeader header, TAaSysComNid node, TAaSysComSicad sender)
{
    header.agent = aaMbAgentServer;
    const TAaSysComSicad broker = AaSysComSicadGet(AASYSMB_LOCAL_CPID, node);
    void* message = aaMbCreate(id, header, broker);
    if (!message) {
        AaSysLogPrintE(err(), aaMbServerFeature, "%s: Unable to create message %s to 0x%04X node proxy",
                       "AaSysMbServerSendToProxy", nameOf(id), node);
        return false;
    }
    AaSysComMsgSendS(&message, sender ? sender : address_);
    AaSysLogPrintE(
        dbg(), aaMbServerFeature, "%s: Sent %s (0x%04X) msgId=0x%04X sicad=0x%08X zone=0x%X to 0x%08X",
        "AaSysMbServerSendToProxy", nameOf(id), id, header.msgId, header.sicad, header.zone, broker);
    return true;
}

void AaMbServer::add(Records& records, const SAaSysMbHeader& item)
{
    AaSysLogPrintE(dbg(), aaMbServerFeature,
                   "%s: Adding element with id 0x%x, customer 0x%x, mode 0x%x to the server storage.",
                   "AaSysMbServerAdd", item.msgId, item.sicad, item.oper);
    records.add({item.sicad, item.msgId, item.oper});
}

AaMbServer::Records::Iterator AaMbServer::remove(Records& records, Records::Iterator record)
{
    tellRemoved(record->second);
    return records.erase(record);
}

void AaMbServer::removeOf(Records& records, const SAaSysMbHeader& item)
{
    if (const auto record = records.find(item.sicad, item.msgId); record != records.end())
        remove(records, record);
    else
        AaSysLogPrintE(dbg(), aaMbServerFeature,
                       "%s: Element with msgId 0x%x, sicad 0x%x not found. Nothing deleted.",
                       "AaSysMbServerFindAndRemoveOne", item.msgId, item.sicad);
}

void AaMbServer::tellRemoved(const AaMbServerRecord& record)
{
    AaSysLogPrintE(dbg(), aaMbServerFeature,
                   "%s: Removing element with msgId 0x%04X, sicad 0x%08X, mode 0x%X",
                   "AaSysMbServerRemoveElement", record.msgId, record.sicad, record.mode);
}

void AaMbServer::sendDelete(TAaSysComNid node, TAaSysComSicad publisher, TAaSysComMsgId msgId)
{
    send(AASYSMB_DEL_CMD_MSG, {0, 0, 0, 0, publisher, 0, msgId, 0}, node);
}

void AaMbServer::publish(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandlePublCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    AaSysLogPrintE(
        dbg(), aaMbServerFeature,
        "%s: Received AASYSMB_PUBL_CMD_MSG message (id 0x%04X, publisher 0x%08X, mode 0x%X, agent 0x%X)",
        function, header.msgId, header.sicad, header.oper, header.agent);
    AaMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        AaSysLogPrintE(
            err(), aaMbServerFeature,
            "%s: Node 0x%x not found in storage (published ID 0x%04X, publisher 0x%08X, sender 0x%08X)",
            function, AaSysComSicadGetNid(header.sicad), header.msgId, header.sicad, sender);
        return;
    }
    bool kept = true;
    switch (header.oper) {
    case EAaSysMbPublMode_NotKept:
        forward(command);
        kept = false;
        break;
    case EAaSysMbPublMode_KeptPerId:
        removePublications(command);
        forward(command);
        break;
    case EAaSysMbPublMode_KeptPerPublisher:
        if (!removeOwnPublication(command)) {
            aaMbReply(command, AaMbStatus::Refused, AASYSMB_SERVER_CPID);
            return;
        }
        forward(command);
        break;
    case EAaSysMbPublMode_KeptUntilTaken: {
        removePublications(command);
        const Forwarded forwarded = forward(command);
        kept = forwarded.subscriptions == 0;
        if (forwarded.elsewhere) // the publisher's own node may have had no taker, and kept it
            sendDelete(node->id, header.sicad, header.msgId);
        break;
    }
    default:
        AaSysLogPrintE(
            wrn(), aaMbServerFeature,
            "%s: Received publish message with unknown publication mode 0x%x! client=0x%08X sender=0x%08X",
            "AaSysMbServerCheckPublishModeAndForwardToProxies", header.oper, header.sicad, sender);
        return;
    }
    if (kept)
        add(node->publications, header);
}

void AaMbServer::removePublications(const AaMbCommand& newer)
{
    const SAaSysMbHeader& header = newer.header;
    u32 otherMode = 0;
    AaMbServerRecord last = {};
    for (AaMbServerNode& node : nodes_)
        for (auto i = node.publications.first(header.msgId); node.publications.has(i, header.msgId);) {
            const AaMbServerRecord& record = i->second;
            if (node.id !=
                AaSysComSicadGetNid(header.sicad)) // that one replaces its own when the forward arrives
                sendDelete(node.id, record.sicad, record.msgId);
            if (record.mode != header.oper) {
                last = record;
                ++otherMode;
            }
            i = remove(node.publications, i);
        }
    if (otherMode == 0)
        return;
    AaSysLogPrintE(
        wrn(), aaMbServerFeature,
        "%s: ID=0x%04X mode=0x%X publisher=0x%08X was published before in mode=0x%X by 0x%08X (%u deleted)",
        "AaSysMbServerDeleteAllExistingPublications", header.msgId, header.oper, header.sicad, last.mode,
        last.sicad, otherMode);
    note(stats_.lastInvalidPubs, stats_.invalidPubs);
}

bool AaMbServer::removeOwnPublication(const AaMbCommand& newer)
{
    const SAaSysMbHeader& header = newer.header;
    for (AaMbServerNode& node : nodes_)
        for (auto i = node.publications.first(header.msgId); node.publications.has(i, header.msgId); ++i)
            if (i->second.mode != header.oper) {
                AaSysLogPrintE(
                    err(), aaMbServerFeature,
                    "%s: Publication (id 0x%04X) received in mode 0x%X, but published already in mode 0x%X. "
                    "Discarding publication. Sicad=0x%08X sender=0x%08X",
                    "AaSysMbServerGetKeepManyPublication", header.msgId, header.oper, i->second.mode,
                    header.sicad, AaSysComMsgGetSender(newer.message));
                note(stats_.lastInvalidPubs, stats_.invalidPubs);
                return false;
            }
    for (AaMbServerNode& node : nodes_)
        if (auto i = node.publications.find(header.sicad, header.msgId); i != node.publications.end())
            remove(node.publications, i);
    return true;
}

AaMbServer::Forwarded AaMbServer::forward(const AaMbCommand& publication)
{
    constexpr auto* function = "AaSysMbServerFwdPublicationToProxies";
    const SAaSysMbHeader& header = publication.header;
    const TAaSysComNid publisher = AaSysComSicadGetNid(header.sicad);
    AaSysLogPrintE(dbg(), aaMbServerFeature, "%s: Forwarding publication 0x%04X to subscribe proxies",
                   function, header.msgId);
    Forwarded result;
    u32 nodes = 0;
    for (AaMbServerNode& node : nodes_) {
        SAaSysMbHeader copy = header;
        auto& subscriptions = node.subscriptions;
        if (node.id != publisher) {
            if (!subscriptions.has(subscriptions.first(header.msgId), header.msgId))
                continue;
            withoutMarks(copy); // the publisher's own local broker answers him
        } else if (header.agent == aaMbAgentLocal) {
            AaSysLogPrintE(
                dbg(), aaMbServerFeature,
                "%s: Publication 0x%04X mode 0x%X received as buffered from proxy 0x%08X, client=0x%08X",
                function, header.msgId, header.oper, AaSysComMsgGetSender(publication.message), header.sicad);
            trace(node, header, true);
            continue;
        }
        if (!forwardTo(node, copy, publication.data))
            continue;
        ++nodes;
        for (auto i = subscriptions.first(header.msgId); subscriptions.has(i, header.msgId);) {
            ++result.subscriptions;
            result.elsewhere |= node.id != publisher;
            if (i->second.mode == EAaSysMbSubsMode_OneShot)
                i = remove(subscriptions, i);
            else
                ++i;
        }
    }
    AaSysLogPrintE(dbg(), aaMbServerFeature,
                   "%s: Publication 0x%04X forwarded to %u nodes, %u matching subscriptions found", function,
                   header.msgId, nodes, result.subscriptions);
    return result;
}

bool AaMbServer::forwardTo(AaMbServerNode& node, SAaSysMbHeader header, const void* data)
{
    header.agent = aaMbAgentServer;
    void* message =
        aaMbCreate(AASYSMB_FWD_CMD_MSG, header, AaSysComSicadGet(AASYSMB_LOCAL_CPID, node.id), data);
    if (!message) {
        AaSysLogPrintE(err(), aaMbServerFeature,
                       "%s: Unable to create message AASYSMB_FWD_CMD_MSG to 0x%04X node proxy",
                       "AaSysMbServerFwdPublicationToProxy", node.id);
        return false;
    }
    if (aaMbFormat(header.rsv) >= 2)
        AaSysComMsgSetApf(message, 2);
    AaSysLogPrintE(dbg(), aaMbServerFeature,
                   "%s: Forwarding publication id 0x%04X to %s node 0x%04X proxy reserved=0x%08X APF=%u",
                   "AaSysMbServerFwdPublicationToProxy", header.msgId,
                   node.id == AaSysComSicadGetNid(header.sicad) ? "publishing" : "", node.id, header.rsv,
                   aaMbFormat(header.rsv));
    AaSysComMsgSendS(&message, address_);
    return true;
}

void AaMbServer::subscribe(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleSubsCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    AaSysLogPrintE(
        dbg(), aaMbServerFeature,
        "%s: Received subscribe message (0x%x): agent 0x%x zone 0x%x subscriber 0x%x mode 0x%x message 0x%x",
        function, command.id, header.agent, header.zone, header.sicad, header.oper, header.msgId);
    AaMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        AaSysLogPrintE(err(), aaMbServerFeature,
                       "%s: Subscribe aborted. Could not find node 0x%x, client=0x%08X, sender=0x%08X",
                       function, AaSysComSicadGetNid(header.sicad), header.sicad, sender);
        return;
    }
    if (node->subscriptions.find(header.sicad, header.msgId) != node->subscriptions.end()) {
        AaSysLogPrintE(
            wrn(), aaMbServerFeature,
            "%s: Subscriber 0x%x already subscribed message 0x%x, ignoring subscription. Sender 0x%08X",
            function, header.sicad, header.msgId, sender);
        note(stats_.lastInvalidSubs, stats_.invalidSubs);
        aaMbReply(command, AaMbStatus::Refused, AASYSMB_SERVER_CPID);
        if (header.agent !=
            aaMbAgentLocal) { // only its local broker knows whether the one we have is still alive
            SAaSysMbHeader known = header;
            known.ch = aaMbChKnown;
            withoutMarks(known);
            send(AASYSMB_SND_CMD_MSG, known, node->id);
        }
        return;
    }
    if (header.oper > EAaSysMbSubsMode_OneShot) {
        AaSysLogPrintE(wrn(), aaMbServerFeature,
                       "%s: Received subscribe message with unknown mode 0x%x! client=0x%08X sender=0x%08X",
                       function, header.oper, header.sicad, sender);
        return;
    }
    const u32 answering = announce(command);
    if (header.oper == EAaSysMbSubsMode_ExistOnly ||
        (header.oper == EAaSysMbSubsMode_OneShot && answering != 0))
        return;
    add(node->subscriptions, header);
}

u32 AaMbServer::announce(const AaMbCommand& subscription)
{
    const SAaSysMbHeader& header = subscription.header;
    const TAaSysComNid subscriber = AaSysComSicadGetNid(header.sicad);
    const bool wantsStored = header.oper != EAaSysMbSubsMode_NewOnly;
    u32 answering = 0;
    bool answeredElsewhere = false;
    for (AaMbServerNode& node : nodes_) {
        if (node.id == subscriber) {
            if (header.agent == aaMbAgentLocal) {
                AaSysLogPrintE(dbg(), aaMbServerFeature,
                               "%s: Subscription 0x%x received as buffered from proxy 0x%08X, client=0x%08X",
                               "AaSysMbServerSendSndCmdToProxies", header.msgId,
                               AaSysComMsgGetSender(subscription.message), header.sicad);
                trace(node, header, false);
                continue;
            }
            if (!send(AASYSMB_SND_CMD_MSG, header, node.id))
                break;
            if (wantsStored && takeStored(node, header.msgId))
                ++answering;
        } else if (wantsStored &&
                   node.publications.has(node.publications.first(header.msgId), header.msgId)) {
            SAaSysMbHeader request = header;
            request.oper = aaMbOperSendStored;
            withoutMarks(request);
            if (!send(AASYSMB_SND_CMD_MSG, request, node.id))
                break;
            takeStored(node, header.msgId);
            ++answering;
            answeredElsewhere = true;
        }
    }
    if (header.oper == EAaSysMbSubsMode_OneShot &&
        answeredElsewhere) // which the subscriber's node can't know
        send(AASYSMB_UNSUBS_CMD_MSG, {0, 0, 0, header.zone, header.sicad, 0, header.msgId, 0}, subscriber);
    return answering;
}

// True when the node has a publication of the id. One that is kept until taken is taken now.
bool AaMbServer::takeStored(AaMbServerNode& node, TAaSysComMsgId msgId)
{
    const auto first = node.publications.first(msgId);
    if (!node.publications.has(first, msgId))
        return false;
    if (first->second.mode == EAaSysMbPublMode_KeptUntilTaken) {
        sendDelete(node.id, first->second.sicad, msgId);
        remove(node.publications, first);
    }
    return true;
}

void AaMbServer::unsubscribe(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleUnsubsCmdMsg";
    const SAaSysMbHeader& header = command.header;
    AaSysLogPrintE(dbg(), aaMbServerFeature,
                   "%s: AASYSMB_UNSUBS_CMD_MSG (0x%04X) message received, msgId=0x%04X, sicad=0x%08X",
                   function, command.id, header.msgId, header.sicad);
    AaMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        AaSysLogPrintE(wrn(), aaMbServerFeature,
                       "%s: Can't unsubscribe for sicad 0x%08X msgId 0x%04X - node 0x%04X not found.",
                       function, header.sicad, header.msgId, AaSysComSicadGetNid(header.sicad));
        return;
    }
    removeOf(node->subscriptions, header);
    send(AASYSMB_UNSUBS_CMD_MSG, header, node->id, AaSysComMsgGetSender(command.message));
}

void AaMbServer::unpublish(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleUnpublCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    AaSysLogPrintE(dbg(), aaMbServerFeature,
                   "%s: AASYSMB_UNPUBL_CMD_MSG (0x%04X) message received, msgId=0x%04X sicad=0x%08X.",
                   function, command.id, header.msgId, header.sicad);
    AaMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        AaSysLogPrintE(wrn(), aaMbServerFeature,
                       "%s: Can't unpublish, node 0x%04X not found, client=0x%08X msgId=0x%04X sender=0x%08X",
                       function, AaSysComSicadGetNid(header.sicad), header.sicad, header.msgId, sender);
        return;
    }
    send(AASYSMB_DEL_CMD_MSG, header, node->id, sender);
    removeOf(node->publications, header);
}

void AaMbServer::flush(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleFlushMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    AaSysLogPrintE(dbg(), aaMbServerFeature, "%s: Flush message received with flush mode 0x%x, sicad 0x%x.",
                   function, header.oper, header.sicad);
    AaMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        AaSysLogPrintE(
            wrn(), aaMbServerFeature,
            "%s: Flush aborted. Could not find node 0x%04X in server storage, sicad=0x%08X, sender=0x%08X",
            function, AaSysComSicadGetNid(header.sicad), header.sicad, sender);
        return;
    }
    if (header.oper > EAaSysMbFlushMode_Both) {
        AaSysLogPrintE(wrn(), aaMbServerFeature,
                       "%s: Received flush message with unknown flush mode 0x%x! sicad=0x%08X sender=0x%08X",
                       function, header.oper, header.sicad, sender);
        return note(stats_.lastInvalidMode, stats_.invalidModes);
    }
    const TAaSysComNid id = node->id;
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(header.sicad);
    const auto fits = [&](const AaMbServerRecord& record) {
        const bool flushed = cpid == 0xFFFF || record.sicad == header.sicad;
        if (flushed)
            tellRemoved(record);
        return flushed;
    };
    if (header.oper == EAaSysMbFlushMode_Both && (cpid == 0 || cpid == 0xFFFF)) {
        AaSysLogPrintE(inf(), aaMbServerFeature,
                       "%s: Node 0x%04X has been removed (sicad=0x%08X sender=0x%08X)", function, id,
                       header.sicad, sender);
        note(stats_.lastNodeRemoved, stats_.nodesRemoved);
        removeNode(*node);
    } else {
        if (header.oper != EAaSysMbFlushMode_Subscriptions)
            node->publications.eraseIf(fits);
        if (header.oper != EAaSysMbFlushMode_Publications)
            node->subscriptions.eraseIf(fits);
    }
    send(AASYSMB_FLUSH_CMD_MSG, header, id, sender);
}

void AaMbServer::deleteRecord(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleDelCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    AaMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        AaSysLogPrintE(err(), aaMbServerFeature,
                       "%s: Could not find node 0x%04X in server storage, msgId=0x%04X, sender=0x%08X",
                       function, AaSysComSicadGetNid(header.sicad), header.msgId, sender);
        return;
    }
    const bool refused = header.oper == aaMbOperRefused;
    removeOf(refused ? node->publications : node->subscriptions, header);
    if (!refused)
        return;
    AaSysLogPrintE(wrn(), aaMbServerFeature,
                   "%s: Sync failure: msgId=0x%x, sicad=0x%x, zone=0x%x, size=0x%x, oper=0x%x, agent=0x%x, "
                   "channel=0x%x, "
                   "reserved=0x%x, sender=0x%x",
                   function, header.msgId, header.sicad, header.zone, header.size, header.oper, header.agent,
                   header.ch, header.rsv, sender);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, 0x10009, nullptr, 0, "Sync failure in AaSysMb!",
                          __FILE__, __LINE__);
}
