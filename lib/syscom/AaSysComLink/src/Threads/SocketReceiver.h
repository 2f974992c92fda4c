#pragma once
#include "AaLightPrint.h"
#include "AaMessage.h"
#include <optional>
#include "Sockets/SocketInterface.h"
#include <atomic>
#include <memory>

namespace AaSysComLink {

class SocketReceiverInterface {
public:
    virtual ~SocketReceiverInterface() = default;
    virtual void receiveMessage() = 0;
    virtual void flushCache() = 0;
};

// Reads datagrams from a socket straight into messages and gives them to the router.
//
// Each one lands in a message of the largest size. Small ones are copied into a message of their own size, so
// that the large one serves again and the pool is not full of mostly empty buffers.
class SocketReceiver : public SocketReceiverInterface {
public:
    SocketReceiver(const std::shared_ptr<SocketInterface>& socket, u32 featureId);
    SocketReceiver(const SocketReceiver&) = delete;
    SocketReceiver& operator=(const SocketReceiver&) = delete;

    // One datagram, or none within the socket's time-out. Other errors are thrown as SocketReceiveException.
    void receiveMessage() override;
    void flushCache() override;

    static void messageSizeThresholdInit();

private:
    std::optional<u64> receive(void* bytes);
    bool waitForRoom(const void* bytes, u64 received);
    void pass(const void* bytes, u64 received);
    void sendMsg(void* message) const;
    static void messageSizeThresholdChangeCallback(const char* name, const void* value, u32 length);

    static std::atomic<u32> msgSizeThreshold; // bytes; what is larger is not copied

    const std::shared_ptr<SocketInterface> socket_;
    const AaLightPrint print_;
    AaMessage cachedMessage_;
    u64 shortSince_ = 0; // when the pool was first found short; 0: it had room last time
};

} // namespace AaSysComLink
