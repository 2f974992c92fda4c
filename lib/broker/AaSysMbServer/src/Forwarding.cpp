// Publications: the server records where they are stored and forwards them to the nodes that want them.
#include "AaSysCom.h"
#include "AaSysComPoolRoom.h"
#include "Server.h"
#include <limits>
#include <string_view>

namespace {

// Rounds 1 to 4 go to all subscribers. Round 5 goes to the publisher's node alone, which then
// keeps the publication.
constexpr u32 mostOffers = 4; // so that a node that always sends it back can't cause endless offers

// The digest covers the payload alone, and takeBack() compares it to tell whether a returned
// publication is the one on offer. It stays inside this process, so the hash needs no fixed
// definition.
size_t digestOf(const AaMbCommand& publication)
{
    return std::hash<std::string_view>()(
        {static_cast<const char*>(publication.data), publication.header.size});
}

// The time of publication, by aaNow(). It is negative if this machine started later. That of a publication
// that is handed over is rounded down, so that it doesn't replace one that followed within a millisecond.
i64 timeOf(const SAaSysMbHeader& publication)
{
    const u64 now = aaNow();
    // What a client publishes now gets the server's own time, and its ch is ignored.
    if (publication.agent != aaMbAgentLocal)
        return i64(now);
    if (publication.ch == 0)
        return std::numeric_limits<i64>::min(); // unknown, from an older broker: all others count as newer
    const i32 age = i32(aaMbClock(now) - publication.ch);
    // The age is in milliseconds. At 5000.7 ms an age of 200 gives 4800 ms, without the fraction.
    // If ch is ahead of the clock, the age is negative, and the result is limited to the present.
    return std::min((i64(now / aaMillisecond) - age) * i64(aaMillisecond), i64(now));
}

} // namespace

void AaMbServer::publish(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandlePublCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    print(dbg(),
          "%s: Received AASYSMB_PUBL_CMD_MSG message (id 0x%04X, publisher 0x%08X, mode 0x%X, agent 0x%X)",
          function, header.msgId, header.sicad, header.oper, header.agent);
    SAaSysMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        print(err(),
              "%s: Node 0x%x not found in storage (published ID 0x%04X, publisher 0x%08X, sender 0x%08X)",
              function, AaSysComSicadGetNid(header.sicad), header.msgId, header.sicad, sender);
        return;
    }
    const bool isHandedOver = header.agent == aaMbAgentLocal;
    const i64 published = timeOf(header);
    // Something newer from another node wins over what is handed over. If node 2 published at 5000
    // ms and node 1 hands over a publication of 4800 ms, node 1 is told to delete it. Equal times
    // don't count as newer.
    if (const auto newest = newest_.find(header.msgId); isHandedOver && newest != newest_.end() &&
                                                        newest->second.node != node->id &&
                                                        newest->second.published > published) {
        // The dropped item is traced as well, because it did arrive. Otherwise checkHandover()
        // would report it as not delivered.
        trace(*node, header, true);
        return sendDelete(node->id, header.sicad, header.msgId);
    }
    // A node hands over what it has when the server's answer arrives. What its clients have published since
    // the answer left is newer, and the node gets it next.
    if (isHandedOver && node->traces)
        for (auto i = node->publications.first(header.msgId); node->publications.has(i, header.msgId); ++i)
            if (i->second.isListed &&
                (header.oper != EAaSysMbPublMode_KeptPerPublisher || i->second.sicad == header.sicad))
                return trace(*node, header, true);
    bool kept = true;
    switch (header.oper) {
    case EAaSysMbPublMode_NotKept:
        forward(command);
        kept = false;
        break;
    case EAaSysMbPublMode_KeptPerId:
        // The time is remembered for the two modes with one publication per id, so that a later
        // hand-over can be compared with it.
        newest_[header.msgId] = {node->id, published};
        // The old records are removed before forward() runs, as its argument. The result tells
        // whether another node's publication was replaced, in which case even one that was handed
        // over goes back to its own node.
        forward(command, removePublications(command));
        break;
    case EAaSysMbPublMode_KeptPerPublisher:
        if (!removeOwnPublication(command)) {
            AaSysMbSendReplyMsg(command, AaMbStatus::Refused, AASYSMB_SERVER_CPID);
            // Without an answer, the node would treat the publication as lost. If it already has one of this
            // publisher, it refuses the new one itself and needs no answer.
            if (node->publications.find(header.sicad, header.msgId) == node->publications.end())
                send(AASYSMB_DEL_CMD_MSG,
                     {0, aaMbOperRefused, 0, header.zone, header.sicad, 0, header.msgId, 0}, node->id);
            return;
        }
        forward(command);
        break;
    case EAaSysMbPublMode_KeptUntilTaken: {
        newest_[header.msgId] = {node->id, published};
        // This must come before offer(), which may add the new record to the publisher's node.
        removePublications(command);
        AaMbCommand first = command;
        first.header.ch = 0; // this is the first offer, whatever a peer has written here
        return offer(first, *node, 1);
    }
    default:
        print(wrn(),
              "%s: Received publish message with unknown publication mode 0x%x! client=0x%08X sender=0x%08X",
              "AaSysMbServerCheckPublishModeAndForwardToProxies", header.oper, header.sicad, sender);
        return;
    }
    if (kept) {
        // A kept publication ends an open offer of the same id, so that takeBack() ignores copies
        // that come back late.
        offers_.erase(header.msgId);
        add(node->publications, header);
    }
}

// If no subscriber gets the publication, the publisher's node keeps it and the server records it
// there. Otherwise offers_ remembers the nodes that got it. With subscribers on nodes 2 and 3 that
// is {2, 3}, and the next round starts when both have sent it back.
void AaMbServer::offer(const AaMbCommand& publication, SAaSysMbServerNode& publisher, u32 round)
{
    const SAaSysMbHeader& header = publication.header;
    offers_.erase(header.msgId);
    Forwarded nodes;
    if (round <= mostOffers)
        nodes = forward(publication);
    else
        forwardTo(publisher, header, publication.data);
    // No node has the id 0, as connect() refuses it. While the publication is on offer, publish()
    // therefore drops an older one from any node that hands it over, the publisher's included.
    newest_[header.msgId].node = nodes.empty() ? publisher.id : 0;
    if (nodes.empty())
        return add(publisher.publications, header);
    // For a publisher on node 1, {1} sends no delete, while {2} and {1, 2} do.
    if (nodes != Forwarded{publisher.id}) // the publisher's node may have had no subscriber, and kept it
        sendDelete(publisher.id, header.sicad, header.msgId);
    offers_[header.msgId] = {header.sicad, digestOf(publication), std::move(nodes), round};
}

void AaMbServer::takeBack(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    if (header.zone == aaMbZoneOne)
        return passOnStored(command);
    const auto found = offers_.find(header.msgId);
    // The digest tells a later publication of the same publisher from the one that is on offer.
    if (found == offers_.end() || found->second.publisher != header.sicad ||
        found->second.digest != digestOf(command))
        return; // replaced or withdrawn since
    auto& nodes = found->second.nodes;
    // The sender no longer has the publication. As long as another node may still take it, nothing
    // else happens.
    nodes.erase(AaSysComSicadGetNid(AaSysComMsgGetSender(command.message)));
    SAaSysMbServerNode* publisher = find(AaSysComSicadGetNid(header.sicad));
    if (!nodes.empty() || !publisher)
        return;
    AaMbCommand again = command;
    // With the agent of a client, forward() sends the publication to its own node again instead of
    // treating it as handed over. It clears ch for other nodes, so aaMbChAgain reaches the
    // publisher's node alone.
    again.header.agent = aaMbAgentClient;
    again.header.oper = EAaSysMbPublMode_KeptUntilTaken;
    again.header.ch = aaMbChAgain;
    // The round is read before the call. offer() erases the entry, so found and nodes must not be
    // used afterwards.
    offer(again, *publisher, found->second.round + 1);
}

// All records of the id go, on every node, whoever published them. The result is true if one of
// them was on another node than the publisher's.
bool AaMbServer::removePublications(const AaMbCommand& newer)
{
    const SAaSysMbHeader& header = newer.header;
    bool replacesOthers = false;
    u32 otherMode = 0;
    SAaSysMbServerRecord last = {};
    for (SAaSysMbServerNode& node : nodes_)
        for (auto i = node.publications.first(header.msgId); node.publications.has(i, header.msgId);) {
            const SAaSysMbServerRecord& record = i->second;
            // The publisher's node replaces its own publication when the forward arrives.
            if (node.id != AaSysComSicadGetNid(header.sicad)) {
                sendDelete(node.id, record.sicad, record.msgId);
                replacesOthers = true;
            }
            // Unlike in removeOwnPublication(), another mode doesn't stop the new publication. It
            // is counted, and the last such record is copied for the warning because the original
            // is removed next.
            if (record.mode != header.oper) {
                last = record;
                ++otherMode;
            }
            // The record reference ends here, so the delete command and the copy come first.
            // remove() returns the position at which the loop goes on.
            i = remove(node.publications, i);
        }
    if (otherMode == 0)
        return replacesOthers;
    print(wrn(),
          "%s: ID=0x%04X mode=0x%X publisher=0x%08X was published before in mode=0x%X by 0x%08X (%u deleted)",
          "AaSysMbServerDeleteAllExistingPublications", header.msgId, header.oper, header.sicad, last.mode,
          last.sicad, otherMode);
    note(stats_.lastInvalidPubs, stats_.invalidPubs);
    return replacesOthers;
}

bool AaMbServer::removeOwnPublication(const AaMbCommand& newer)
{
    const SAaSysMbHeader& header = newer.header;
    // The modes on all nodes are checked before anything is removed, so that a refusal leaves
    // every record as it was.
    for (SAaSysMbServerNode& node : nodes_)
        for (auto i = node.publications.first(header.msgId); node.publications.has(i, header.msgId); ++i)
            if (i->second.mode != header.oper) {
                print(
                    err(),
                    "%s: Publication (id 0x%04X) received in mode 0x%X, but published already in mode 0x%X. "
                    "Discarding publication. Sicad=0x%08X sender=0x%08X",
                    "AaSysMbServerGetKeepManyPublication", header.msgId, header.oper, i->second.mode,
                    header.sicad, AaSysComMsgGetSender(newer.message));
                note(stats_.lastInvalidPubs, stats_.invalidPubs);
                return false;
            }
    // Records of other publishers with this id stay, because in this mode they exist side by side.
    for (SAaSysMbServerNode& node : nodes_)
        if (auto i = node.publications.find(header.sicad, header.msgId); i != node.publications.end())
            remove(node.publications, i);
    return true;
}

// The result holds the nodes with at least one matching subscription. The publisher's node gets a
// client's publication even without one, but is then not in the result. For a publisher on node 1
// without subscribers and two subscriptions on node 2, two nodes are served, two subscriptions are
// met and the result is {2}.
AaMbServer::Forwarded AaMbServer::forward(const AaMbCommand& publication, bool replacesOthers)
{
    constexpr auto* function = "AaSysMbServerFwdPublicationToProxies";
    const SAaSysMbHeader& header = publication.header;
    const TAaSysComNid publisher = AaSysComSicadGetNid(header.sicad);
    print(dbg(), "%s: Forwarding publication 0x%04X to subscribe proxies", function, header.msgId);
    Forwarded result;
    u32 nodes = 0, met = 0;
    for (SAaSysMbServerNode& node : nodes_) {
        // Each node gets its own copy of the header, so that what is changed for one doesn't reach
        // the next.
        SAaSysMbHeader copy = header;
        auto& subscriptions = node.subscriptions;
        if (node.id != publisher) {
            if (!subscriptions.has(subscriptions.first(header.msgId), header.msgId))
                continue;
            copy.rsv &= ~aaMbMarks; // only the publisher's own local broker answers the publisher
            if (header.agent != aaMbAgentLocal)
                copy.ch = 0; // this is published now, whatever a peer has written here
        } else if (header.agent == aaMbAgentLocal) {
            print(dbg(),
                  "%s: Publication 0x%04X mode 0x%X received as buffered from proxy 0x%08X, client=0x%08X",
                  function, header.msgId, header.oper, AaSysComMsgGetSender(publication.message),
                  header.sicad);
            trace(node, header, true);
            // After a loss, subscribers on the publisher's node may have got the replaced publication last.
            if (!replacesOthers || !node.syncChecked)
                continue;
            copy.rsv &= ~aaMbMarks;
        }
        const auto send = [&] { return forwardTo(node, copy, publication.data); };
        // An unreachable node must not count as one that takes the publication.
        const bool isCounted = header.oper == EAaSysMbPublMode_KeptUntilTaken && node.id != publisher;
        // If sending fails, the node's subscriptions stay as they are, so a one-shot subscription
        // isn't used up.
        if (!(isCounted ? aaSysComReaches(node.id, send) : send()))
            continue;
        ++nodes;
        for (auto i = subscriptions.first(header.msgId); subscriptions.has(i, header.msgId);) {
            ++met;
            result.insert(node.id);
            if (i->second.mode == EAaSysMbSubsMode_OneShot)
                i = remove(subscriptions, i);
            else
                ++i;
        }
    }
    print(dbg(), "%s: Publication 0x%04X forwarded to %u nodes, %u matching subscriptions found", function,
          header.msgId, nodes, met);
    return result;
}

bool AaMbServer::forwardTo(SAaSysMbServerNode& node, SAaSysMbHeader header, const void* data)
{
    header.agent = aaMbAgentServer;
    // This also counts a message that then can't be created. sendInformation() reports the number
    // to the node.
    ++node.sent;
    void* message =
        aaMbCreate(AASYSMB_FWD_CMD_MSG, header, AaSysComSicadGet(AASYSMB_LOCAL_CPID, node.id), data);
    if (!message) {
        print(err(), "%s: Unable to create message AASYSMB_FWD_CMD_MSG to 0x%04X node proxy",
              "AaSysMbServerFwdPublicationToProxy", node.id);
        return false;
    }
    if (aaMbFormat(header.rsv) >= 2)
        AaSysComMsgSetApf(message, 2);
    print(dbg(), "%s: Forwarding publication id 0x%04X to %s node 0x%04X proxy reserved=0x%08X APF=%u",
          "AaSysMbServerFwdPublicationToProxy", header.msgId,
          node.id == AaSysComSicadGetNid(header.sicad) ? "publishing" : "", node.id, header.rsv,
          aaMbFormat(header.rsv));
    AaSysComMsgSendS(&message, address_);
    return true;
}

void AaMbServer::unpublish(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleUnpublCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    print(dbg(), "%s: AASYSMB_UNPUBL_CMD_MSG (0x%04X) message received, msgId=0x%04X sicad=0x%08X.", function,
          command.id, header.msgId, header.sicad);
    SAaSysMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        print(wrn(), "%s: Can't unpublish, node 0x%04X not found, client=0x%08X msgId=0x%04X sender=0x%08X",
              function, AaSysComSicadGetNid(header.sicad), header.sicad, header.msgId, sender);
        return;
    }
    // The delete command goes out even if the server has no record of the publication.
    send(AASYSMB_DEL_CMD_MSG, header, node->id, sender);
    removeOf(node->publications, header);
    // An offer of the same id by another publisher stays open. Once the offer is gone, takeBack()
    // ignores copies that are sent back.
    if (const auto found = offers_.find(header.msgId);
        found != offers_.end() && found->second.publisher == header.sicad)
        offers_.erase(found);
}
