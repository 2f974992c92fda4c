// Checks what nodes have handed over, and answers requests for the server's data.
#include "AaSysCom.h"
#include "AaWire.h"
#include "Server.h"
#include <cstring>

namespace {

// The low 16 bits remain, so 70000 is reported as 4464.
u16 cut(u64 value)
{
    return u16(value);
}

SAaSysMbNodeInfo informationOf(const SAaSysMbServerNode& node)
{
    // The time runs from the connection to the last item that was handed over. Before the first
    // item, the last indication takes its place.
    const u64 connected = node.lastBufferedTicks ? node.lastBufferedTicks : node.lastIndicationTicks;
    const SAaTimeOptimized& time = node.lastIndicationTime;
    // The values are assigned by position, so their order must be that of the fields in
    // SAaSysMbNodeInfo. The first one packs three flags: a node that announced a check and passed
    // it has 1 + 2 + 4 = 7, and one that failed it has 3.
    return {u16(u32(node.syncAnnounced) | u32(node.syncChecked) << 1 | u32(node.syncResult) << 2),
            node.id,
            u32(AaSysTime64ScaleToLogicalTime(connected - node.connectTicks, EAaSysTimeScale_Milliseconds)),
            time.day,
            time.month,
            time.year,
            time.second,
            time.minute,
            time.hour,
            cut(node.indicationCount),
            cut(time.microsecond / 1000),
            cut(node.subscriptions.size()),
            cut(node.publications.size()),
            cut(node.bufferedSubsBeforeCheck),
            cut(node.bufferedPubsBeforeCheck),
            cut(node.bufferedSubsAfterCheck),
            cut(node.bufferedPubsAfterCheck),
            cut(node.reportedSent),
            cut(node.reportedNotSent),
            node.eventId};
}

// The records are appended as they lie in memory, in this machine's byte order and in the order in
// which all() gives them.
template <class Records>
void appendRecords(std::vector<u8>& data, Records& records)
{
    for (const SAaSysMbServerRecord* record : records.all()) {
        const SAaSysMbNodeRecord entry = {record->sicad, record->msgId, 0, record->mode};
        const auto* bytes = reinterpret_cast<const u8*>(&entry);
        data.insert(data.end(), bytes, bytes + sizeof entry);
    }
}

} // namespace

// The trace ids are what checkHandover() later compares with the node's own list. The counters
// also run for a node without traces, and show whether an item came before or after the check.
void AaMbServer::trace(SAaSysMbServerNode& node, const SAaSysMbHeader& item, bool isPublication)
{
    const u32 id = AaSysMbMakeTraceId(item.msgId, item.sicad);
    if (node.traces) {
        (isPublication ? node.traces->publications : node.traces->subscriptions).push_back(id);
        print(dbg(), "%s: New trace 0x%08X added", "AaSysMbServerAddTrace", id);
    }
    if (isPublication)
        ++(node.syncChecked ? node.bufferedPubsAfterCheck : node.bufferedPubsBeforeCheck);
    else
        ++(node.syncChecked ? node.bufferedSubsAfterCheck : node.bufferedSubsBeforeCheck);
    node.lastBufferedTicks = AaTicks64Get();
}

// The node lists what it has sent, and the server looks up each id among the traces that it
// collected. Only if everything matches are the records that were not handed over again erased.
void AaMbServer::checkHandover(void* message)
{
    constexpr auto* function = "AaSysMbServerHandleNodeSyncCheckMsg";
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    const auto* payload = static_cast<const u8*>(AaSysComMsgGetPayload(message));
    // A missing payload counts as size 0 and is refused by the size check below. Until then, the
    // zeroed list keeps the counts harmless.
    const u32 size = payload ? AaSysComMsgGetPayloadSize(message) : 0;
    std::vector<u32> words(size / sizeof(u32));
    SAaSysMbSyncList list = {};
    if (size >= sizeof list) {
        memcpy(words.data(), payload, words.size() * sizeof(u32));
        // Node 0x0012 of the other byte order arrives as 0x12000000. All words are swapped, the
        // trace ids too, so the message must consist of 32-bit words throughout.
        if (words[0] > 0xFFFF) { // too large for a node id: the other byte order
            print(dbg(), "%s: Endianness difference in AASYSMB_SYNC_NOTIF_MSG from 0x%08X, swapping fields",
                  function, sender);
            for (u32& word : words)
                word = aaSwap(word);
        }
        memcpy(&list, words.data(), sizeof list);
    }
    // The counts come from the message, so they must fit its size before the ids are read. They
    // are added in 64 bits, because 0xFFFFFFFF + 1 would be 0 in 32 bits and pass as an empty
    // list.
    if (size < sizeof list ||
        !aaFits(size, sizeof list, sizeof(u32), u64(list.tracedSubs) + list.tracedPubs)) {
        print(err(), "%s: Invalid payload size in AASYSMB_SYNC_NOTIF_MSG from 0x%08X", function, sender);
        return;
    }
    const TAaSysComNid id = TAaSysComNid(list.nodeId);
    print(dbg(), "%s: Received AASYSMB_SYNC_NOTIF_MSG message from 0x%08X, node=0x%04X", function, sender,
          id);
    SAaSysMbServerNode* node = find(id);
    // The traces are missing if the node announced no check, or if it was checked already, since
    // they are removed at the end. A repeated list therefore ends here.
    if (!node || !node->traces) {
        print(wrn(), "%s: Synchronization check impossible, traces node 0x%04X not exists, sender=0x%08X",
              function, id, sender);
        return;
    }

    // The traces are counted now, because the search below takes out each one that it finds.
    const size_t received = node->traces->subscriptions.size() + node->traces->publications.size();
    u32 printed = 0;
    // Each id uses up one trace, so an item sent twice must have arrived twice: with the traces
    // {A, B, A}, the ids {A, A, A} give one error. The last trace fills the gap, which changes
    // their order but moves nothing else.
    const auto missing = [&](std::vector<u32>& traces, const u32* ids, u32 count, const char* kind,
                             const char* client) {
        u32 errors = 0;
        for (u32 i = 0; i < count; ++i) {
            const auto found = std::find(traces.begin(), traces.end(), ids[i]);
            if (found != traces.end()) {
                *found = traces.back();
                traces.pop_back();
                continue;
            }
            ++errors;
            // The counter is shared by subscriptions and publications, so at most five lines are
            // printed for a check. The errors are still all counted.
            if (++printed <= 5)
                print(err(), "%s: %s Id=0x%04X %s=0x%08X not delivered by SysCom", "AaSysMbServerCheckSync",
                      kind, ids[i] >> 16, client, AaSysComSicadGet(TAaSysComCpid(ids[i]), id));
        }
        return errors;
    };
    // The ids follow the fixed part, those of the subscriptions first, then those of the
    // publications.
    const u32* ids = words.data() + sizeof list / sizeof(u32);
    const u32 errorSubs =
        missing(node->traces->subscriptions, ids, list.tracedSubs, "Subscription", "subscriber");
    const u32 errorPubs = missing(node->traces->publications, ids + list.tracedSubs, list.tracedPubs,
                                  "Publication", "publisher");

    constexpr auto* reporter = "AaSysMbServerLogCheckSync";
    const u32 errors = errorSubs + errorPubs;
    // The number received can be wrong even if each listed id was found, because the node may have
    // sent more than it lists. With 10 sent, 8 listed and found, but 9 received, the check fails.
    if (errors != 0 || list.notSent != 0)
        print(wrn(), "%s: Node 0x%04X sync errors=%u/%u, err subs=%u/%u err pubs=%u/%u notSend=%u", reporter,
              id, errors, list.sent, errorSubs, list.tracedSubs, errorPubs, list.tracedPubs, list.notSent);
    else if (received != list.sent)
        print(wrn(), "%s: Node 0x%04X sync check fail, buffered items received=%u, expected=%u", reporter, id,
              u32(received), list.sent);
    else
        print(inf(), "%s: Node 0x%04X synchronized %u/%u (checked subs=%u/%u pubs=%u/%u)", reporter, id,
              u32(received), list.sent, list.tracedSubs, list.tracedSubs, list.tracedPubs, list.tracedPubs);
    // This is set after a failed check too. From now on, connect() takes an indication without the
    // resume mark as a restart.
    node->syncChecked = true;
    node->syncResult = errors == 0 && list.notSent == 0 && received == list.sent;
    // After a failed check the records stay, because an unlisted one may belong to an item that
    // was lost on the way.
    if (node->syncResult)
        for (Records* const records : {&node->publications, &node->subscriptions})
            records->eraseIf([](const SAaSysMbServerRecord& record) { return !record.isListed; });
    node->reportedSent = list.sent;
    node->reportedNotSent = list.notSent;
    // Without traces, later items are no longer collected, and a second list is refused.
    removeTraces(*node);
}

void AaMbServer::removeTraces(SAaSysMbServerNode& node)
{
    if (!node.traces)
        return;
    print(dbg(), "%s: Removing all information for trace node 0x%04X", "AaSysMbServerRemoveTraceNodeDirect",
          node.id);
    node.traces.reset();
}

// The result is false, and nothing is sent, if the data exceeds one message or no message can be
// had. The caller reports it, as it knows what was asked for.
bool AaMbServer::respond(TAaSysComMsgId id, const void* data, size_t size, TAaSysComSicad requester)
{
    void* message =
        size <= AaSysComMsgGetMaxPayload() ? AaSysComMsgCreate(id, u32(size), requester) : nullptr;
    void* payload = message ? AaSysComMsgGetPayload(message) : nullptr;
    if (!payload)
        return false;
    memcpy(payload, data, size);
    AaSysComMsgSendS(&message, address_);
    return true;
}

void AaMbServer::sendInformation(void* request)
{
    constexpr auto* function = "AaSysMbServerHandleInfoReqMsg";
    const TAaSysComSicad sender = AaSysComMsgGetSender(request);
    if (const u32 format = AaSysComMsgGetApf(request); format != 0) {
        print(wrn(),
              "%s: Invalid APF=%u (expected=%u) of AASYSMB_INFO_REQ_MSG received from 0x%08X. "
              "Message discarded.",
              function, format, 0u, sender);
        return;
    }
    const void* payload = AaSysComMsgGetPayload(request);
    const u32 size = AaSysComMsgGetPayloadSize(request);
    SAaSysMbInfoHead head;
    if (!payload || size < sizeof head) {
        print(err(), "%s: Invalid payload=%p(size=%u) in received AASYSMB_INFO_REQ_MSG from 0x%08X", function,
              payload, size, sender);
        return;
    }
    memcpy(&head, payload, sizeof head);
    print(dbg(), "%s: Received AASYSMB_INFO_REQ_MSG from 0x%08X infoId=0x%X size=%u", function, sender,
          head.infoId, size);

    // Only a local broker has counters here. Any other requester, or a broker whose node isn't
    // known, gets zeros.
    const SAaSysMbServerNode* const node =
        AaSysComSicadGetCpid(sender) == AASYSMB_LOCAL_CPID ? find(AaSysComSicadGetNid(sender)) : nullptr;
    // Older brokers do not count the connection. They report in the last word whether they have missed
    // something, and connect again if the server seems to have restarted.
    constexpr u32 missed = 2;
    // A current broker leaves the last word 0, so any other value marks an older one. The value
    // for missed items is recognized in both byte orders.
    const bool isOlder = head.received != 0;
    const bool mustConnect = node && (head.received == missed || head.received == aaSwap(missed));
    // The count for an older broker leaves out the connection: 5 is reported as 4. Its last word
    // goes back unchanged if its node is known.
    head.sent = node ? node->sent - isOlder : 0;
    if (!node || !isOlder)
        head.received = node ? node->received : 0;
    bool sent = false; // a node of the other byte order swaps the answer itself
    if (head.infoId == aaMbInfoStatistics)
        sent = sendStatistics(head, sender, mustConnect);
    else if (head.infoId == aaMbInfoNodes || head.infoId == aaSwap(aaMbInfoNodes))
        sent = sendNodes(head, sender);
    else
        return print(wrn(), "%s: Unknown infoId=%u in AASYSMB_INFO_REQ_MSG from 0x%08X", function,
                     head.infoId, sender);
    if (!sent)
        print(err(), "%s: Failed to create AASYSMB_INFO_RESP_MSG to 0x%08X", function, sender);
}

bool AaMbServer::sendStatistics(const SAaSysMbInfoHead& head, TAaSysComSicad requester, bool asRestarted)
{
    // An up time of 1 us looks like a fresh start of the server, which makes an older broker that
    // has missed something connect again.
    const u64 upTime = asRestarted ? 1
                                   : AaSysTime64ScaleToLogicalTime(AaTicks64Get() - startTicks_,
                                                                   EAaSysTimeScale_Microseconds);
    // The 64 bits are split into two words: 5000000000 us becomes 1 in the high word and 705032704
    // in the low one.
    stats_.upTimeLow = u32(upTime);
    stats_.upTimeHigh = u32(upTime >> 32);
    struct {
        SAaSysMbInfoHead head;
        SAaSysMbServerStats stats;
    } answer = {head, stats_};
    // The answer is sent as it lies in memory, so a changed field or padding would change what the
    // requester reads.
    static_assert(sizeof answer == 340);
    if (!respond(AASYSMB_INFO_RESP_MSG, &answer, sizeof answer, requester))
        return false;
    print(dbg(), "%s: Sending AASYSMB_INFO_RESP_MSG to 0x%08X seqId=%u infoId=0x%X",
          "AaSysMbServerHandleInfoReqMsg", requester, head.seqId, head.infoId);
    return true;
}

bool AaMbServer::sendNodes(const SAaSysMbInfoHead& head, TAaSysComSicad requester)
{
    // The answer states the size of an entry, so that a reader can step from node to node by it.
    const SAaSysMbNodesHead nodesHead = {head, u32(nodes_.size()), sizeof(SAaSysMbNodeInfo), {}};
    std::vector<u8> answer(sizeof nodesHead + nodes_.size() * sizeof(SAaSysMbNodeInfo));
    u8* next = answer.data();
    memcpy(next, &nodesHead, sizeof nodesHead);
    next += sizeof nodesHead;
    for (const SAaSysMbServerNode& node : nodes_) {
        const SAaSysMbNodeInfo entry = informationOf(node);
        memcpy(next, &entry, sizeof entry);
        next += sizeof entry;
    }
    if (!respond(AASYSMB_INFO_RESP_MSG, answer.data(), answer.size(), requester))
        return false;
    print(dbg(),
          "%s: Sending AASYSMB_INFO_RESP_MSG to 0x%08X seqId=%u infoId=0x%X nodes=%u nodeSize=%u msgSize=%u",
          "AaSysMbSendServerNodesRespMsg", requester, head.seqId, head.infoId, nodesHead.nodes,
          nodesHead.nodeSize, u32(answer.size()));
    return true;
}

void AaMbServer::sendNodeData(void* request)
{
    constexpr auto* function = "AaSysMbServerHandleGetNodeDataMsg";
    const TAaSysComSicad sender = AaSysComMsgGetSender(request);
    const void* payload = AaSysComMsgGetPayload(request);
    const u32 size = AaSysComMsgGetPayloadSize(request);
    if (!payload || size < sizeof(u32)) {
        print(err(), "%s: Invalid payload=%p in AASYSMB_NODE_DATA_GET_REQ_MSG 0x%04X sender=0x%08X size=%u",
              function, payload, AASYSMB_NODE_DATA_GET_REQ_MSG, sender, size);
        return;
    }
    if (const u32 format = AaSysComMsgGetApf(request); format != 0) {
        print(wrn(),
              "%s: Discarding AASYSMB_NODE_DATA_GET_REQ_MSG 0x%04X (sender=0x%08X) invalid APF=%u "
              "(expected=%u)",
              function, AASYSMB_NODE_DATA_GET_REQ_MSG, sender, format, 0u);
        return;
    }
    const auto id = aaLoad<TAaSysComNid>(payload);
    print(dbg(), "%s: IN: requested node 0x%04x", function, id);
    // The id 0 asks for all nodes. If there are none, it takes this branch like an unknown id, and
    // the requester gets one empty answer instead of waiting.
    if (id != 0 || nodes_.empty()) {
        sendNode(sender, find(id), false);
    } else {
        // Each node gets its own message, and the flag tells whether another follows: for three
        // nodes it is 1, 1, 0.
        for (SAaSysMbServerNode& node : nodes_)
            sendNode(sender, &node, &node != &nodes_.back());
    }
    print(dbg(), "%s: OUT: requested node 0x%04X", function, id);
}

void AaMbServer::sendNode(TAaSysComSicad requester, SAaSysMbServerNode* node, bool more)
{
    SAaSysMbNodeDataHead head = {more, 0, 0, 0};
    // Room for the head is reserved in front of the records, and the head is copied into it once
    // they are appended.
    std::vector<u8> data(sizeof head);
    if (node) {
        head = {more, node->id, u32(node->publications.size()), u32(node->subscriptions.size())};
        appendRecords(data, node->publications);
        appendRecords(data, node->subscriptions);
    }
    memcpy(data.data(), &head, sizeof head);
    // One zeroed record ends the data and isn't included in the counts. Two publications and one
    // subscription make four records after the head.
    data.resize(data.size() + sizeof(SAaSysMbNodeRecord));
    constexpr auto* function = "AaSysMbServerSendNodeData";
    if (respond(AASYSMB_NODE_DATA_GET_RESP_MSG, data.data(), data.size(), requester))
        print(dbg(),
              "%s: Send AASYSMB_NODE_DATA_GET_RESP_MSG to 0x%08X (node=0x%04X pubs=%u subs=%u more=%u)",
              function, requester, head.nodeId, head.publications, head.subscriptions, more);
    else // more records than a message holds
        print(err(), "%s: Could not create AASYSMB_NODE_DATA_GET_RESP_MSG for sicad 0x%08X", function,
              requester);
}

void AaMbServer::printNodes()
{
    for (SAaSysMbServerNode& node : nodes_) {
        u32 pubs[4] = {}, subs[4] = {};
        // The mask keeps the index within the four counters, whatever mode a record has.
        for (const SAaSysMbServerRecord* record : node.publications.all())
            ++pubs[record->mode & 3];
        for (const SAaSysMbServerRecord* record : node.subscriptions.all())
            ++subs[record->mode & 3];
        print(inf(), "%s: Node 0x%x PUBS=%u (N=%u KO=%u KM=%u OS=%u) SUBS=%u (A=%u NO=%u EO=%u OS=%u)",
              "AaSysMbServerStoragePrint", node.id, u32(node.publications.size()), pubs[0], pubs[1], pubs[2],
              pubs[3], u32(node.subscriptions.size()), subs[0], subs[1], subs[2], subs[3]);
    }
}
