/*
 * Builds a renewable time-out on periodic system timers. start moves the deadline and creates a
 * system timer only if none runs; hasExpired judges the tick and either reports expiry or sets a
 * timer for the time left. Ticks carry a number from a counter shared by all Timer objects, which
 * tells those of deleted timers apart. The counter has no lock, so timers must be created on one
 * thread.
 */
#include "Timer.h"
#include "AaClock.h"
#include "AaReport.h"
#include "Print.h"

namespace AaLargeMsgGw {

namespace {
constexpr u64 microsecond = aaMillisecond / 1000;
u32 timerCount = 0;
} // namespace

bool Timer::start(u32 microseconds)
{
    deadline_ = aaNow() + microseconds * microsecond;
    return id_ || createTimer(microseconds);
}

bool Timer::createTimer(u32 microseconds)
{
    constexpr TAaSysComSicad self = gatewayOf(AASYSCOM_NODE_LOCAL);
    seqNo_ = ++timerCount;
    AaMessage tick = AaMessage::with(AASYSCOM_LMSGW_TIMER_MSG, Tick{direction_, nid_, 0, seqNo_}, self);
    if (!tick) {
        AaSysComRaiseNonFatal(aaCodeSysComInvalid, "Failed to create message for %s timer, nid=0x%04X",
                              name(), nid_);
        return false;
    }
    AaSysComMsgSetSender(tick.get(), self);
    // A periodic timer sends copies, and keeps this message until it is deleted.
    TAaSysTimerId& id = reinterpret_cast<Tick*>(tick.payload())->timerId;
    if (AaSysTimermCreate(&id, microseconds, microseconds, tick.get()) != EAaSysTimeRetVal_NoError) {
        AaSysComRaiseNonFatal(aaCodeSysComInvalid, "Failed to create new %s timer for nid=0x%04X", name(),
                              nid_);
        return false;
    }
    // Only after success: on the failure path above the wrapper still owns the tick.
    tick.release();
    id_ = id;
    print.in(__func__).dbg("created new %s timer, nid=0x%04X, seqNo=%u", name(), nid_, seqNo_);
    return true;
}

void Timer::stop()
{
    if (!id_)
        return;
    const AaMessage tick(AaSysTimermDelete(*id_));
    id_.reset();
    print.in(__func__).dbg("deleted %s timer, nid=0x%04X, seqNo=%u", name(), nid_, seqNo_);
}

bool Timer::hasExpired(const Tick& tick)
{
    if (tick.seqNo != seqNo_) {
        print.in(__func__).dbg("dropping outdated %s timer message nid=0x%04X, seqNo=%u current seqNo=%u",
                               name(), nid_, tick.seqNo, seqNo_);
        return false;
    }
    // The number still fits, but the timer was stopped, for instance when a periodic timer had
    // queued a second tick.
    if (!id_) {
        print.in(__func__).dbg("dropping repeated %s timer message nid=0x%04X seqNo=%u", name(), nid_,
                               tick.seqNo);
        return false;
    }
    stop();
    const u64 now = aaNow();
    // Started for 3 seconds and renewed 2 seconds later, the timer ticks with 2 seconds left and
    // is set for those. Less than a millisecond left counts as expired. So does a failure to
    // create the timer, since no tick would follow.
    return now + aaMillisecond >= deadline_ || !createTimer(u32((deadline_ - now) / microsecond));
}

} // namespace AaLargeMsgGw
