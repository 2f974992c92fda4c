// Records subscriptions, and announces them to the local brokers that keep publications for them.
#include "AaSysCom.h"
#include "Server.h"

void AaMbServer::subscribe(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleSubsCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    print(
        dbg(),
        "%s: Received subscribe message (0x%x): agent 0x%x zone 0x%x subscriber 0x%x mode 0x%x message 0x%x",
        function, command.id, header.agent, header.zone, header.sicad, header.oper, header.msgId);
    SAaSysMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        print(err(), "%s: Subscribe aborted. Could not find node 0x%x, client=0x%08X, sender=0x%08X",
              function, AaSysComSicadGetNid(header.sicad), header.sicad, sender);
        return;
    }
    if (const auto known = node->subscriptions.find(header.sicad, header.msgId);
        known != node->subscriptions.end() && !known->second.isListed && header.agent == aaMbAgentLocal) {
        node->subscriptions.erase(known);
    } else if (known != node->subscriptions.end()) {
        print(wrn(),
              "%s: Subscriber 0x%x already subscribed message 0x%x, ignoring subscription. Sender 0x%08X",
              function, header.sicad, header.msgId, sender);
        note(stats_.lastInvalidSubs, stats_.invalidSubs);
        AaSysMbSendReplyMsg(command, AaMbStatus::Refused, AASYSMB_SERVER_CPID);
        // The subscriber's local broker gets the subscription nevertheless. That broker also ignores it,
        // unless the recorded one belongs to an ended process.
        if (header.agent != aaMbAgentLocal) {
            SAaSysMbHeader known = header;
            known.rsv &= ~aaMbMarks;
            send(AASYSMB_SND_CMD_MSG, known, node->id);
        }
        return;
    }
    if (header.oper > EAaSysMbSubsMode_OneShot) {
        print(wrn(), "%s: Received subscribe message with unknown mode 0x%x! client=0x%08X sender=0x%08X",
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
    for (SAaSysMbServerNode& node : nodes_) {
        if (node.id == subscriber) {
            if (header.agent == aaMbAgentLocal) {
                print(dbg(), "%s: Subscription 0x%x received as buffered from proxy 0x%08X, client=0x%08X",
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
            if (!requestStored(node, header))
                continue; // the node is unreachable
            ++answering;
            answeredElsewhere = true;
        }
    }
    if (header.oper == EAaSysMbSubsMode_OneShot && answeredElsewhere) // the subscriber's node can't know that
        send(AASYSMB_UNSUBS_CMD_MSG, {0, 0, 0, header.zone, header.sicad, 0, header.msgId, 0}, subscriber);
    return answering;
}

bool AaMbServer::requestStored(SAaSysMbServerNode& node, SAaSysMbHeader subscription, u16 newest)
{
    const bool stays = subscription.oper == EAaSysMbSubsMode_All;
    const bool isOwn = node.id == AaSysComSicadGetNid(subscription.sicad);
    subscription.oper = stays && !isOwn ? aaMbOperReportStored : aaMbOperSendStored;
    subscription.ch = records_;
    subscription.size = newest;
    subscription.rsv &= ~aaMbMarks;
    if (!reaches(node.id, [&] { return send(AASYSMB_SND_CMD_MSG, subscription, node.id); }))
        return false;
    takeStored(node, subscription.msgId);
    return true;
}

void AaMbServer::repeatNewer(const AaMbCommand& command)
{
    SAaSysMbHeader subscription = command.header;
    SAaSysMbServerNode* const subscriber = nodeOf(subscription.sicad);
    if (!subscriber || subscriber->subscriptions.find(subscription.sicad, subscription.msgId) ==
                           subscriber->subscriptions.end())
        return;
    subscription.oper = EAaSysMbSubsMode_All;
    for (SAaSysMbServerNode& node : nodes_) {
        u16 newer = 0;
        for (auto i = node.publications.first(subscription.msgId);
             node.publications.has(i, subscription.msgId); ++i) {
            // Only the reporting node can have replaced a publication that each publisher has for itself. If
            // others were asked as well, nodes that publish often would cause more and more reports.
            const bool mayReplace =
                i->second.mode != EAaSysMbPublMode_KeptPerPublisher || node.id == subscription.size;
            // Both are counted back from now, so that the oldest publications don't become newer some day.
            newer += mayReplace && records_ - i->second.number < records_ - subscription.ch;
        }
        if (newer != 0) // while the node hands over again, its publications have another order here
            requestStored(node, subscription, node.traces ? 0 : newer);
    }
}

// Returns whether the node has a publication of this id. If its mode is KeptUntilTaken, it is taken now and
// removed.
bool AaMbServer::takeStored(SAaSysMbServerNode& node, TAaSysComMsgId msgId)
{
    const auto first = node.publications.first(msgId);
    if (!node.publications.has(first, msgId))
        return false;
    if (first->second.mode == EAaSysMbPublMode_KeptUntilTaken) {
        sendDelete(node.id, first->second.sicad, msgId);
        remove(node.publications, first);
        newest_[msgId] = {0, i64(aaNow())};
    }
    return true;
}

void AaMbServer::unsubscribe(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleUnsubsCmdMsg";
    const SAaSysMbHeader& header = command.header;
    print(dbg(), "%s: AASYSMB_UNSUBS_CMD_MSG (0x%04X) message received, msgId=0x%04X, sicad=0x%08X", function,
          command.id, header.msgId, header.sicad);
    SAaSysMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        print(wrn(), "%s: Can't unsubscribe for sicad 0x%08X msgId 0x%04X - node 0x%04X not found.", function,
              header.sicad, header.msgId, AaSysComSicadGetNid(header.sicad));
        return;
    }
    removeOf(node->subscriptions, header);
    send(AASYSMB_UNSUBS_CMD_MSG, header, node->id, AaSysComMsgGetSender(command.message));
}
