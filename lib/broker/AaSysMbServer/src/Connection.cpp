// Nodes that connect, restart and leave, and the node list.
//
// A connecting local broker repeats its indication every 2 s until it gets an answer. An indication after the
// node has handed over its items, or after some of them and a longer silence, means that the node has
// restarted. Its records are then removed, unless the indication is marked with aaMbChResumes. A new node
// gets its answer when the first node list that contains it is published.
//
// After each indication the node hands over all its items. Records that are not among them are then removed.
#include "AaConfigRad.h"
#include "AaMessage.h"
#include "AaSysCom.h"
#include "Server.h"
#include <cstring>

namespace {
constexpr u32 listDelayKey = aaRadKey("AaSysMbNodeListDelayTimeout");
constexpr u32 defaultListDelayUs = 100000;
} // namespace

// An indication leads to one of three outcomes: a known node keeps its records and is answered at
// the end, a restarted one loses its record and gets a fresh one, and an unknown one is added. In
// the last two cases acknowledge() is left to publishNodeList().
void AaMbServer::connect(const AaMbCommand& indication)
{
    constexpr auto* function = "AaSysMbServerHandleNodeConnection";
    const SAaSysMbHeader& header = indication.header;
    const TAaSysComNid id = AaSysComSicadGetNid(header.sicad);
    const TAaSysComSicad sender = AaSysComMsgGetSender(indication.message);
    if (id == 0 || id == AASYSCOM_NODE_LOCAL || id == AASYSCOM_NODE_MASTER || id > 0xFFFD) {
        print(err(), "%s: Invalid value node=0x%04X in AASYSMB_RESET_IND_MSG received from 0x%08X", function,
              id, sender);
        return;
    }
    const bool sync = header.msgId == AASYSMB_SYNC_NOTIF_MSG;
    const u64 now = AaTicks64Get();
    SAaSysMbServerNode* node = find(id);
    const bool existed = node != nullptr;
    // A node whose items have been checked and whose indication is marked as resumed skips this
    // block, however long it was silent. Before the check, the mark doesn't help and the time
    // decides.
    if (node && !(node->syncChecked && header.ch == aaMbChResumes)) {
        const u64 ms =
            AaSysTime64ScaleToLogicalTime(now - node->lastIndicationTicks, EAaSysTimeScale_Milliseconds);
        // A busy server reads repeated indications late, but a node without an answer has no items here.
        const bool hasItems = node->publications.size() + node->subscriptions.size() != 0;
        // After the check, the time no longer matters. Before it, with a timeout of 5000 ms, a
        // node with items that was silent for 6000 ms has restarted, while one silent for 2000 ms
        // is repeating itself.
        const bool restarted = node->syncChecked || (ms > nodeTimeoutMs_ && hasItems);
        print(
            dbg(),
            "%s: Indication after time=%u.%3.3us accepted as %s (timeout=%u.%3.3us), existing node=0x%04X %s",
            "AaSysMbServerRemoveNodeIfTimeouted", u32(ms / 1000), u32(ms % 1000),
            restarted ? "node reset" : "repeated", nodeTimeoutMs_ / 1000, nodeTimeoutMs_ % 1000, id,
            restarted ? "will be removed" : "remains unchanged");
        if (restarted) {
            // This destroys the record, so the pointer must be cleared. The null pointer also
            // makes the code below add the node again.
            removeNode(*node);
            node = nullptr;
        }
    }
    print(inf(), "%s: Received AASYSMB_RESET_IND_MSG from 0x%08X (node=0x%04X existed=%c removed=%c sync=%c)",
          function, sender, id, existed ? 'Y' : 'N', existed && !node ? 'Y' : 'N', sync ? 'Y' : 'N');
    const bool isKnown = node != nullptr;
    if (isKnown) {
        node->sent = node->received = 1;
        // The marks are cleared before the new hand-over, because a successful checkHandover()
        // erases each record that is still unlisted then.
        for (Records* const records : {&node->publications, &node->subscriptions})
            for (SAaSysMbServerRecord* const record : records->all())
                record->isListed = false;
    } else {
        node = &nodes_.emplace_back(
            SAaSysMbServerNode{.id = id, .eventId = nextEventId_++, .connectTicks = now});
        print(dbg(), "%s: Node 0x%04X has been added to SysMb server storage, eventId=%u",
              "AaSysMbServerAddNode", id, node->eventId);
        toggle(id, AaMbNodeList::Up);
    }
    if (sync) {
        // Traces left from an unchecked hand-over are dropped, so that counting starts at zero.
        // This must come before acknowledge(), which looks at the traces to choose the message id
        // in the answer.
        node->traces.emplace();
        print(dbg(), "%s: Node 0x%04X has been added to SysMb server traces",
              "AaSysMbServerAddTraceNodeDirect", id);
    }
    if (isKnown)
        acknowledge(id);
    node->takesStored = header.oper == aaMbOperReturnStored;
    node->isResumed = header.ch == aaMbChResumes;
    node->syncAnnounced = sync;
    // The time is stored only now, because the restart test above needs that of the previous
    // indication.
    node->lastIndicationTicks = now;
    ++node->indicationCount;
    AaUtcTimeGetWithMicroseconds(&node->lastIndicationTime);
}

// The reference is dead once remove_if() has run, so the id is copied first for the comparison and
// for toggle(). Callers must drop their own pointers to the node.
void AaMbServer::removeNode(SAaSysMbServerNode& node)
{
    const TAaSysComNid id = node.id;
    print(dbg(), "%s: Removing all information for node 0x%x.", "AaSysMbServerRemoveNodeDirectly", id);
    removeTraces(node);
    nodes_.remove_if([id](const SAaSysMbServerNode& other) { return other.id == id; });
    toggle(id, AaMbNodeList::Down);
}

// A running timer is left alone, so all changes within its delay go out in one list.
void AaMbServer::toggle(TAaSysComNid node, AaMbNodeList::State state)
{
    nodeList_.toggle(node, state);
    if (listTimer_ == 0)
        startListTimer();
}

u32 AaMbServer::startListTimer()
{
    constexpr auto* function = "CreateNodeListMsgTimer";
    u32 delay = AaConfigRadGetValue(listDelayKey);
    // A configured 0 counts as not set. The function can therefore return 0 for failure, and any
    // other value is the delay in microseconds.
    if (delay == 0)
        delay = defaultListDelayUs;
    AaMessage message = AaMessage::create(AASYSMB_NODE_LIST_TIMER_MSG, 0, address_);
    if (!message) {
        print(wrn(), "%s: Failed to create message AASYSMB_NODE_LIST_TIMER_MSG for list of nodes timer",
              function);
        return 0;
    }
    AaSysComMsgSetSender(message.get(), address_);
    if (const u32 result = AaSysTimermCreate(&listTimer_, delay, 0, message.get());
        result != EAaSysTimeRetVal_NoError) {
        print(wrn(), "%s: Failed to create message timer for AASYSMB_NODE_LIST_TIMER_MSG with error=%d",
              function, result);
        return 0;
    }
    message.release(); // the timer owns it now
    print(dbg(), "%s: AASYSMB_NODE_LIST_TIMER_MSG timer id=%u created with latency %uus", function,
          listTimer_, delay);
    return delay;
}

void AaMbServer::publishNodeList()
{
    // The list and the number of toggled nodes are taken before advance() changes the node list.
    // The log line at the end shows the number from before and after.
    const std::vector<TAaSysComNid> list = nodeList_.current(nodes_);
    const size_t toggled = nodeList_.size();
    print(dbg(),
          "%s: Global node list timer=%d has expired. Publishing node list (stored=%u toggled=%u max=%u)",
          "AaSysMbServerPublishNodeList", listTimer_, u32(nodes_.size()), u32(toggled),
          u32(nodes_.size() + toggled));
    // The first word is the count, followed by one word per id. Nodes 0x10 and 0x12 give {2, 0x10,
    // 0x12}, which is 12 bytes, and an empty list gives {0, 0}.
    std::vector<u32> words = {u32(list.size())};
    words.insert(words.end(), list.begin(), list.end());
    if (list.empty())
        words.push_back(0);

    const u32 size = u32(words.size() * sizeof(u32));
    void* publication = AaSysMbPrepare(size, AASYSMB_GLOBAL_NODE_LIST_MSG, address_,
                                       EAaSysMbPublMode_KeptPerId, EAaSysMbZone_Global);
    bool published = false;
    if (!publication) {
        print(err(), "%s: Failed to prepare AASYSMB_GLOBAL_NODE_LIST_MSG for publish global list of nodes",
              "PrepareFillAndPublishTempNodeList");
    } else {
        memcpy(publication, words.data(), size);
        const u32 result = AaSysMbPublish(&publication);
        published = result == EAaSysMbRetVal_NoError;
        if (!published) {
            print(err(), "%s: Failed to publish node list AASYSMB_GLOBAL_NODE_LIST_MSG. Error=%d",
                  "PrepareFillAndPublishTempNodeList", result);
            AaSysMbRecall(&publication);
        } else {
            print(dbg(),
                  "%s: AASYSMB_GLOBAL_NODE_LIST_MSG 0x%04X published successfully nodes=%u (iterations=%u)",
                  "PrepareFillAndPublishTempNodeList", AASYSMB_GLOBAL_NODE_LIST_MSG, words[0],
                  u32(nodes_.size() + toggled));
        }
    }

    // This also happens if publishing has failed, so that new nodes still get their answer and can
    // hand over their items.
    const std::vector<TAaSysComNid> came = nodeList_.advance();
    for (const TAaSysComNid node : came)
        acknowledge(node);
    // The id is cleared before a new timer is tried. If none can be created, the 0 lets the next
    // toggle() try again.
    listTimer_ = 0;
    const u32 latency = nodeList_.isWaiting() ? startListTimer() : 0;
    // The change is an unsigned difference read as signed: 3 nodes after 5 give 0xFFFFFFFE,
    // printed as -2.
    print(inf(),
          "%s: Published=%c nodes=%u (%+d) toggled=%u stored=%u tgRemain=%u acksSent=%u newTimer=%c lat=%ums "
          "pool=%u%% event=%u",
          "AaSysMbServerPublishNodeList", published ? 'Y' : 'N', words[0], i32(words[0] - publishedNodes_),
          u32(toggled), u32(nodes_.size()), u32(nodeList_.size()), u32(came.size()), latency ? 'Y' : 'N',
          latency / 1000, AaSysComGetIpcMessagePoolUsage(), ++publishedLists_);
    publishedNodes_ = words[0];
}

// The node may have been removed before its list was published. It is still answered then, with
// message id 0.
void AaMbServer::acknowledge(TAaSysComNid id)
{
    const SAaSysMbServerNode* node = find(id);
    SAaSysMbHeader header = {};
    header.msgId = node && node->traces ? AASYSMB_SYNC_NOTIF_MSG : 0; // the server checks a list of items
    // This gives the node a reading of the clock by which timeOf() finds the age of publications
    // that are handed over.
    header.ch = aaMbClock();
    const TAaSysComSicad broker = AaSysComSicadGet(AASYSMB_LOCAL_CPID, id);
    print(dbg(), "%s: Sending AASYSMB_RESET_ACK_MSG to 0x%08X", "AaSysMbServerSendResetAck", broker);
    void* message = aaMbCreate(AASYSMB_RESET_ACK_MSG, header, broker);
    if (message)
        AaSysComMsgSendS(&message, address_);
    else
        print(err(), "%s: Failed to create AASYSMB_RESET_ACK_MSG to 0x%08X", "AaSysMbServerSendResetAck",
              broker);
}
