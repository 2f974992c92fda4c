// The local broker's subscriptions: local ones come from clients, global ones from the server.
#include "AaGuards.h"
#include "AaMessage.h"
#include "Clients.h"
#include "LocalBroker.h"
#include "Print.h"
#include <new>

// The mode decides what happens after the checks. All gets what is stored and is then booked,
// NewOnly is only booked, and ExistOnly is not booked. OneShot is booked only if nothing stored
// could be sent, because one delivery uses it up.
void AaMbLocalBroker::subscribe(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalHandleSubsMsg";
    const SAaSysMbHeader& header = command.header;
    print.dbg(
        "%s: AASYSMB_SUBS_CMD_MSG received (Id=0x%04X subscriber=0x%08X mode=0x%X zone=0x%X sender=0x%08X)",
        function, header.msgId, header.sicad, header.oper, header.zone,
        AaSysComMsgGetSender(command.message));
    const AaSysComOwner owner = aaSysComOwnerOf(header.sicad); // read first, because it may end at any time
    // Both checks come before sendStored, so a repeated subscription does not get the stored
    // publications a second time.
    if (isSubscribed(command) || aaMbHasLeft(command))
        return;
    if (header.oper > EAaSysMbSubsMode_OneShot) {
        print.wrn("%s: Unknown subscription mode 0x%X (msgId=0x%04X subscriber=0x%08X zone=0x%X rsv=0x%08X "
                  "sender=0x%08X) message discarded",
                  function, header.oper, header.msgId, header.sicad, header.zone, header.rsv,
                  AaSysComMsgGetSender(command.message));
        return;
    }
    u32 sent = 0;
    if (header.oper != EAaSysMbSubsMode_NewOnly) {
        // The first call covers the global publications, the second one the local ones. OneShot
        // needs the sum of both to know whether it has been served.
        sent = sendStored(header, false);
        sent += sendStored(header, true);
    }
    if (header.oper == EAaSysMbSubsMode_ExistOnly || (header.oper == EAaSysMbSubsMode_OneShot && sent != 0))
        return;
    book(header, owner);
}

// Handles subscriptions that the server passes on. For a subscriber on another node, this broker
// only contributes its stored global publications. One on this node is treated much as in
// subscribe, but the server has a record of it too, which must not outlive the subscription.
void AaMbLocalBroker::subscribeGlobally(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalHandleSndCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    print.dbg("%s: Received AASYSMB_SND_CMD_MSG message from server 0x%08X (0x%X 0x%08X 0x%X 0x%04X)",
              function, sender, header.oper, header.sicad, header.zone, header.msgId);
    if (header.zone != EAaSysMbZone_Global) {
        print.wrn("%s: Unexpected subscription in zone 0x%X. Ignoring subscription 0x%04X subscriber=0x%08X "
                  "mode=0x%X sender=0x%08X",
                  function, header.zone, header.msgId, header.sicad, header.oper, sender);
        return;
    }
    // A remote subscriber is not booked here, and local publications are not offered to it.
    if (!aaMbIsOwnNode(header.sicad)) {
        if (header.oper != EAaSysMbSubsMode_NewOnly)
            sendStored(header, false);
        return;
    }
    if (header.oper > EAaSysMbSubsMode_OneShot)
        return; // an older node reports that it has sent its stored publications
    const AaSysComOwner owner = aaSysComOwnerOf(header.sicad);
    if (isSubscribed(command))
        return;
    // Just returning would leave the server with a record of a subscriber that has left.
    if (aaMbHasLeft(command))
        return abandon(header.sicad, header.msgId, header.oper);
    // Counted apart, unlike in subscribe, because the server has to be told only when local
    // publications alone have served a one-shot subscription.
    u32 global = 0, local = 0;
    if (header.oper != EAaSysMbSubsMode_NewOnly) {
        global = sendStored(header, false);
        local = sendStored(header, true);
    }
    if (header.oper == EAaSysMbSubsMode_OneShot && local != 0 && global == 0) {
        // A local publication has used up the subscription, and the server does not know that.
        sendDeleteToServer(header);
        print.dbg("%s: AASYSMB_DEL_CMD_MSG sent to server 0x%08X msgId=0x%04X subscriber=0x%08X "
                  "mode=0x%X zone=0x%X",
                  "AaSysMbLocalRemoveSubscriptionInServer", server_.serverAddress(), header.msgId,
                  header.sicad, header.oper, header.zone);
    }
    // A one-shot subscription with global 0 and local 1 has been deleted at the server above and
    // is not booked. With 0 and 0 it is booked and waits for its first publication.
    if (header.oper == EAaSysMbSubsMode_All || header.oper == EAaSysMbSubsMode_NewOnly ||
        (header.oper == EAaSysMbSubsMode_OneShot && global + local == 0))
        book(header, owner);
}

// Remembers the id in any case, but asks the server to delete its record only while online and
// only if no living new owner can be behind the address. That holds if no subscriber is recorded
// for the CPID, if the recorded one is gone, or if no live thread has the CPID.
void AaMbLocalBroker::abandon(TAaSysComSicad subscriber, TAaSysComMsgId msgId, u32 mode)
{
    abandonedIds_.insert(msgId);
    // If a new owner has subscribed with this address, the server's record may be its own.
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(subscriber);
    // The default value unknown equals what aaMbLastSubscriber returns when there is no table.
    const AaSysComOwner last = aaMbLastSubscriber(EAaSysMbZone_Global, cpid), unknown;
    if (server_.isOnline() &&
        (last == unknown || aaMbIsGone(last, subscriber) || !aaThreadAlive(AaSysComUserQueryEuid(cpid))))
        sendDeleteToServer({0, mode, 0, EAaSysMbZone_Global, subscriber, 0, msgId, 0});
}

// More than a query: a record whose owner is gone is removed on the way. The callers rely on this,
// because otherwise the next owner of the address would be refused as a duplicate.
bool AaMbLocalBroker::isSubscribed(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    const auto present = subscriptions_.find(header.sicad, header.msgId);
    if (present == subscriptions_.end())
        return false;
    // The key is only address and message id, so a match may still belong to the previous owner of
    // the address.
    if (aaMbIsGone(present->second.owner, header.sicad)) {
        aaMbRemove(subscriptions_, present);
        return false;
    }
    print.inf(
        "%s: Subscriber 0x%08X already subscribed msg 0x%04X, ignoring subscription (mode=0x%X zone=0x%X "
        "rsv=0x%X sender=0x%08X)",
        "AaSysMbLocalSubscriptionFind", header.sicad, header.msgId, header.oper, header.zone, header.rsv,
        AaSysComMsgGetSender(command.message));
    return true;
}

void AaMbLocalBroker::book(const SAaSysMbHeader& subscription, const AaSysComOwner& owner)
{
    constexpr auto* function = "AaSysMbLocalSubscriptionBook";
    const auto& [agent, mode, ch, zone, subscriber, size, msgId, rsv] = subscription;
    // A lack of memory costs this one subscription and does not end the broker.
    try {
        subscriptions_.add({subscriber, msgId, mode, zone, owner});
    } catch (const std::bad_alloc&) {
        print.err("%s: Unable to allocate memory for new subscription", function);
        return;
    }
    print.dbg("%s: Added new subscription (client=0x%08x, msg=0x%04X, mode=0x%X, zone=0x%X)", function,
              subscriber, msgId, mode, zone);
}

void AaMbLocalBroker::unsubscribe(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    print.dbg("%s: AASYSMB_UNSUBS_CMD_MSG received from 0x%08X (id=0x%04X subscriber=0x%08X zone=0x%X)",
              "AaSysMbLocalHandleUnsubsMsg", AaSysComMsgGetSender(command.message), header.msgId,
              header.sicad, header.zone);
    // The zone is only logged, since address and id identify the subscription. If there is none,
    // the command has no effect.
    if (auto item = aaMbFindOwn(subscriptions_, header.sicad, header.msgId); item != subscriptions_.end())
        aaMbRemove(subscriptions_, item);
}
