/*
 * Keeps the timer records in a table and expires them with a wheel. A record becomes Announced in
 * add, Running in claim and Free again in release, under the table's mutex. The wheel has no lock
 * and must stay with one thread. Turning it empties the slots it passes; expire sends the time-out
 * and tells whether the timer goes on. Deletion only sets a flag, which the timer's next expiry
 * finds.
 */
#include "Timers.h"
#include "AaMessage.h"
#include "AaReport.h"
#include "AaSysComPacing.h"

namespace wcdma {

constexpr auto* eu = "WcdmaTimerProcess";

static bool isSetBack(u32 steps)
{
    // Steps are counted forwards round the circle, so going back from frame 10 to 8 looks like
    // 4094 steps.
    return steps > frameCount / 2;
}

void TimerList::add(Timer& timer)
{
    timer.next = nullptr;
    (first ? last->next : first) = &timer;
    // This pointer goes stale when take() empties the list, so only first tells whether the list
    // is empty.
    last = &timer;
}

Timer* TimerList::take()
{
    return first ? std::exchange(first, first->next) : nullptr;
}

Timer* Table::add(const Order& order)
{
    const AaMutexLock lock(mutex_);
    Timer* timer = everUsed_ < mostTimers ? &timers_[everUsed_++] : free_.take();
    if (timer) {
        static_cast<Order&>(*timer) = order;
        // Ids run from 1 to 5000, which leaves 0 to mean no timer.
        timer->id = u32(timer - timers_.data()) + 1;
        timer->state = Timer::State::Announced;
        timer->hasExpired = timer->isDeleted = false;
    }
    return timer;
}

Timer* Table::claim(u64 address)
{
    const AaMutexLock lock(mutex_);
    // The division rounds down, so an address inside a record gives a valid index but then differs
    // from the record's start. The state test refuses a second start, which would link the record
    // twice.
    const u64 index = (address - uintptr_t(timers_.data())) / sizeof(Timer);
    if (index >= everUsed_ || address != uintptr_t(&timers_[index]) ||
        timers_[index].state != Timer::State::Announced)
        return nullptr;
    timers_[index].state = Timer::State::Running;
    return &timers_[index];
}

u32 Table::markDeleted(u32 id)
{
    constexpr auto* function = "AaWcdmaTimerDelete";
    bool exists, wasDeleted;
    {
        const AaMutexLock lock(mutex_);
        // Id 0 wraps to the largest u32 and fails the range test.
        exists = id - 1 < everUsed_ && timers_[id - 1].state != Timer::State::Free;
        wasDeleted = exists && timers_[id - 1].isDeleted.exchange(true);
    }
    if (!exists)
        print.wrn("%s(): Timer id %d not found!", function, id);
    else if (wasDeleted)
        print.wrn("%s(): double deletion attempted for timer id %d!", function, id);
    else
        print.dbg("%s(): Deleting timer id %d!", function, id);
    return exists && !wasDeleted ? EAaWcdmaTimeRet_Ok : EAaWcdmaTimeRet_Error;
}

void Table::release(Timer& timer)
{
    const AaMutexLock lock(mutex_);
    timer.state = Timer::State::Free;
    free_.add(timer);
}

void Table::clear()
{
    const AaMutexLock lock(mutex_);
    // The old records keep their states, but claim and markDeleted refuse any index from everUsed_
    // on.
    everUsed_ = 0;
    free_ = {};
}

bool Wheel::expire(Timer& timer)
{
    if (timer.isDeleted) {
        print.dbg("%s(): Timer id %d (%p) seems to be deleted. Freeing id...", eu, timer.id, &timer);
    } else {
        print.dbg("%s(): TIMEOUT Timer id %d (%p) hyperframe %d frame %d period %d", eu, timer.id, &timer, 0,
                  timer.frame, timer.period);
        const SAaWcdmaTimeoutInd timeout = {.frame = timer.frame, .timerId = timer.id};
        // A stuck EU must not fill the message pool with periodic messages.
        const bool isWanted = !timer.period || aaSysComKeepsUp(timer.receiver, sizeof timeout);
        if (isWanted && !AaMessage::with(AAWCDMATIME_TIMEOUT_IND_MSG, timeout, timer.receiver).send(sender_))
            aaReport(aaCodeTime, "AaWcdmaTime: no message for a timer's expiry");
        // From frame 4090, a period of 10 leads to frame 4. This must follow the creation of the
        // message, which carries the frame that has just expired.
        timer.frame = (timer.frame + timer.period) % frameCount;
        timer.hasExpired = true;
        if (timer.period)
            return true;
    }
    table_.release(timer);
    --count_;
    return false;
}

void Wheel::turnTo(u32 frame, u64 now)
{
    constexpr u64 wholeTurn = frameCount * 10 * aaMillisecond;
    const u64 elapsed = now - std::exchange(turnedAt_, now);
    // The unsigned difference is right across the wrap, because 4096 divides 2^32: from 4090 to 3
    // it is 9 steps.
    u32 step = (frame - latest_) % frameCount;
    if (elapsed < wholeTurn / 2 && isSetBack(step))
        return turnBackTo(frame);
    if (elapsed >= wholeTurn) { // every timer was due
        step = frameCount;
        latest_ = frame;
    }
    if (step > 1 && !isEmpty())
        noteMissed(step - 1, frame);
    for (; step && !isEmpty(); --step) {
        latest_ = (latest_ + 1) % frameCount;
        if (latest_ == 0)
            print.dbg("%s(): new hyperframe %d, frame %d", eu, 0, latest_);
        // The slot is emptied first. A timer with period 4096 returns to this same slot and would
        // otherwise be taken again without end.
        for (TimerList due = std::exchange(slots_[latest_], {}); Timer* timer = due.take();)
            if (expire(*timer))
                slots_[timer->frame].add(*timer);
    }
    // The loop stops early once no timer is left, so the position is set here.
    latest_ = frame;
}

// Periodic timers continue here, in step with their frame numbers. The others wait for their own frame.
void Wheel::turnBackTo(u32 frame)
{
    latest_ = frame;
    for (TimerList& slot : slots_)
        for (TimerList all = std::exchange(slot, {}); Timer* timer = all.take();) {
            // Set back to frame 100, a timer due at 250 with period 40 has a wait of 149; 149 % 40
            // = 29 moves it to 130. The period can't be 0 here, because a single timer is released
            // at its first expiry. A timer moved to a later slot is met again and gets the same
            // frame.
            const u32 next = frame + 1, wait = (timer->frame - next) % frameCount;
            if (timer->hasExpired)
                timer->frame = (next + wait % timer->period) % frameCount;
            slots_[timer->frame].add(*timer);
        }
}

void Wheel::start(Timer& timer)
{
    print.dbg("%s(): Timer id %d (%p) hf %d f %d (create hf %d f %d) period %d", eu, timer.id, &timer, 0,
              timer.frame, 0, timer.createdAt, timer.period);
    // Counted before the loop, because expire() takes the timer off the count when it ends.
    ++count_;
    // Handle the expiries that were due before the start message arrived.
    const u32 steps = (latest_ - timer.createdAt) % frameCount, passed = isSetBack(steps) ? 0 : steps;
    // Created at 4094 for frame 4095 with period 2, and the wheel at 2: passed is 4, so the
    // expiries at distances 1 and 3 are sent now and the timer waits in slot 3. A single timer
    // leaves through the return, so the loop never repeats with period 0.
    for (u32 due = (timer.frame - timer.createdAt) % frameCount; due <= passed; due += timer.period)
        if (!expire(timer))
            return;
    slots_[timer.frame].add(timer);
}

void Wheel::noteMissed(u32 gap, u32 frame)
{
    constexpr u64 windowSeconds = 10;
    const u64 now = aaNow();
    missed_ += gap;
    largestGap_ = std::max(largestGap_, gap);
    if (!missedSince_)
        missedSince_ = now;
    // Tested only when frames are missed, so the time printed can be much longer than the window.
    if (const unsigned long long seconds = (now - missedSince_) / aaSecond; seconds >= windowSeconds) {
        print.dbg("%s(): %d frames were missed in the last %llu seconds! Max number of frames skipped: %d",
                  eu, std::exchange(missed_, 0), seconds, largestGap_);
        missedSince_ = now;
    }
    print.dbg("%s(): missed frame(s) current %d last handled %d ", eu, frame, latest_);
}

} // namespace wcdma
