#include "ConnectionlessSocketSender.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "Print.h"
#include "Sockets/SocketExceptions.h"

namespace AaSysComLink {

void dropUnsent(void** message, i32 error)
{
    AaSysComMsgDropHistoryAddMsg(*message, AASYSCOM_SOCKET_LINK_CPID, EAaSysComMsgDropHistoryError_System,
                                 u32(AaSysComDrop::SendFailed), error);
    AaSysComReportCommError(aaSysComCpid(aaMsg::receiver(*message)), u32(error), message);
}

void ConnectionlessSocketSender::sendOnSocket(const void* message, i32 flags) const
{
    const auto debug = [&](const char* format) {
        LightLoggerLogDebug(print.featureId, "sendOnSocket", nullptr, format, aaMsg::id(message),
                            aaMsg::sender(message), aaMsg::receiver(message));
    };
    debug("Sending message to SysCom socket, msgId=%#x, sender=%#x, receiver=%#x");
    socket_->send(message, AaSysComMsgGetBulkMsgLength(message), flags);
    debug("Message sent, msgId=%#x, sender=%#x, receiver=%#x");
}

void ConnectionlessSocketSender::sendMessage() const
{
    constexpr u32 second = 1000000; // after which the sending EU looks whether it has to end
    void* message = AaSysComMsgReceive(second);
    if (!message)
        return;
    // While this one waits, messages to all nodes gather behind it.
    const auto sent = retries_.run(
        aaSysComNid(aaMsg::receiver(message)), [&](i32 flags) { sendOnSocket(message, flags); },
        [](bool) { return aaSysComPoolHasRoom(); });
    if (const auto& e = sent.failure) {
        print.wrn("ConnectionlessSocketSender::%s: %s, errno=%u (%s), dropping message, msgId=%#x, "
                  "sender=%#x, receiver=%#x",
                  __func__, e->what(), u32(e->error), strerrordesc_np(e->error), aaMsg::id(message),
                  aaMsg::sender(message), aaMsg::receiver(message));
        dropUnsent(&message, e->error);
        throw SocketSendException(*e);
    }
    AaSysComMsgDestroy(&message);
    if (sent.isLate())
        print.wrn("ConnectionlessSocketSender::%s: Finally sent a message, retries left: %u", __func__,
                  sent.left);
}

} // namespace AaSysComLink
