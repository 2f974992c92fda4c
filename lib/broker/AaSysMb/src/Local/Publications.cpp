// The local broker's publications: receives, delivers and keeps them.
#include "AaClock.h"
#include "AaRTOSLargeBlocks.h"
#include "AaReport.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include "Clients.h"
#include "LocalBroker.h"
#include "Print.h"
#include <new>

namespace {

SAaSysMbLocalPublication toPublication(const SAaSysMbHeader& header, const void* payload)
{
    const auto* data = static_cast<const u8*>(payload);
    return {header.sicad, header.msgId, header.zone, header.oper, header.rsv, {data, data + header.size}};
}

// Keeps back a publication, and drops the older ones that it would also replace in the storage. One that
// replaces none is dropped itself if too many wait already.
void keepBack(std::deque<AaMbMissed>& missed, AaMbMissed newest)
{
    constexpr size_t most = 1 << 20; // bytes, if all are as long as this one
    const bool perPublisher = newest.mode == EAaSysMbPublMode_KeptPerPublisher;
    if (newest.mode != EAaSysMbPublMode_NotKept)
        std::erase_if(missed, [&](const AaMbMissed& old) {
            return old.msgId == newest.msgId && (!perPublisher || old.publisher == newest.publisher);
        });
    else if (missed.size() * (sizeof newest + newest.data.size()) > most)
        return;
    missed.push_back(std::move(newest));
}

u32 readableBy(const SAaSysMbHeader& subscription, u32 rsv)
{
    return aaMbFormat(subscription.rsv) == aaMbOtherOrder ? aaMbMarked(rsv, aaMbOwnOrder) : rsv;
}

} // namespace

AaMbStatus AaMbLocalBroker::publish(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalHandlePublMsg";
    const SAaSysMbHeader& header = command.header;
    print.dbg(
        "%s: AASYSMB_PUBL_CMD_MSG received from 0x%08X (id=0x%04X publisher=0x%08X mode=0x%X zone=0x%X)",
        function, AaSysComMsgGetSender(command.message), header.msgId, header.sicad, header.oper,
        header.zone);
    if (header.oper > EAaSysMbPublMode_KeptUntilTaken) {
        print.wrn("%s: Unknown publication mode=0x%X msgId=0x%04X publisher=0x%08X sender=0x%08X. "
                  "Message discarded",
                  function, header.oper, header.msgId, header.sicad, AaSysComMsgGetSender(command.message));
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
    print.dbg(
        "%s: Received AASYSMB_FWD_CMD_MSG from 0x%08X msg=0x%04X publisher=0x%08X mode=0x%X operator=0x%X",
        "AaSysMbLocalHandleFwdCmdMsg", AaSysComMsgGetSender(command.message), header.msgId, header.sicad,
        header.oper, header.agent);
    const bool own = aaMbIsOwnNode(header.sicad);
    const bool untilTaken = header.oper == EAaSysMbPublMode_KeptUntilTaken;
    if (own && untilTaken && header.ch == aaMbChAgain && !untakenIds_.contains(header.msgId))
        return AaMbStatus::Accepted; // taken by a subscriber that the server does not know
    if (own && !makeRoom(command)) {
        print.wrn(
            "%s: Invalid publication, sending AASYSMB_DEL_CMD_MSG to server (msgId=0x%04X publisher=0x%08X)",
            "AaSysMbLocalSendDelCmdMsgToServer", header.msgId, header.sicad);
        sendDeleteToServer({0, aaMbOperRefused, 0, header.zone, header.sicad, 0, header.msgId, 0});
        aaReport(aaCodeBrokerSync, "Possible synchronization failure in SysMb proxy and server!");
        return AaMbStatus::Refused;
    }
    // A subscriber that asked only for stored publications has no subscription any more. It gets this one
    // even if this node has published a newer one since.
    const bool isLast =
        header.zone == aaMbZoneOne && subscriptions_.find(header.ch, header.msgId) == subscriptions_.end();
    // A publication from another node replaces those of this node. But it may be older if ch is not 0,
    // because it was itself handed over, and if there is no connection, because the server may still send
    // what had waited. Then this node's publications stay, and the server compares them when this node hands
    // over.
    for (auto i = publications_.first(header.msgId);
         !own && header.oper == EAaSysMbPublMode_KeptPerId && publications_.has(i, header.msgId);) {
        if (isLast || i->second.zone != EAaSysMbZone_Global)
            ++i;
        else if (header.ch != 0 || !server_.isOnline())
            return AaMbStatus::Accepted;
        else
            i = aaMbRemove(publications_, i);
    }
    if (header.zone == aaMbZoneOne) {
        deliver(header, command.data, header.ch, isLast);
        return AaMbStatus::Accepted;
    }
    const u32 receivers = own ? serveAndKeep(command) : serve(command);
    // Send the publication back if no subscriber here took it. The publisher's node gets every forward, so it
    // does this only if the server may still list an ended subscriber there.
    if (untilTaken && receivers == 0 && (!own || abandonedIds_.contains(header.msgId)))
        server_.sendCommand(AASYSMB_FWD_CMD_MSG, header, command.data);
    return AaMbStatus::Accepted;
}

u32 AaMbLocalBroker::serveAndKeep(const AaMbCommand& command)
{
    const u32 receivers = serve(command);
    const u32 mode = command.header.oper;
    const bool untaken = mode == EAaSysMbPublMode_KeptUntilTaken && receivers == 0;
    if (untaken)
        untakenIds_.insert(command.header.msgId);
    else if (mode == EAaSysMbPublMode_KeptUntilTaken)
        untakenIds_.erase(command.header.msgId);
    if (untaken || mode == EAaSysMbPublMode_KeptPerId || mode == EAaSysMbPublMode_KeptPerPublisher)
        store(command);
    return receivers;
}

bool AaMbLocalBroker::makeRoom(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalPublicationCheckAndDeleteOld";
    const SAaSysMbHeader& header = command.header;
    print.dbg("%s: Checking validity of the publication id 0x%04X, publisher 0x%08X, mode 0x%X", function,
              header.msgId, header.sicad, header.oper);
    if (header.oper == EAaSysMbPublMode_NotKept || header.oper > EAaSysMbPublMode_KeptUntilTaken)
        return true;
    const bool perPublisher = header.oper == EAaSysMbPublMode_KeptPerPublisher;
    for (auto i = publications_.first(header.msgId); publications_.has(i, header.msgId);) {
        const SAaSysMbLocalPublication& old = i->second;
        if (perPublisher && old.mode != header.oper) {
            print.err("%s: Invalid publication msgId=0x%04X client=0x%08X, mode=0x%04X", function,
                      header.msgId, old.publisher, old.mode);
            aaReport(aaCodeBrokerPublication, "Invalid publication detected by AaSysMb.");
            return false;
        }
        if (perPublisher && old.publisher != header.sicad) {
            ++i;
            continue;
        }
        if (perPublisher)
            print.dbg("%s: Publication ok, old one (msgId=0x%04X publisher=0x%08X mode=0x%X) will be removed",
                      function, header.msgId, old.publisher, old.mode);
        else
            print.dbg("%s: Publication ok, old one (publisher 0x%08X, mode 0x%X) will be removed", function,
                      old.publisher, old.mode);
        i = aaMbRemove(publications_, i);
    }
    return true;
}

void AaMbLocalBroker::store(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalPublicationAdd";
    const SAaSysMbHeader& header = command.header;
    try {
        SAaSysMbLocalPublication publication = toPublication(header, command.data);
        publication.published = published_;
        publications_.add(std::move(publication));
    } catch (const std::bad_alloc&) {
        print.err("%s: Unable to allocate memory for new publication (size=%u)", function, header.size);
        return;
    }
    print.dbg("%s: New publication added to local storage, msgId 0x%x, publisher 0x%x, zone 0x%x, mode 0x%x, "
              "reserved 0x%x",
              function, header.msgId, header.sicad, header.zone, header.oper, header.rsv);
}

u32 AaMbLocalBroker::serve(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalServePublicationToSubscribers";
    const SAaSysMbHeader& header = command.header;
    print.dbg("%s: Publication ID=0x%04X publisher=0x%08X mode=0x%X zone=0x%X is served to subscribers",
              function, header.msgId, header.sicad, header.oper, header.zone);
    const bool foreign = header.zone == EAaSysMbZone_Global && !aaMbIsOwnNode(header.sicad);
    u32 served = 0;
    for (auto i = subscriptions_.first(header.msgId); subscriptions_.has(i, header.msgId);) {
        const SAaSysMbLocalSubscription& subscription = i->second;
        // A KeptUntilTaken publication would be lost if only ended subscribers got it.
        const bool needsReceiver = header.oper == EAaSysMbPublMode_KeptUntilTaken && served == 0;
        if (aaMbIsGone(subscription.owner, subscription.subscriber) ||
            (needsReceiver && !aaMbCanReceive(subscription))) {
            if (subscription.zone == EAaSysMbZone_Global)
                abandon(subscription.subscriber, subscription.msgId, subscription.mode);
            i = aaMbRemove(subscriptions_, i);
            continue;
        }
        if (foreign && subscription.zone != header.zone) {
            print.dbg("%s: Ignoring global publication 0x%04X for local subscription 0x%08X "
                      "mode=0x%X(publisher=0x%08X)",
                      function, header.msgId, subscription.subscriber, subscription.mode, header.sicad);
            ++i;
            continue;
        }
        const bool isOneShot = subscription.mode == EAaSysMbSubsMode_OneShot;
        deliver(header, command.data, subscription.subscriber, isOneShot);
        ++served;
        if (isOneShot)
            i = aaMbRemove(subscriptions_, i);
        else
            ++i;
    }
    return served;
}

void AaMbLocalBroker::deliver(const SAaSysMbHeader& publication, const void* data, TAaSysComSicad subscriber,
                              bool isLast)
{
    const auto& [agent, mode, ch, zone, publisher, size, msgId, rsv] = publication;
    // A subscriber may wait for one publication and leave its other messages unread. Stored ones can be many.
    auto* missed = isLast && zone != aaMbZoneOne ? nullptr : missedBy(subscriber, size);
    if (!missed &&
        !AaSysMbLocalPublicationCreateAndSendToSubscriber(msgId, data, size, rsv, publisher, subscriber))
        missed = &behind_[subscriber];
    if (missed)
        keepBack(*missed, {toPublication(publication, data), isLast, aaSysComOwnerOf(subscriber)});
}

std::deque<AaMbMissed>* AaMbLocalBroker::missedBy(TAaSysComSicad subscriber, u32 nextSize)
{
    auto known = behind_.find(subscriber);
    if (known == behind_.end()) {
        constexpr u32 tightPercent = 50; // below this pool usage, subscribers may leave any number unread
        if (aaSysComKeepsUp(subscriber, nextSize) || AaSysComGetIpcMessagePoolUsage() < tightPercent)
            return nullptr;
        const u64 now = aaNow(); // report a slow reader once a minute, not each time that it falls behind
        std::erase_if(reportedBehind_,
                      [now](const auto& reported) { return now - reported.second >= 60 * aaSecond; });
        if (reportedBehind_.try_emplace(subscriber, now).second)
            print.wrn("%s: 0x%08X leaves its messages unread, publications are kept back", "isBehind",
                      subscriber);
        known = behind_.try_emplace(subscriber).first;
    }
    return &known->second;
}

u32 AaMbLocalBroker::sendMissed()
{
    constexpr u32 pauseUs = 10'000;
    if (behind_.empty())
        return AASYSCOM_WAIT_FOREVER;
    i32 free = AaSysComGetIpcMessagePoolFreeSize(); // asking again for each subscriber takes too long
    for (auto i = behind_.begin(); i != behind_.end();) {
        auto& [subscriber, missed] = *i;
        for (auto next = missed.begin();
             next != missed.end() && aaSysComKeepsUp(subscriber, u32(next->data.size()), free);
             free = AaSysComGetIpcMessagePoolFreeSize()) {
            const bool isWanted =
                next->owner == aaSysComOwnerOf(subscriber) &&
                (next->isLast || subscriptions_.find(subscriber, next->msgId) != subscriptions_.end());
            if (!isWanted || (AaRtos::poolHasRoom(0, next->data.size()) &&
                              AaSysMbLocalPublicationCreateAndSendToSubscriber(
                                  next->msgId, next->data.data(), u16(next->data.size()), next->rsv,
                                  next->publisher, subscriber)))
                next = missed.erase(next);
            else if (next->mode == EAaSysMbPublMode_NotKept)
                next = missed.erase(next); // later ones neither overtake it nor wait for it
            else
                ++next; // a shorter one may find room
        }
        i = missed.empty() ? behind_.erase(i) : std::next(i);
    }
    return behind_.empty() ? AASYSCOM_WAIT_FOREVER : pauseUs;
}

u32 AaMbLocalBroker::sendStored(const SAaSysMbHeader& subscription, bool local)
{
    const TAaSysComMsgId msgId = subscription.msgId;
    u32 sent = 0;
    for (auto i = publications_.first(msgId); publications_.has(i, msgId);) {
        const auto& [publisher, id, zone, mode, rsv, data, published] = i->second;
        if ((zone == EAaSysMbZone_Local) != local) {
            ++i;
            continue;
        }
        const TAaSysComSicad subscriber = subscription.sicad;
        const SAaSysMbHeader header = {
            0, mode, subscriber, aaMbZoneOne, publisher, u16(data.size()), id, readableBy(subscription, rsv)};
        const auto send = [&] {
            deliver(header, data.data(), subscriber, subscription.oper != EAaSysMbSubsMode_All);
            return true;
        };
        // If the pool has no room for the way through the server, the subscriber gets the publication later.
        if (subscription.oper == aaMbOperSendStored && mode == EAaSysMbPublMode_KeptUntilTaken &&
            !server_.isOnThisNode()) {
            if (!aaSysComReaches(AaSysComSicadGetNid(subscriber), send)) {
                server_.noteLoss(); // the next handover brings it to the subscriber through the server
                ++i;
                continue;
            }
        } else if (subscription.oper != aaMbOperReturnStored ||
                   !server_.sendCommand(AASYSMB_FWD_CMD_MSG, header, data.data())) {
            send();
        }
        ++sent;
        if (mode == EAaSysMbPublMode_KeptUntilTaken) {
            untakenIds_.erase(msgId);
            i = aaMbRemove(publications_, i);
        } else {
            ++i;
        }
    }
    return sent;
}

void AaMbLocalBroker::unpublish(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    if (command.id == AASYSMB_DEL_CMD_MSG)
        print.dbg("%s: Received AASYSMB_DEL_CMD_MSG message from 0x%08X (msgId=0x%04X sicad=0x%04X)",
                  "AaSysMbLocalHandleDelCmdMsg", sender, header.msgId, header.sicad);
    else
        print.dbg("%s: AASYSMB_UNPUBL_CMD_MSG received from 0x%08X (id=0x%04X, publisher=0x%08X zone=0x%X)",
                  "AaSysMbLocalHandleUnpublMsg", sender, header.msgId, header.sicad, header.zone);
    if (auto item = aaMbFindOwn(publications_, header.sicad, header.msgId); item != publications_.end())
        aaMbRemove(publications_, item);
}
