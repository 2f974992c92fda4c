#include "AaSysComPoolRoom.h"
#include "AaConfigTagLock.h"
#include "AaRTOSAccounts.h"
#include "AaRTOSLargeBlocks.h"
#include "AaRarely.h"
#include "AaStartupMode.h"
#include "AaSysComLarge.h"
#include "AaSysComRoutes.h"
#include "IPC.h"
#include "Print.h"
#include "RefusedHeader.h"

namespace {

void warnOfShortPool(TAaSysComCpid dropper)
{
    static constinit AaRarely refused;
    if (const u32 count = refused.count())
        print.wrn(
            "Message pool is short (%d of %d bytes free): %u message(s) refused, the last by CPID 0x%04x",
            IPC_msgPoolFreeSizeGet(), IPC_msgPoolTotalSizeGet(), count, dropper);
}

u64 reserve()
{
    constexpr i32 largest = 4 << 20;
    return u64(std::min(IPC_msgPoolTotalSizeGet() / 4, largest));
}

// Whether that much is free above the reserve.
bool hasRoom(u64 bytes)
{
    const i32 total = IPC_msgPoolTotalSizeGet();
    const u64 least = reserve() + bytes;
    // Of the large blocks one is for what the caller lets in, and one stays for the node.
    return total < 0 || (least < u64(total) && AaRtos::poolHasRoom(u32(least)));
}

constinit thread_local u64 hurriesFrom = UINT64_MAX, calmSince = 0;

bool hurries()
{
    return aaNow() >= hurriesFrom;
}

// A thread in a hurry still waits a little: its messages could empty the pool.
u32 patienceMs()
{
    return hurries() ? 5 : 100;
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

bool aaSysComPoolHasRoom()
{
    return hasRoom(0);
}

bool aaSysComPoolAwaitRoom(u32 milliseconds)
{
    for (; !aaSysComPoolHasRoom(); usleep(1000))
        if (milliseconds-- == 0)
            return false;
    return true;
}

void aaSysComPaceCaller(TAaSysComSicad reader)
{
    // Many callers at once would use up the last of the pool, which ends them.
    const auto isNearlyEmpty = [] {
        return !aaSysComPoolHasRoom() && u64(IPC_msgPoolFreeSizeGet()) < reserve() / 2;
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

bool aaSysComPoolHasRoomFor(const void* message, size_t size, TAaSysComCpid dropper)
{
    if (aaSysComPoolHasRoom()) [[likely]]
        return true;
    RefusedHeader(message, size).record(dropper, AaSysComDrop::PoolShort);
    warnOfShortPool(dropper);
    return false;
}

namespace {

// Whether what is on its way to a node leaves as much to all others, above that part of the pool. One may
// always go where none waits.
bool isWithinShare(const AaRtos::Account& node, u64 above, u32 payload)
{
    const i32 waiting = node.bytes;
    if (waiting <= 0)
        return true;
    if (!AaRtos::poolHasFree(above + u64(waiting)))
        return false;
    const SAaSysComInfo* info = aaSysComInfo();
    return !payload || aaSysComFlags.largePoolNoLimit ||
           info->largePoolSize / 2 + (u64(std::max(i32(node.chunks), 0)) << 16) <=
               u64(__atomic_load_n(&info->largePoolFree, __ATOMIC_RELAXED)) + payload;
}

// Who cannot wait, or not for long, goes on to the reserve while the node takes any.
bool awaitShare(const AaRtos::Account& node, u64 half, u32 payload)
{
    using AaRtos::Account;
    const AaCancelGuard cancel; // a send ends no thread
    const bool mayWait = mayBePaced() && !servesALink();
    for (const u64 end = aaNow() + aaSecond;; usleep(100)) {
        const bool takes = node.state == Account::Takes && node.tookWithin(100 * aaMillisecond);
        if (isWithinShare(node, takes && (!mayWait || hurries()) ? reserve() : half, payload))
            return true;
        if (!mayWait || node.state == Account::Behind || !node.tookWithin(patienceMs() * aaMillisecond) ||
            aaNow() > end)
            return false;
    }
}

} // namespace

bool aaSysComMayWait(void* buffer, TAaSysComNid node, u32 payload)
{
    const u64 half = u64(std::max(IPC_msgPoolTotalSizeGet(), 0)) / 2;
    const AaRtos::Account& account = AaRtos::accountOf(node);
    if (!AaRtos::isCharged(buffer) && !isWithinShare(account, half, payload) &&
        !awaitShare(account, half, payload)) [[unlikely]]
        return false;
    AaRtos::charge(buffer, node, payload);
    return true;
}

bool aaSysComMayLeave(void* message, TAaSysComNid node, TAaSysComCpid link)
{
    static constinit AaRarely givenUp;
    const u32 size = aaMsg::isLarge(message) ? aaSysComLargePayloadSize(message) : 0;
    if (aaSysComMayWait(message, node, size > aaSysComLargeMaxInline ? size : 0)) [[likely]]
        return true;
    const RefusedHeader header(message, aaSysComHeaderSize);
    header.record(link, AaSysComDrop::PoolShort);
    if (const u32 count = givenUp.count())
        print.wrn("Too much waits for one peer: %u message(s) given up, the last by CPID 0x%04x for 0x%08x",
                  count, link, aaMsg::receiver(header.bytes));
    return false;
}
