/*
 * Limits how fast a thread may send, by comparing the free pool memory with what the receiver has
 * not read yet. aaSysComPaceCaller sleeps in steps of a millisecond until aaSysComKeepsUp is true
 * or the patience is used up. The patience depends on a deadline that each thread sets for itself
 * with aaSysComSetPingDue.
 */
#include "AaSysComPacing.h"
#include "AaClock.h"
#include "AaConfigTagLock.h"
#include "AaRTOSLargeBlocks.h"
#include "AaStartupMode.h"
#include "AaSysComInternal.h"
#include "AaSysComRoutes.h"
#include "IPC.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <unistd.h>

namespace {

constinit thread_local u64 waitsUntil = UINT64_MAX;

u64 timeLeft()
{
    // The minimum keeps the subtraction from wrapping once the deadline has passed. Without a
    // deadline, the time left is practically endless.
    return waitsUntil - std::min(waitsUntil, aaNow());
}

bool isTagObserver()
{
    const SAaSemReMutex* const tagLock = AaConfigTagDBMutex;
    return tagLock && u32(__atomic_load_n(&tagLock->ownerEu, __ATOMIC_RELAXED)) == AaProEuCurrent();
}

bool servesALink()
{
    return AaSysComApplyToAllLinks(
        [](const SAaSysComLinkRecord* link, void*) -> u32 {
            return aaSysComCpidOwner(link->cpid) == AaProEuCurrent();
        },
        nullptr);
}

u32 unreadBy(TAaSysComSicad receiver)
{
    const u32 owner = aaSysComOwnerHere(receiver).value_or(0);
    const u32 unread = owner ? IPC_msgQueueLengthGet(owner) : 0;
    return unread == UINT32_MAX ? 0 : unread; // no queue
}

} // namespace

u32 aaSysComPatienceMs()
{
    constexpr u64 part = 20; // of the time left, so that many waiting messages cannot use it up
    if (AaStartupGetStartupMode() == EAaStartupMode_Ce || isTagObserver() || servesALink())
        return 0;
    // With 400 ms left, one message may wait 20 ms, unless the general limit is lower.
    return u32(std::min<u64>(timeLeft() / part / aaMillisecond, aaSysComMostPatienceMs));
}

bool aaSysComIsLate()
{
    return timeLeft() == 0;
}

void aaSysComSetPingDue(u64 interval)
{
    waitsUntil = interval ? aaNow() + interval : UINT64_MAX;
}

bool aaSysComKeepsUp(TAaSysComSicad receiver, u32 payloadSize, std::optional<i32> free)
{
    // An estimate per message, rounded up to a power of two: a payload of 100 bytes gives 355, so
    // 512.
    const u64 next = std::bit_ceil(std::min(payloadSize, 0xFF00u) + 255), unread = unreadBy(receiver) * next;
    const u64 total = u64(std::max(IPC_msgPoolTotalSizeGet(), 0));
    // The same as free * free / total / 16 >= unread, but without adding up the free memory.
    const u64 share = 4 * next + u64(4 * std::sqrt(double(unread) * double(total)));
    // The share can exceed the whole pool, so 15/16 of the pool is the most that is asked for.
    const u64 needed = std::min(share, total - total / 16);
    return free ? u64(*free) > needed : AaRtos::poolHasFree(needed);
}

void aaSysComPaceCaller(TAaSysComSicad reader)
{
    for (u32 ms = 0; !aaSysComKeepsUp(reader) && ms < aaSysComPatienceMs(); ++ms)
        usleep(1000);
}
