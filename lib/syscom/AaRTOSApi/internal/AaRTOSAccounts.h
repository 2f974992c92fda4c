// How much of the pools is on its way to each other node: in queues of links and gateways, or not yet
// acknowledged. A buffer remembers the account that it was charged to. Whoever frees it gives the charge
// back, also the clean-up after a killed process; one that dies in the middle of that leaves the account too
// low.
#pragma once
#include "AaClock.h"
#include <atomic>

namespace AaRtos {

struct Account {
    std::atomic<i32> bytes;                 // of the message pool
    std::atomic<i16> chunks;                // of the pool for large messages, 64 KiB each
    enum State : u8 { New, Takes, Behind }; // the last: the latest was given up, or had waited for seconds
    std::atomic<State> state;
    std::atomic<u64> since; // when the node took the last message, or was sent the first; by aaNow

    void take(bool isSoon = true)
    {
        since = aaNow();
        state = isSoon ? Takes : Behind;
    }
    bool tookWithin(u64 time) const { return aaNow() < since + time; }
};
static_assert(sizeof(Account) == 16);

Account& accountOf(u16 node); // nodes whose ids end in the same 12 bits share one

bool isCharged(const void* message);
void charge(void* message, u16 node, u32 payload); // in the sender's hands. payload: of a large message
// The node did not take it. Ignores what is no charged message, whatever lies there.
void giveUp(const void* message);

} // namespace AaRtos
