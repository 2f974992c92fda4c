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
    // False while the latest message's node is another one whose senders wait. The next one is probably for
    // the same node, because each node that is reached through this one has its own socket.
    virtual bool mayReceive() const = 0;
    virtual void receiveMessage() = 0;
    virtual void flushCache() = 0;
};

// Reads datagrams from a socket directly into messages and passes them to the router.
//
// Each datagram is read into a message of the largest size. A small datagram is then copied into a message of
// its own size, so that the large one can be used again and the pool is not filled with mostly empty buffers.
class SocketReceiver : public SocketReceiverInterface {
public:
    SocketReceiver(const std::shared_ptr<SocketInterface>& socket, u32 featureId);
    SocketReceiver(const SocketReceiver&) = delete;
    SocketReceiver& operator=(const SocketReceiver&) = delete;

    bool mayReceive() const override;
    // Reads one datagram, or none within the time-out. Throws SocketReceiveException on other errors.
    void receiveMessage() override;
    void flushCache() override;

    static void messageSizeThresholdInit();

private:
    std::optional<u64> receive(void* bytes);
    bool waitForRoom(const void* bytes, u64 received);
    void pass(const void* bytes, u64 received);
    void sendMsg(void* message) const;
    static void messageSizeThresholdChangeCallback(const char* name, const void* value, u32 length);

    static std::atomic<u32> msgSizeThreshold; // bytes; larger datagrams are not copied

    const std::shared_ptr<SocketInterface> socket_;
    const AaLightPrint print_;
    AaMessage cachedMessage_;
    TAaSysComNid latestNode_ = 0;
    u64 shortSince_ = 0; // since when the pool has been short; 0: it has room
};

} // namespace AaSysComLink
