#include "SocketReceiver.h"
#include "AaConfigTag.h"
#include "AaSysComInternal.h"
#include "AaSysComLightLogger.h"
#include "AaSysComPoolRoom.h"
#include "AaSysTime.h"
#include "Print.h"
#include "Sockets/SocketExceptions.h"
#include <cstring>

namespace AaSysComLink {

namespace {
constexpr const char* thresholdTag = "qox.service.aasyscom.socketlink.msg_size_threshold";

// While the pool is short, datagrams wait in the socket, and then at the sender. False when there is still no
// room after a while.
bool waitForRoom()
{
    for (u32 i = 0; i < 100; ++i) {
        if (aaSysComPoolHasRoom()) [[likely]]
            return true;
        AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
    }
    return false;
}
} // namespace

std::atomic<u32> SocketReceiver::msgSizeThreshold{8192};

SocketReceiver::SocketReceiver(const std::shared_ptr<SocketInterface>& socket, u32 featureId)
    : socket_(socket), print_{featureId}
{
}

SocketReceiver::~SocketReceiver()
{
    SocketReceiver::flushCache();
}

void SocketReceiver::flushCache()
{
    if (cachedMessage_)
        AaSysComMsgDestroy(&cachedMessage_);
}

u64 SocketReceiver::receive()
{
    try {
        return u64(socket_->receive(AaSysComMsgGetBulkMsg(cachedMessage_),
                                    aaSysComHeaderSize + aaSysComMaxPayload, 0));
    } catch (const SocketReceiveException& e) {
        if (e.error != EAGAIN) {
            print_.wrn("SocketReceiver::%s: %s, errno=%u (%s)", "receiveMessage", e.what(), u32(e.error),
                       strerrordesc_np(e.error));
            throw;
        }
        LightLoggerLogDebug(print_.featureId, "receiveMessage", nullptr, "%s, errno=%u (%s)", e.what(),
                            u32(e.error), strerrordesc_np(e.error));
        return 0;
    }
}

void SocketReceiver::receiveMessage()
{
    if (!waitForRoom())
        return;
    if (!cachedMessage_)
        cachedMessage_ = AaSysComMsgCreate(0, aaSysComMaxPayload, 0);
    if (!cachedMessage_) {
        print_.wrn("SocketReceiver::%s:%d couldn't create message, payload size %d", __func__, __LINE__,
                   int(aaSysComMaxPayload));
        return;
    }
    const u64 received = receive();
    if (received >= aaSysComHeaderSize)
        pass(received);
    else if (received)
        print_.err("SocketReceiver::%s: Received not enough bytes (%zu), header truncated", __func__,
                   size_t(received));
}

void SocketReceiver::pass(u64 received)
{
    const void* bytes = AaSysComMsgGetBulkMsg(cachedMessage_);
    if (received <= msgSizeThreshold || !aaSysComIsAdmissible(bytes, received)) {
        void* message = aaSysComAdmitCopy(bytes, received, AASYSCOM_SOCKET_LINK_CPID);
        if (message)
            return sendMsg(message);
        if (!aaSysComIsAdmissible(bytes, received))
            return;
        print_.wrn("SocketReceiver::%s:%d couldn't create message, payload size %u", "receiveMessage",
                   __LINE__, u32(received - aaSysComHeaderSize));
    }
    sendMsg(std::exchange(cachedMessage_, nullptr));
}

void SocketReceiver::sendMsg(void* message) const
{
    // What came from the kernel link and is not for this node must not go out there again.
    if (socket_->getSocketType() == SocketType::SysCom)
        AaSysComMsgSendWithSocketFiltering(&message);
    else
        AaSysComMsgSend(&message);
}

void SocketReceiver::messageSizeThresholdInit()
{
    if (AaConfigTagRegister(thresholdTag, messageSizeThresholdChangeCallback))
        print.wrn("SocketReceiver::%s: Failed to register callback for %s configuration tag!", __func__,
                  thresholdTag);
}

void SocketReceiver::messageSizeThresholdChangeCallback(const char* name, const void* value, u32 length)
{
    if (!name || std::strcmp(name, thresholdTag) != 0 || !value || length < sizeof(u32)) {
        print.wrn("SocketReceiver::%s: Invalid config tag name %s", __func__, name ? name : "");
        return;
    }
    const u32 wanted = aaLoad<u32>(value);
    if (wanted < aaSysComMaxPayload)
        print.inf("SocketReceiver::%s: Config tag %s value changed from %u to %u", __func__, name,
                  msgSizeThreshold.exchange(wanted), wanted);
    else
        print.wrn("SocketReceiver::%s: Config tag %s value not changed to %u, current value %u", __func__,
                  name, wanted, msgSizeThreshold.load());
}

} // namespace AaSysComLink
