// Collects indications for clients that want several in one message. Only the controller's EU uses it.
#pragma once
#include "AaSysTimer.h"
#include "ControlData.h"
#include "Trace.h"
#include <vector>

namespace aaTrace {

class Aggregator {
public:
    ~Aggregator() { stopTimer(); }

    // Applies to clients that are configured from now on.
    void setLimits(u32 bufferSize, u32 timeoutMs);
    void flush(u32 client) { flush(buffers_[client]); }
    void update(u32 client, const ClientSettings& settings); // discards what has not been flushed
    void add(AaMessage& indication);
    void onTick();

private:
    struct Buffer {
        std::vector<u8> bytes;
        u32 capacity = 0; // 0: the client wants single messages
        u32 count = 0;
        TAaSysComSicad target = 0;
    };
    void flush(Buffer& buffer);
    void startTimer();
    void stopTimer();

    Buffer buffers_[remoteClients];
    u32 bufferSize_ = 0, timeoutMs_ = 0;
    u32 periodMs_ = 0; // 0: no timer
    TAaSysTimerId timer_ = 0;
};

constexpr TAaSysComMsgId AATRACE_AGG_TIMER_MSG = 0x0C3D;

} // namespace aaTrace
