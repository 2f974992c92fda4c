/*
 * Moves messages from the receiving EU to the socket, one new message per call, without letting a
 * full node hold up the others. What a node refuses waits in its own Backlog in full_, and each
 * call first retries those that are due and then handles the new message. nextTry_ links the two
 * steps: it tells when the next retry is due, and UINT64_MAX means that none is.
 */
#include "ConnectionlessSocketSender.h"
#include "AaRTOSAccounts.h"
#include "AaSysComInternal.h"
#include "Print.h"
#include <sys/socket.h>

namespace AaSysComLink {

// A message to this node would come back, and one to an address of this EU would do so forever. Such messages
// are only useful with rerouting, because the kernel may know another receiver on this node.
bool wouldComeBack(u32 receiver)
{
    const u16 nid = aaSysComNid(receiver);
    // Without rerouting, a message to the own node is refused in any case; with it, only if the
    // receiver's cpid belongs to the running EU.
    return (nid == aaSysComOwnNid() || nid == AASYSCOM_NODE_LOCAL) &&
           (!aaSysComFlags.reroute || aaSysComCpidOwner(aaSysComCpid(receiver)) == AaProEuCurrent());
}

void dropUnsent(void** message, i32 error)
{
    AaSysComMsgDropHistoryAddMsg(*message, AASYSCOM_SOCKET_LINK_CPID, EAaSysComMsgDropHistoryError_System,
                                 u32(AaSysComDrop::SendFailed), error);
    AaSysComReportCommError(aaSysComCpid(aaMsg::receiver(*message)), u32(error), message);
}

// Serves new messages and, as a callback of Backlog, waiting ones. It logs first, because
// dropUnsent() uses up the message.
static void giveUp(AaMessage& message, const SocketSendException& e)
{
    if (aaSysComShouldLogLoss(message.get()))
        print.wrn("ConnectionlessSocketSender::%s: %s, errno=%u (%s), dropping message, msgId=%#x, "
                  "sender=%#x, receiver=%#x",
                  "sendMessage", e.what(), u32(e.error), strerrordesc_np(e.error), message.id(),
                  message.sender(), message.receiver());
    dropUnsent(message.handle(), e.error);
}

void ConnectionlessSocketSender::sendOnSocket(const AaMessage& message) const
{
    const auto debug = [&](const char* format) {
        print.in(__func__).dbg(format, message.id(), message.sender(), message.receiver());
    };
    debug("Sending message to SysCom socket, msgId=%#x, sender=%#x, receiver=%#x");
    // With MSG_DONTWAIT a full node shows up as an exception, which Backlog turns into waiting or
    // passes on.
    socket_->send(message.get(), AaSysComMsgGetBulkMsgLength(message.get()), MSG_DONTWAIT);
    debug("Message sent, msgId=%#x, sender=%#x, receiver=%#x");
}

void ConnectionlessSocketSender::sendWaiting() const
{
    constexpr u64 retries = 100, oneRetry = 10 * aaMillisecond; // as counted in the log
    if (aaNow() < nextTry_)
        return;
    // Must come before the loop, in which any node that is still full sets a new time.
    nextTry_ = UINT64_MAX;
    for (auto& [nid, node] : full_) {
        const auto trySend = [&, &node = node](const AaMessage& message) {
            sendOnSocket(message);
            // Backlog clears fullSince() only after this callback returns. If the node was full
            // for 250 ms, 25 retries count as used and 75 are logged.
            if (node.fullSince() && aaSysComShouldLogLoss(message.get()))
                print.wrn("ConnectionlessSocketSender::%s: Finally sent a message, retries left: %u",
                          "sendMessage",
                          u32(retries - std::min(retries, (aaNow() - node.fullSince()) / oneRetry)));
        };
        if (!node.sendWaiting(trySend, giveUp))
            nextTry_ = aaNow() + aaMillisecond;
    }
}

void ConnectionlessSocketSender::sendMessage() const
{
    constexpr u32 second = 1000000; // after this time, the sending EU checks if it has to end
    AaMessage message = AaMessage::receive(nextTry_ == UINT64_MAX ? second : second / 1000);
    // Comes before the check for a message, since a receive that timed out must still lead to the
    // retries.
    sendWaiting();
    if (!message)
        return;
    if (wouldComeBack(message.receiver())) {
        if (aaSysComShouldLogRefusal(message.get()))
            AaSysComMsgHeaderPrint(Wrn, print.featureId,
                                   "Message for the own node reached the socket link. Message dropped",
                                   message.get());
        return aaSysComDrop(message.handle(), AaSysComDrop::Looping);
    }
    const u16 nid = aaSysComNid(message.receiver());
    Backlog& node = full_[nid];
    // Forgets an old refusal, so that the next one starts a new second of waiting instead of
    // failing at once.
    if (AaRtos::accountOf(nid).takes)
        node.trust();
    try {
        node.send(message, [this](const AaMessage& next) { sendOnSocket(next); });
    } catch (const SocketSendException& e) {
        // The throw skips the clean-up below, so the node's entry keeps the time since when it is
        // full.
        giveUp(message, e);
        throw;
    }
    // The earlier time wins, so a stream of new messages cannot postpone a retry.
    if (!message) // it is in the backlog
        nextTry_ = std::min(nextTry_, aaNow() + aaMillisecond);
    else if (!node.fullSince())
        full_.erase(nid);
}

} // namespace AaSysComLink
