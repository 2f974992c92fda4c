#include "ConnectionlessSocketSender.h"
#include "AaMessage.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "Print.h"
#include "Retries.h"
#include "Sockets/SocketExceptions.h"

namespace AaSysComLink {

// What is sent to the own node comes back, and for an address of this EU it would do so for ever. Rerouting
// alone has a use for it: the kernel may know another receiver on this node.
bool wouldComeBack(u32 receiver)
{
    const u16 nid = aaSysComNid(receiver);
    return (nid == aaSysComOwnNid() || nid == AASYSCOM_NODE_LOCAL) &&
           (!aaSysComFlags.reroute || aaSysComCpidOwner(aaSysComCpid(receiver)) == AaProEuCurrent());
}

void dropUnsent(void** message, i32 error)
{
    AaSysComMsgDropHistoryAddMsg(*message, AASYSCOM_SOCKET_LINK_CPID, EAaSysComMsgDropHistoryError_System,
                                 u32(AaSysComDrop::SendFailed), error);
    AaSysComReportCommError(aaSysComCpid(aaMsg::receiver(*message)), u32(error), message);
}

void ConnectionlessSocketSender::sendOnSocket(const void* message, i32 flags) const
{
    const auto debug = [&](const char* format) {
        print.in("sendOnSocket")
            .dbg(format, aaMsg::id(message), aaMsg::sender(message), aaMsg::receiver(message));
    };
    debug("Sending message to SysCom socket, msgId=%#x, sender=%#x, receiver=%#x");
    socket_->send(message, AaSysComMsgGetBulkMsgLength(message), flags);
    debug("Message sent, msgId=%#x, sender=%#x, receiver=%#x");
}

void ConnectionlessSocketSender::sendMessage() const
{
    constexpr u32 second = 1000000; // after which the sending EU looks whether it has to end
    AaMessage owner = AaMessage::receive(second);
    const void* message = owner.get();
    if (!message)
        return;
    if (wouldComeBack(aaMsg::receiver(message))) {
        if (aaSysComIsRefusalTold(message))
            AaSysComMsgHeaderPrint(Wrn, print.featureId,
                                   "Message for the own node reached the socket link. Message dropped",
                                   message);
        return aaSysComDrop(owner.handle(), AaSysComDrop::Looping);
    }
    // While this one waits, messages to all nodes gather behind it.
    const auto sent = Retries::run(
        aaSysComNid(aaMsg::receiver(message)), [&](i32 flags) { sendOnSocket(message, flags); },
        [](bool) { return aaSysComPoolHasRoom(); });
    if (const auto& e = sent.failure) {
        if (aaSysComIsLossTold(message))
            print.wrn("ConnectionlessSocketSender::%s: %s, errno=%u (%s), dropping message, msgId=%#x, "
                      "sender=%#x, receiver=%#x",
                      __func__, e->what(), u32(e->error), strerrordesc_np(e->error), aaMsg::id(message),
                      aaMsg::sender(message), aaMsg::receiver(message));
        dropUnsent(owner.handle(), e->error);
        throw SocketSendException(*e);
    }
    if (sent.isLate() && aaSysComIsLossTold(message))
        print.wrn("ConnectionlessSocketSender::%s: Finally sent a message, retries left: %u", __func__,
                  sent.left);
}

} // namespace AaSysComLink
