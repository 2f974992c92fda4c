/*
 * Takes route ids from a queue of released ones and, while that is empty, from a counter that
 * stops at 0xFEFFFFFE.
 */
#include "RouteIds.h"
#include "Print.h"

namespace AaSysComGw {

u32 CNMapGwRouteIDAllocator::reserveID()
{
    constexpr u32 lastId = 0xFEFFFFFE; // higher ids belong to the kernel gateway
    if (!released_.empty()) {
        const u32 id = released_.front();
        released_.pop_front();
        return id;
    }
    if (highest_ < lastId)
        return ++highest_;
    print.err(
        "CNMapGwRouteIDAllocator: Route IDs are exhausted, cannot reserve a new one before old ones are "
        "released");
    return 0;
}

bool CNMapGwRouteIDAllocator::releaseID(u32 id)
{
    if (id == 0 || id > highest_) {
        print.wrn("CNMapGwRouteIDAllocator::releaseID: Tried to release un-reserved ID%d", int(id));
        return false;
    }
    print.in(__func__).dbg("Route ID%d released", int(id));
    released_.push_back(id);
    // With highest_ at 3 and releases of 2, 3 and 1, the third empties the queue, so the next id
    // is 1 and not 2.
    if (released_.size() == highest_)
        resetIdPool();
    return true;
}

void CNMapGwRouteIDAllocator::resetIdPool()
{
    released_.clear();
    highest_ = 0;
}

} // namespace AaSysComGw
