#include "SocketReceiver.h"
#include "AaClock.h"
#include "AaConfigTag.h"
#include "AaSecretMessages.h"
#include "AaSysComInternal.h"
#include "AaSysComImpostor.h"
#include "AaSysComPoolRoom.h"
#include "AaSysTime.h"
#include "Print.h"
#include "Sockets/SocketExceptions.h"
#include <cstring>

namespace AaSysComLink {

namespace {
constexpr const char* thresholdTag = "qox.service.aasyscom.socketlink.msg_size_threshold";
constexpr size_t largestDatagram = aaSysComHeaderSize + aaSysComMaxPayload;

// Clears the received bytes, unless the cached message was sent. A cached message must not keep the header of
// a datagram, because destroying the message relies on its header. Passwords are wiped as well.
class Wiper {
public:
    Wiper(const AaMessage& cached, void* bytes) : cached_(cached), bytes_(bytes), wasCached_(cached) {}
    ~Wiper()
    {
        if (wasCached_ && !cached_) // it has been sent
            return;
        if (aaIsSecretMessage(aaMsg::id(bytes_)))
            explicit_bzero(bytes_, largestDatagram);
        aaMsg::fill(bytes_, 0, aaSysComMaxPayload, 0, 0);
    }

private:
    const AaMessage& cached_;
    void* const bytes_;
    const bool wasCached_;
};
} // namespace

std::atomic<u32> SocketReceiver::msgSizeThreshold{8192};

SocketReceiver::SocketReceiver(const std::shared_ptr<SocketInterface>& socket, u32 featureId)
    : socket_(socket), print_{featureId}
{
}

void SocketReceiver::flushCache()
{
    cachedMessage_.reset();
}

std::optional<u64> SocketReceiver::receive(void* bytes)
{
    try {
        return u64(socket_->receive(bytes, largestDatagram, 0));
    } catch (const SocketReceiveException& e) {
        if (e.error != EAGAIN && e.error != EINTR) { // a signal is no failure
            print_.wrn("SocketReceiver::%s: %s, errno=%u (%s)", "receiveMessage", e.what(), u32(e.error),
                       strerrordesc_np(e.error));
            throw;
        }
        print_.in("receiveMessage")
            .dbg("%s, errno=%u (%s)", e.what(), u32(e.error), strerrordesc_np(e.error));
        return {};
    }
}

bool SocketReceiver::mayReceive() const
{
    return aaSysComMayPassOn(latestNode_);
}

void SocketReceiver::receiveMessage()
{
    if (!cachedMessage_ && aaSysComPoolHasRoom(largestDatagram))
        cachedMessage_.reset(AaSysComMsgCreate(0, aaSysComMaxPayload, 0));
    // A fragmented pool may have no block of this size for a long time. Read the datagram anyway: an unread
    // socket would keep this EU busy, and would hide that the peer is gone.
    const auto spare = cachedMessage_ ? nullptr : std::make_unique<u8[]>(largestDatagram);
    void* const bytes = spare ? spare.get() : cachedMessage_.get();
    const Wiper wiper(cachedMessage_, bytes);
    const std::optional<u64> received = receive(bytes);
    if (!received)
        return;
    if (*received >= aaSysComHeaderSize) {
        latestNode_ = aaSysComNid(aaMsg::receiver(bytes));
        if (waitForRoom(bytes, *received))
            pass(bytes, *received);
    } else if (aaSysComShouldLogRefusal()) {
        print_.err("SocketReceiver::%s: Received not enough bytes (%zu), header truncated", __func__,
                   size_t(*received));
    }
}

// Waits up to a second for room in the pool. Meanwhile, other datagrams wait in the socket and then at their
// senders. After this second, each datagram is refused until there is room again.
bool SocketReceiver::waitForRoom(const void* bytes, u64 received)
{
    if (shortSince_ && aaSysComPoolHasRoom(largestDatagram))
        shortSince_ = 0;
    const bool hasBlock = cachedMessage_ && received > msgSizeThreshold;
    while (!aaSysComPoolHasRoom(hasBlock ? 0 : received))
        [[unlikely]]
        {
            const u64 now = aaNow();
            if (!shortSince_)
                shortSince_ = now;
            if (now - shortSince_ >= aaSecond)
                return aaSysComPoolHasRoomFor(bytes, received, AASYSCOM_SOCKET_LINK_CPID);
            AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
        }
    return true;
}

void SocketReceiver::pass(const void* bytes, u64 received)
{
    if (received >= aaSysComHeaderSize && aaSysComIsImpostor(bytes, AASYSCOM_SOCKET_LINK_CPID)) [[unlikely]]
        return;
    if (!cachedMessage_ || received <= msgSizeThreshold || !aaSysComIsAdmissible(bytes, received)) {
        void* message = aaSysComAdmitCopy(bytes, received, AASYSCOM_SOCKET_LINK_CPID);
        if (message)
            return sendMsg(message);
        if (!aaSysComIsAdmissible(bytes, received))
            return;
        print_.wrn("SocketReceiver::%s:%d couldn't create message, payload size %u", "receiveMessage",
                   __LINE__, u32(received - aaSysComHeaderSize));
    }
    if (cachedMessage_)
        sendMsg(cachedMessage_.release());
}

void SocketReceiver::sendMsg(void* message) const
{
    // A message from the kernel link that is not for this node must not go back to this link.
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
