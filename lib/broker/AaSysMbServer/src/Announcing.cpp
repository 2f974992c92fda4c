// Records subscriptions, and announces them to the local brokers that keep publications for them.
#include "AaSysCom.h"
#include "AaSysComPoolRoom.h"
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
    const SAaSysMbServerNode& subscriber = *find(AaSysComSicadGetNid(header.sicad));
    const bool isHandedOver = header.agent == aaMbAgentLocal;
    // After a loss, subscribers for new publications only may have missed some.
    const bool wantsStored =
        header.oper != EAaSysMbSubsMode_NewOnly || (isHandedOver && subscriber.isResumed);
    u32 answering = 0;
    bool answeredElsewhere = false;
    for (SAaSysMbServerNode& node : nodes_) {
        if (&node == &subscriber) {
            if (isHandedOver) {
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
            SAaSysMbHeader request = header;
            const bool isCurrent = subscriber.takesStored && node.takesStored;
            // A publication for one taker goes straight to it: the only copy must not end with the server.
            const bool isForOne =
                node.publications.first(header.msgId)->second.mode == EAaSysMbPublMode_KeptUntilTaken;
            request.oper = isCurrent && !isForOne ? aaMbOperReturnStored : aaMbOperSendStored;
            request.rsv &= ~aaMbMarks;
            if (!aaSysComReaches(node.id, [&] { return send(AASYSMB_SND_CMD_MSG, request, node.id); }))
                continue;
            takeStored(node, header.msgId, isCurrent);
            ++answering;
            answeredElsewhere = true;
        }
    }
    if (header.oper == EAaSysMbSubsMode_OneShot && answeredElsewhere) // the subscriber's node can't know that
        send(AASYSMB_UNSUBS_CMD_MSG, {0, 0, 0, header.zone, header.sicad, 0, header.msgId, 0}, subscriber.id);
    return answering;
}

void AaMbServer::passOnStored(const AaMbCommand& publication)
{
    const SAaSysMbHeader& header = publication.header;
    SAaSysMbServerNode *const receiver = nodeOf(header.ch), *const publisher = nodeOf(header.sicad);
    if (!receiver || !receiver->takesStored || !publisher) // an older broker would return it again and again
        return;
    // If the publication has been replaced since the subscription, the subscriber already has the newer one.
    const auto subscription = receiver->subscriptions.find(header.ch, header.msgId);
    const auto stored = publisher->publications.find(header.sicad, header.msgId);
    if (subscription != receiver->subscriptions.end() &&
        (stored == publisher->publications.end() || stored->second.number > subscription->second.number))
        return;
    forwardTo(*receiver, header, publication.data);
}

// Returns whether the node has a publication of this id. If its mode is KeptUntilTaken, no other subscriber
// gets it from now on. isRequested: the node removes it when the server's request arrives, and not before.
bool AaMbServer::takeStored(SAaSysMbServerNode& node, TAaSysComMsgId msgId, bool isRequested)
{
    const auto first = node.publications.first(msgId);
    if (!node.publications.has(first, msgId))
        return false;
    if (first->second.mode == EAaSysMbPublMode_KeptUntilTaken) {
        if (!isRequested) {
            sendDelete(node.id, first->second.sicad, msgId);
            newest_[msgId].node = 0;
        }
        remove(node.publications, first);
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
