// Routes a message, in the sending thread: to the queue of the EU that owns the receiver's CPID, to the
// large-message gateway, to a kernel socket, or to the EU of another link.
#include "AaRTOSAccounts.h"
#include "AaRarely.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComPoolRoom.h"
#include "AaSysComRoutes.h"
#include "AaSysComStart.h"
#include "IPC.h"
#include "Print.h"
#include <cerrno>

namespace {

// Logs, drops and counts a message that cannot be sent. The default argument is the position of
// the calling line, which lets the log limit tell the callers apart.
void discard(void** message, AaSysComDrop reason, EAaSysLogSeverityLevel severity, const char* text,
             std::source_location line = std::source_location::current())
{
    // The header has to be printed before the drop, which takes the message.
    if (aaSysComShouldLogRefusal(*message, line))
        AaSysComMsgHeaderPrint(severity, print.featureId, text, *message);
    aaSysComDrop(message, reason);
    aaSysComCount(AaSysComStatistic_TxDiscarded);
}

void warnAboutAlias(const void* message, u16 senderNid, u16 receiverNid, u16 ownNid)
{
    // This only warns. The message continues on its way with the alias as its sender.
    if (senderNid == AASYSCOM_NODE_LOCAL && receiverNid != AASYSCOM_NODE_LOCAL && receiverNid != ownNid &&
        aaSysComShouldLogRefusal()) [[unlikely]]
        AaSysComMsgHeaderPrint(
            Wrn, print.featureId,
            "Sending to external node with AASYSCOM_NODE_LOCAL alias as sender is prohibited.", message);
}

// Counts a message for the node's statistics. Create this before the message is sent, because afterwards the
// message belongs to the receiver.
class SendCounter {
public:
    // The flag is read once and kept, so count() never uses an id or sender that was not stored,
    // even if the statistics are switched on in between.
    explicit SendCounter(const void* message)
        : on_(aaSysComFlags.messageStatistics.load(std::memory_order_relaxed) != 0)
    {
        if (on_) [[unlikely]] {
            id_ = aaMsg::id(message);
            sender_ = aaMsg::sender(message);
        }
    }
    void count() const
    {
        if (on_) [[unlikely]]
            countSend();
    }

private:
    void countSend() const
    {
        AaSysComMsgStatsCountMessageSend(id_);
        const SAaSysComInfo* info = aaSysComInfo();
        const u16 nid = aaSysComNid(sender_);
        // The sender is on this node if it has the node's own number, the local alias, or the
        // master alias while this node is the master. Only then does its CPID lead to an EU of
        // this node.
        const bool own = info && (nid == info->ownNid || nid == AASYSCOM_NODE_LOCAL ||
                                  (nid == AASYSCOM_NODE_MASTER && info->ownNid == info->masterNid));
        // This value stays for senders on other nodes, whose EU is unknown here.
        u32 euId = AaSysComMsgStatsGetMaxEuid();
        if (!aaSysComShared.cpids.load(std::memory_order_relaxed))
            euId = aaSysComCpidFree;
        else if (own)
            euId = aaSysComCpidOwner(aaSysComCpid(sender_));
        AaSysComMsgStatsCountMessageSendByEuid(euId);
    }

    const bool on_;
    u16 id_ = 0;
    u32 sender_ = 0;
};

// Hands a message to the EU on this node that owns the receiver's CPID, or drops it if there is
// none. Either way, the caller no longer has the message afterwards.
void deliver(void** message, const SAaSysComInfo* info, u32 receiver, u16 senderNid)
{
    if (senderNid != info->ownNid && aaSysComNid(receiver) != AASYSCOM_NODE_LOCAL)
        aaSysComCount(AaSysComStatistic_RxExternal);
    const u16 cpid = aaSysComCpid(receiver);
    // Checked before the owner is looked up, because the lookup is only meant for CPIDs below the
    // maximum.
    if (cpid >= info->maxCpids) [[unlikely]]
        return discard(message, AaSysComDrop::ReceiverCpid, Wrn,
                       "Message send failed (destination CPID is too big).");
    const u32 owner = aaSysComCpidOwner(cpid);
    if (!owner) [[unlikely]]
        return discard(
            message, AaSysComDrop::NotRegistered, Wrn,
            "Message send failed (recipient has not been registered). Contact the owner of destination CPID "
            "or message id.");
    if (print.isOn()) [[unlikely]]
        AaSysComMsgHeaderPrint(Dbg, print.featureId, "SendMsg: ", *message);
    AaSysComSetPmTimestamp(*message, 1);
    AaSysComIfFinalTargetSwapToHost(message);
    // The call above may have taken the message and cleared the pointer, and then nothing is left
    // to send.
    if (!*message) [[unlikely]]
        return;
    if (aaMsg::isLarge(*message)) [[unlikely]]
        aaSysComLargeRelease(*message);
    AaRtos::uncharge(*message); // a link or gateway may have brought it back
    const SendCounter counter(*message);
    IPC_send(message, owner);
    *message = nullptr;
    aaSysComCount(AaSysComStatistic_Internal);
    counter.count();
}

// Drops a message because too many wait for its node.
void refuse(void** message, TAaSysComCpid link)
{
    static constinit AaRarely refused;
    if (const u32 count = refused.count())
        print.wrn("Too much waits for one peer: %u message(s) given up, the last by CPID 0x%04x for 0x%08x",
                  count, link, aaMsg::receiver(*message));
    // The history entry and the log need the header, so the message goes to
    // AaSysComReportCommError last.
    AaSysComMsgDropHistoryAddMsg(*message, link, EAaSysComMsgDropHistoryError_System,
                                 u32(AaSysComDrop::PoolShort), 0xFFFF);
    aaSysComCount(AaSysComStatistic_TxDiscarded);
    AaSysComReportCommError(link, ENOBUFS, message);
}

// Charges a message to its node. Drops it and returns false if too many messages wait for this node.
bool mayLeave(void** message, u16 node, TAaSysComCpid link)
{
    // The payload of a large message is passed separately, so that it counts towards what waits
    // for the node.
    const u32 payload = aaMsg::isLarge(*message) ? aaSysComLargePayloadSize(*message) : 0;
    if (aaSysComMayWait(*message, node, payload)) [[likely]]
        return true;
    refuse(message, link);
    return false;
}

// Takes messages for other nodes, and local ones that are rerouted. Large messages go to the
// gateway without a hop lookup. For others, the hop gives the link, and the message is then kept
// for later, written straight to the socket, or passed to the link's EU.
[[gnu::noinline]] void sendAway(void** message, u16 node, u32 socketFilter)
{
    const SendCounter counter(*message);
    if (aaMsg::isLarge(*message)) {
        // When this is false, refuse() has already dealt with the message, so there is nothing
        // left to clean up.
        if (!mayLeave(message, node, AASYSCOM_LMSGGW_CPID))
            return;
        AaSysComMsgRedirect(message, aaSysComAddress(AASYSCOM_LMSGGW_CPID, AASYSCOM_NODE_LOCAL));
        return counter.count();
    }
    const SAaSysComHop* hop = AaSysComRoutingTableFindHop(*message);
    if (!hop)
        return discard(message, AaSysComDrop::NoHop, Wrn,
                       "Routing error, no matching hop found, discarding message");
    const TAaSysComCpid link = AaSysComRoutingTableGetLinkForHop(hop);
    if (!link)
        return discard(message, AaSysComDrop::NoLink, Err,
                       "Routing error, no matching link found, discarding message");
    // A message sent with socket filtering must not go out by the socket link. It would come back
    // the same way and circle.
    if (link == AASYSCOM_SOCKET_LINK_CPID && socketFilter) {
        AaSysComMsgHeaderPrint(
            Wrn, print.featureId,
            "Detected looped message from SysComSocket, probably container is not up yet. Message dropped",
            *message);
        return aaSysComDrop(message, AaSysComDrop::Looping);
    }
    // True has two meanings. If the pointer is null, the message was taken and will be sent later.
    // If it is still set, there was no room to keep it, and it is refused here.
    if (aaSysComSendsLater(message, node))
        return *message ? refuse(message, link) : void();
    // The direct way is tried only for the socket link and only if this thread may use it. If it
    // returns false, the message is charged to the node and goes to the link's EU like all others.
    if (link != AASYSCOM_SOCKET_LINK_CPID || !AaSysComLinkCanSendInEuContext() ||
        !AaSysComLinkSendViaEuContextSocket(message)) {
        if (!mayLeave(message, node, link))
            return;
        AaSysComMsgRedirect(message, aaSysComAddress(link, aaSysComOwnNid()));
    }
    *message = nullptr;
    aaSysComCount(AaSysComStatistic_TxExternal);
    counter.count();
}

// True if even a message for this node must take the way through sendAway(). The flags are tested
// first, which saves a table search for each local message while rerouting is off.
bool isRerouted(const void* message, u32 receiver)
{
    if (aaMsg::isLarge(message))
        return aaSysComFlags.largeReroute.load(std::memory_order_relaxed) && findLMsgReroutingInfo(receiver);
    return aaSysComFlags.reroute.load(std::memory_order_relaxed) && AaSysComRoutingTableFindHop(message);
}

constexpr bool isAddressable(u16 id)
{
    // Used for both CPIDs and node ids. 0, 0xFFFE and 0xFFFF are refused.
    return id >= 1 && id <= 0xFFFD;
}

struct SendTexts {
    const char* nullMessage;
    const char* noSender;
};

// The common part of the AaSysComMsgSend functions, which differ in their texts, priority and
// socket filter. A null message is only logged, while one without a sender is dropped.
void send(void** message, u32 priority, u32 socketFilter, const SendTexts& texts)
{
    if (!message || !*message) [[unlikely]]
        return print.wrn("%s", texts.nullMessage);
    if (!aaMsg::sender(*message)) [[unlikely]]
        return discard(message, AaSysComDrop::NoSender, Wrn, texts.noSender);
    // Trace and total come before the routing, because the message may be gone afterwards. The
    // total therefore includes messages that the router drops.
    aaSysComTrace(AaSysComMsgEvent_Sent, *message);
    aaSysComCount(AaSysComStatistic_TxTotal);
    AaSysComRouter_RouteMsg(message, priority, socketFilter);
}

} // namespace

// Picks the way by the receiver's node. The pointer must lead to a message, because only the
// initialisation is checked here. The keeper's sendCopy() also comes in here directly, without
// passing send().
void AaSysComRouter_RouteMsg(void** message, u32, u32 socketFilter)
{
    const SAaSysComInfo* info = aaSysComInfo();
    if (!info || !aaSysComShared.cpids.load(std::memory_order_relaxed)) [[unlikely]] {
        print.err("ID array (aaSysComInfo->pidp) is null, syscom not initialized!");
        return aaSysComDrop(message, AaSysComDrop::NotInitialised);
    }
    const u16 ownNid = info->ownNid.load(std::memory_order_relaxed);
    const u16 senderNid = aaSysComNid(aaMsg::sender(*message));
    // Only a message with a trailer whose sender names another node is checked for its remaining
    // hops. This ends messages that circle between nodes.
    if (senderNid != ownNid && aaMsg::mef(*message) == AaSysComMef_Trailer && !AaSysComMsgCheckTtl(*message))
        [[unlikely]]
        return discard(message, AaSysComDrop::Looping, Err,
                       "AaSysComRouter_RouteMsg(): looping message destroyed:");

    u32 receiver = aaMsg::receiver(*message);
    // The alias is replaced by the real number in the header too, because the hop lookup reads the
    // header. With master node 5, CPID 0x12 on the master becomes CPID 0x12 on node 5, and is
    // delivered here if 5 is the own number.
    if (aaSysComNid(receiver) == AASYSCOM_NODE_MASTER) {
        const u16 masterNid = info->masterNid.load(std::memory_order_relaxed);
        if (!masterNid)
            return discard(message, AaSysComDrop::ReceiverNode, Wrn,
                           "Cannot send message to master, master Nid is not set, discarding! ");
        receiver = aaSysComAddress(aaSysComCpid(receiver), masterNid);
        aaMsg::setReceiver(*message, receiver);
    }
    if (!isAddressable(aaSysComCpid(receiver))) [[unlikely]]
        return discard(message, AaSysComDrop::ReceiverCpid, Wrn,
                       "Message send failed (destination CPID is invalid).");
    const u16 nid = aaSysComNid(receiver);
    if (!isAddressable(nid)) [[unlikely]]
        return discard(message, AaSysComDrop::ReceiverNode, Wrn,
                       "Message send failed (destination NodeId is invalid).");
    warnAboutAlias(*message, senderNid, nid, ownNid);

    // While the node has no number yet, only the alias counts as local.
    const bool local = nid == AASYSCOM_NODE_LOCAL || (ownNid != 0 && nid == ownNid);
    if (local && !isRerouted(*message, receiver)) [[likely]]
        deliver(message, info, receiver, senderNid);
    else
        sendAway(message, nid, socketFilter);
}

void AaSysComMsgSend(void** message)
{
    static constexpr SendTexts texts = {"AaSysComMsgSend(): Tried to send NULL msg",
                                        "AaSysComMsgSend(): Message sender not set. Message dropped"};
    send(message, 0, 0, texts);
}

void AaSysComMsgSendS(void** message, TAaSysComSicad sender)
{
    static constexpr SendTexts texts = {"AaSysComMsgSendS(): Tried to send NULL msg.",
                                        "AaSysComMsgSendS(): Message sender not set. Message dropped"};
    // The sender is written before send() makes its null check, so the pointers have to be tested
    // here as well. A sender of 0 is still refused by send().
    if (message && *message) [[likely]]
        aaMsg::setSender(*message, sender);
    send(message, 0, 0, texts);
}

void AaSysComMsgSendWithPriority(void** message, u32 priority)
{
    static constexpr SendTexts texts = {
        "AaSysComMsgSendWithPriority(): Tried to send NULL msg.",
        "AaSysComMsgSendWithPriority(): Message sender not set. Message dropped"};
    send(message, priority, 0, texts);
}

void AaSysComMsgSendWithSocketFiltering(void** message)
{
    static constexpr SendTexts texts = {
        "AaSysComMsgSendWithSocketFiltering(): Tried to send NULL msg",
        "AaSysComMsgSendWithSocketFiltering(): Message sender not set. Message dropped"};
    send(message, 0, 1, texts);
}

// Sends straight to the EU that owns the link's CPID, without a hop lookup and without replacing
// the master alias. The receiver in the header stays as it is, and its node is used for the
// charge.
void AaSysComMsgSendViaLink(void** message, u32, u32 linkId)
{
    if (!message || !*message) {
        print.err("%s: Tried to send NULL msg via link id: 0x%04x", __func__, linkId);
        return;
    }
    const SAaSysComInfo* info = aaSysComInfo();
    const u32 maxCpids = info ? info->maxCpids : 0;
    // Without the shared info the maximum is 0, so every link id ends here. This is why info can
    // be used without a check further down.
    if (linkId >= maxCpids) {
        print.err("%s: destination link id: 0x%04x is bigger than max 0x%04x!", __func__, linkId, maxCpids);
        AaSysComMsgHeaderPrint(Wrn, print.featureId, "Message sent failed: ", *message);
        return aaSysComDrop(message, AaSysComDrop::NoLink);
    }
    const u32 sender = aaMsg::sender(*message);
    if (!sender)
        return discard(message, AaSysComDrop::NoSender, Wrn,
                       "AaSysComMsgSendViaLink(): Message sender not set. Message dropped");
    warnAboutAlias(*message, aaSysComNid(sender), aaSysComNid(aaMsg::receiver(*message)), info->ownNid);
    const u32 owner = aaSysComCpidOwner(linkId);
    if (!owner) {
        print.err("%s: link id: 0x%04x is not registered", __func__, linkId);
        aaSysComCount(AaSysComStatistic_TxDiscarded);
        return aaSysComDrop(message, AaSysComDrop::NoLink);
    }
    if (!mayLeave(message, aaSysComNid(aaMsg::receiver(*message)), TAaSysComCpid(linkId)))
        return;
    if (aaMsg::isLarge(*message))
        aaSysComLargeRelease(*message);
    // The last changes to the message, because after IPC_send() it belongs to the link.
    AaSysComSetPmTimestamp(*message, 2);
    aaSysComTrace(AaSysComMsgEvent_Sent, *message);
    IPC_send(message, owner);
    *message = nullptr;
    aaSysComCount(AaSysComStatistic_TxTotal);
}
