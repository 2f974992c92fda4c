#include "Kernel/ConnectionlessSocketSender.h"
#include "Sockets/SocketExceptions.h"
#include "AaSysComInternal.h"
#include "Kernel/KernelLinkLog.h"

namespace AaSysComLink {

void dropUnsent(void** message, i32 error)
{
    constexpr u32 sendFailed = 16;
    AaSysComMsgDropHistoryAddMsg(*message, AASYSCOM_SOCKET_LINK_CPID, EAaSysComMsgDropHistoryError_System,
                                 sendFailed, error);
    AaSysComReportCommError(aaSysComCpid(aaMsg::receiver(*message)), u32(error), message);
}

void ConnectionlessSocketSender::sendOnSocket(void** message) const
{
    const auto debug = [&](const char* format) {
        LightLoggerLogDebug(kernelLinkFeature, "sendOnSocket", nullptr, format, aaMsg::id(*message),
                            aaMsg::sender(*message), aaMsg::receiver(*message));
    };
    debug("Sending message to SysCom socket, msgId=%#x, sender=%#x, receiver=%#x");
    socket_->send(AaSysComMsgGetBulkMsg(*message), AaSysComMsgGetBulkMsgLength(*message));
    debug("Message sent, msgId=%#x, sender=%#x, receiver=%#x");
    AaSysComMsgDestroy(message);
}

void ConnectionlessSocketSender::sendMessage() const
{
    constexpr u32 second = 1000000; // after which the sending EU looks whether it has to end
    void* message = AaSysComMsgReceive(second);
    if (!message)
        return;
    const u16 nid = aaSysComNid(aaMsg::receiver(message));
    const u32 retries = retries_.of(nid);
    for (u32 left = retries;; --left) {
        const auto start = Retries::Clock::now();
        try {
            sendOnSocket(&message);
            retries_.sent(nid);
            if (left < retries)
                AaSysLogPrintE(Wrn, kernelLinkFeature,
                               "ConnectionlessSocketSender::%s: Finally sent a message, retries left: %u",
                               __func__, left);
            return;
        } catch (const SocketSendException& e) {
            if (e.error != ENOBUFS || !left) {
                AaSysLogPrintE(
                    Wrn, kernelLinkFeature,
                    "ConnectionlessSocketSender::%s: %s, errno=%u (%s), dropping message, msgId=%#x, "
                    "sender=%#x, receiver=%#x",
                    __func__, e.what(), u32(e.error), strerrordesc_np(e.error), aaMsg::id(message),
                    aaMsg::sender(message), aaMsg::receiver(message));
                if (e.error == ENOBUFS)
                    retries_.gaveUp(nid);
                dropUnsent(&message, e.error);
                throw;
            }
        }
        Retries::pause(start);
    }
}

} // namespace AaSysComLink
