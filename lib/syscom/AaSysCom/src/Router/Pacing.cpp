#include "AaSysComPacing.h"
#include "AaClock.h"
#include "AaConfigTagLock.h"
#include "AaStartupMode.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "AaSysComRoutes.h"
#include "IPC.h"

namespace {

constinit thread_local u64 hurriesFrom = UINT64_MAX, calmSince = 0;

bool hurries()
{
    return aaNow() >= hurriesFrom;
}

// A thread in a hurry still waits a little: its messages could empty the pool.
u32 patienceMs()
{
    return hurries() ? 5 : aaSysComMostPatienceMs;
}

bool mayBePaced()
{
    const SAaSemReMutex* const tagLock = AaConfigTagDBMutex;
    const bool isObserver =
        tagLock && u32(__atomic_load_n(&tagLock->ownerEu, __ATOMIC_RELAXED)) == AaProEuCurrent();
    return !isObserver && AaStartupGetStartupMode() != EAaStartupMode_Ce;
}

// What waits for such a thread waits as well, and two of them may send over each other's link.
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
    return mayBePaced() && !servesALink() ? patienceMs() : 0;
}

void aaSysComPaceCaller(TAaSysComSicad reader)
{
    // Many callers at once would use up the last of the pool, which ends them.
    const auto isNearlyEmpty = [] {
        return !aaSysComPoolHasRoom() && u64(IPC_msgPoolFreeSizeGet()) < aaSysComPoolReserve() / 2;
    };
    const auto mustWait = [=] {
        return reader ? !aaSysComKeepsUp(reader) || isNearlyEmpty() : !aaSysComPoolHasRoom();
    };
    if (mustWait() && mayBePaced())
        for (u32 ms = patienceMs(); ms != 0 && mustWait(); --ms)
            usleep(1000);
}

void aaSysComPaceUntil(u64 time)
{
    hurriesFrom = time;
    calmSince = aaNow();
}

// After an interval and a half: who shows once in each that it lives is in time, and must lose nothing that
// it sends to a busy node.
bool aaSysComIsVeryLate()
{
    return hurries() && aaNow() + 2 * calmSince > 3 * hurriesFrom;
}

bool aaSysComKeepsUp(TAaSysComSicad receiver)
{
    constexpr u32 mostUnread = 500, mostWhileShort = 10; // the daemon itself needs the last of the pool
    return unreadBy(receiver) < (aaSysComPoolHasRoom() ? mostUnread : mostWhileShort);
}

bool aaSysComKeepsUpWith(TAaSysComSicad receiver, u32 payloadSize)
{
    constexpr u32 mostUnread = 0x8000; // beyond, the count may start again
    const u32 unread = unreadBy(receiver), block = std::bit_ceil(std::min(payloadSize, 0xFF00u) + 255);
    if (block <= 512 && aaSysComKeepsUp(receiver)) // hundreds of those take little
        return true;
    const i32 total = IPC_msgPoolTotalSizeGet(), free = IPC_msgPoolFreeSizeGet();
    const u64 bytes = (u64(unread) + 1) * block;
    const bool reads = unread == 0 || bytes <= u64(total) / 256;
    const i32 room = reads ? free : std::max(free - total / 8 * 3, 0); // the last part is for those
    return total < 0 || (unread < mostUnread && (bytes <= u64(room) / 4 || total - free < total / 8));
}
