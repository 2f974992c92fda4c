// The frame clock: CLOCK_MONOTONIC plus a base that all processes share, so they all see the same frame.
// Setting the clock changes the base.
#include "PexoState.h"
#include <cerrno>
#include <poll.h>
#include <sys/timerfd.h>
#include <unistd.h>

using namespace pexo;

static constexpr u64 frameNs = 10000000;
static constexpr u64 frameCounts = 12288000;

static u64 countsIn(u64 ns)
{
    return ns % frameNs * frameCounts / frameNs;
}

static u64 sleepToNextFrame()
{
    u64 next = (monotonicNs() / frameNs + 1) * frameNs;
    timespec until{time_t(next / 1000000000), long(next % 1000000000)};
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
    }
    return next;
}

static i32 setBase(u64 base)
{
    Registers* r = writableRegisters();
    if (!r)
        return -EACCES;
    r->frameBase = base;
    return 0;
}

// The clock needs no handle: any address that is not NULL stands for an open clock.
void* pexo_clk_time_open(void)
{
    return const_cast<Registers*>(&registers());
}

i32 pexo_clk_time_close(void** clock)
{
    if (!clock || !*clock)
        return -EINVAL;
    *clock = nullptr;
    return 0;
}

i32 pexo_clk_time_get_times_at_moment(void* clock, const SPexoClkRequest* request, SPexoClkTime* time, u32,
                                      u32)
{
    if (!clock || !request || !time)
        return -EINVAL;
    u64 now = request->kind == 1 && time->flags & 8 ? sleepToNextFrame() : monotonicNs();
    time->n1 = registers().frameBase + now / frameNs;
    time->n2 = u32(countsIn(now));
    return 0;
}

i32 pexo_clk_time_set_times_at_moment(void* clock, const SPexoClkRequest* request, const SPexoClkTime* time,
                                      u32, u32)
{
    if (!clock || !request || !time || !(time->flags & 2))
        return -EINVAL;
    return setBase(time->n1 - monotonicNs() / frameNs);
}

i32 pexo_sfn_get(u32* sfn, timespec* frameStart)
{
    if (!sfn)
        return -EINVAL;
    u64 frame = monotonicNs() / frameNs;
    *sfn = u32(registers().frameBase + frame);
    if (frameStart)
        *frameStart = {time_t(frame * frameNs / 1000000000), long(frame * frameNs % 1000000000)};
    return 0;
}

i32 pexo_sfn_wait_next(u32* sfn)
{
    if (!sfn)
        return -EINVAL;
    *sfn = u32(registers().frameBase + sleepToNextFrame() / frameNs);
    return 0;
}

i32 pexo_sfn_wait_for(u32 sfn)
{
    if (sfn > 0xFFF)
        return -EINVAL;
    for (u32 now = sfn + 1; (now & 0xFFF) != sfn;)
        if (i32 result = pexo_sfn_wait_next(&now))
            return result;
    return 0;
}

i32 pexo_sfn_wait_btsrtc_bcn_pair_at_frame(u64* rtcMicroseconds, u64* bcn)
{
    if (!rtcMicroseconds || !bcn)
        return -EINVAL;
    u64 start = sleepToNextFrame();
    timespec wall;
    clock_gettime(CLOCK_REALTIME, &wall);
    u64 late = monotonicNs() - start;
    *rtcMicroseconds = (u64(wall.tv_sec) * 1000000000 + u64(wall.tv_nsec) - late) / 1000;
    *bcn = (registers().frameBase + start / frameNs) << 24;
    return 0;
}

i32 pexo_sfn_set(u32 sfn)
{
    if (sfn > 0xFFF)
        return -EINVAL;
    u64 next = monotonicNs() / frameNs + 1;
    u64 shown = registers().frameBase + next;
    return setBase((shown & ~u64(0xFFF)) + sfn - next);
}

i32 pexo_sfn_set_bcn_at_frame(u64 n1)
{
    return setBase(n1 - (monotonicNs() / frameNs + 1));
}

i32 pexo_read_cpums_bcn(SPexoCpuMsBcn* record)
{
    if (!record)
        return -EINVAL;
    u64 now = monotonicNs();
    *record = {registers().frameBase + now / frameNs, u32(countsIn(now)), 0, now / 1000000};
    return 0;
}

namespace {
constexpr u32 ppsEvent = 14;
struct Channel {
    int timer;
    SPexoEvent last;
};
} // namespace

void* pexo_event_open(void)
{
    int timer = timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK);
    return timer < 0 ? nullptr : new Channel{timer, {}};
}

i32 pexo_event_enable_set(void* channel, u32 type)
{
    if (!channel)
        return -EINVAL;
    if (type != ppsEvent)
        return -EOPNOTSUPP;
    itimerspec everySecond{{1, 0}, {time(nullptr) + 1, 0}};
    return timerfd_settime(static_cast<Channel*>(channel)->timer, TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET,
                           &everySecond, nullptr)
               ? -errno
               : 0;
}

i32 pexo_event_fd_event_wait(void* channel, const SPexoTimeout* timeout)
{
    if (!channel || !timeout)
        return -EINVAL;
    auto* c = static_cast<Channel*>(channel);
    timespec patience{time_t(timeout->seconds), long(timeout->microseconds % 1000000 * 1000)};
    pollfd wait{c->timer, POLLIN, 0};
    int ready = ppoll(&wait, 1, &patience, nullptr);
    if (ready <= 0)
        return ready ? -errno : -ETIMEDOUT;
    u64 expirations = 0;
    if (read(c->timer, &expirations, sizeof expirations) < 0) {
        if (errno != ECANCELED)
            return -errno;
        // The clock was set. Start the event again, because the seconds now begin at other times.
        const i32 result = pexo_event_enable_set(channel, ppsEvent);
        return result ? result : pexo_event_fd_event_wait(channel, timeout);
    }
    c->last = {ppsEvent, c->last.count + u32(expirations), monotonicNs()};
    return 0;
}

i32 pexo_event_get_last(void* channel, SPexoEvent* event)
{
    if (!channel || !event)
        return -EINVAL;
    *event = static_cast<Channel*>(channel)->last;
    return 0;
}

i32 pexo_event_close(void* channel)
{
    if (!channel)
        return -EINVAL;
    close(static_cast<Channel*>(channel)->timer);
    delete static_cast<Channel*>(channel);
    return 0;
}
