// The time-out of one direction of a peer. Every chunk renews it, so renewing only moves a deadline: the
// message timer runs on, and is set anew when it comes too early. A tick that somebody made up does no harm.
#pragma once
#include "AaMessage.h"
#include "AaSysTimer.h"
#include <optional>

namespace AaLargeMsgGw {

enum ELargeMsgGwDirection : u32 { Direction_Outbound = 0, Direction_Inbound = 1 };

struct Tick { // AASYSCOM_LMSGW_TIMER_MSG, in host order
    u32 direction;
    u32 nid;
    TAaSysTimerId timerId;
    u32 seqNo;
};
static_assert(sizeof(Tick) == 16);

class Timer {
public:
    Timer(ELargeMsgGwDirection direction, TAaSysComNid nid) : direction_(direction), nid_(nid) {}
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    bool start(u32 microseconds); // false: there is no timer to be had
    void stop();
    bool hasExpired(const Tick& tick);

private:
    bool createTimer(u32 microseconds);
    const char* name() const { return direction_ == Direction_Outbound ? "outbound" : "inbound"; }

    const ELargeMsgGwDirection direction_;
    const TAaSysComNid nid_;
    std::optional<TAaSysTimerId> id_;
    u32 seqNo_ = 0;
    u64 deadline_ = 0;
};

} // namespace AaLargeMsgGw
