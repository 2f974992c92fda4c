/*
 * Keeps a reserve of the message pool free by refusing messages that would use it up. Callers
 * either test once, wait for room with a time limit, or let aaSysComPoolHasRoomFor record and
 * report the refusal.
 */
#include "AaSysComPoolRoom.h"
#include "AaRTOSLargeBlocks.h"
#include "AaRarely.h"
#include "IPC.h"
#include "Print.h"
#include "RefusedHeader.h"
#include <unistd.h>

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
    // A pool of 8 MiB keeps 2 MiB back, one of 64 MiB only 4 MiB.
    return u64(std::min(IPC_msgPoolTotalSizeGet() / 4, largest));
}

bool aaSysComPoolHasRoom(size_t size)
{
    return AaRtos::poolHasRoom(aaSysComPoolReserve(), size);
}

bool aaSysComPoolAwaitRoom(u32 milliseconds, size_t size)
{
    // Room is tested before the time, so 0 still tests once, and 5 sleeps up to five times.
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
