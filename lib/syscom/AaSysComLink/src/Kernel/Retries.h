// How often a message is tried again while its receiver has no room: 100 times, 10 ms apart. A node that
// stayed full for so long may hang, and who sends it more must not hang with it: until it takes a message
// again, its messages get one try each.
#pragma once
#include "AaBase.h"
#include <chrono>
#include <set>
#include <thread>

namespace AaSysComLink {

class Retries {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr u32 most = 100;

    u32 of(u16 nid) const { return stuck_.contains(nid) ? 0 : most; }
    void gaveUp(u16 nid) { stuck_.insert(nid); }
    void sent(u16 nid)
    {
        if (!stuck_.empty()) [[unlikely]]
            stuck_.erase(nid);
    }
    // A try may itself have waited for room.
    static void pause(Clock::time_point lastTry)
    {
        std::this_thread::sleep_until(lastTry + std::chrono::milliseconds(10));
    }

private:
    std::set<u16> stuck_;
};

} // namespace AaSysComLink
