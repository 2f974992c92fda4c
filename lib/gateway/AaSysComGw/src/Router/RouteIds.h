// Assigns the route id that was released longest ago. When all are released, ids start at 1 again.
#pragma once
#include "AaBase.h"
#include <deque>

namespace AaSysComGw {

class CNMapGwRouteIDAllocator {
public:
    u32 reserveID(); // 0: none is left
    bool releaseID(u32 id);
    void resetIdPool();

private:
    std::deque<u32> released_;
    u32 highest_ = 0; // of those that were assigned
};

} // namespace AaSysComGw
