#include "AaSysComPoolRoom.h"
#include "AaRTOSAccounts.h"
#include "AaRTOSLargeBlocks.h"
#include "AaRarely.h"
#include "AaSysComLarge.h"
#include "AaSysComPacing.h"
#include "IPC.h"
#include "Print.h"
#include "RefusedHeader.h"

namespace {

void warnOfShortPool(TAaSysComCpid dropper, size_t size)
{
    static constinit AaRarely refused;
    if (const u32 count = refused.count())
        print.wrn("Message pool is short (%d of %d bytes free): %u message(s) refused, the last by CPID "
                  "0x%04x with %zu bytes",
                  IPC_msgPoolFreeSizeGet(), IPC_msgPoolTotalSizeGet(), count, dropper, size);
}

} // namespace

u64 aaSysComPoolReserve()
{
    constexpr i32 largest = 4 << 20;
    return u64(std::min(IPC_msgPoolTotalSizeGet() / 4, largest));
}

bool aaSysComPoolHasRoom(size_t size)
{
    return AaRtos::poolHasRoom(aaSysComPoolReserve(), size);
}

bool aaSysComPoolAwaitRoom(u32 milliseconds, size_t size)
{
    for (; !aaSysComPoolHasRoom(size); usleep(1000))
        if (milliseconds-- == 0)
            return false;
    return true;
}

bool aaSysComPoolHasRoomFor(const void* message, size_t size, TAaSysComCpid dropper)
{
    if (aaSysComPoolHasRoom(size)) [[likely]]
        return true;
    RefusedHeader(message, size).record(dropper, AaSysComDrop::PoolShort);
    warnOfShortPool(dropper, size);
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
    for (const u64 end = aaNow() + aaSecond;; usleep(100)) {
        const u32 patience = aaSysComPatienceMs();
        const bool takes = node.state == Account::Takes && node.tookWithin(100 * aaMillisecond);
        if (isWithinShare(node, takes && patience < aaSysComMostPatienceMs ? aaSysComPoolReserve() : half,
                          payload))
            return true;
        if (!patience || node.state == Account::Behind || !node.tookWithin(patience * aaMillisecond) ||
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
