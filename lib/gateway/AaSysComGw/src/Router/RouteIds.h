// Route ids: the one released longest ago comes first, and when all are back they begin at 1 again.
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
    u32 highest_ = 0; // that was given out
};

} // namespace AaSysComGw
