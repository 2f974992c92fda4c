// How much is on its way to each other node: in queues of links and gateways, or not yet acknowledged.
//
// A message is charged to its node's account in the sender's thread, before it reaches a link. The buffer
// remembers the account, and whoever frees it returns the charge, also the clean-up after a killed process. A
// process that is killed while it charges or frees may leave the account one message too low, never too high.
#pragma once
#include "AaClock.h"
#include <atomic>

namespace AaRtos {

struct alignas(64) Account {
    std::atomic<u32> owner;    // the node, behind a bit that is always set; 0: free
    std::atomic<i32> bytes;    // of the message pool
    std::atomic<i32> payloads; // bytes of the pool that has the payloads of large messages
    std::atomic<bool> takes;   // the node took the last message that left the account
    std::atomic<u64> since;    // when it last took one, or began to have some waiting

    void take()
    {
        since = aaNow();
        takes = true;
    }
    void giveUp() { takes = false; }
    bool tookWithin(u64 time) const
    {
        const u64 now = aaNow(); // first: this thread may stand still meanwhile
        return now < since + time;
    }
};

Account& accountOf(u16 node);

// For messages that belong to the caller.
bool isChargedTo(const void* message, const Account& account);
void charge(void* message, Account& account, u32 largePayload = 0); // bytes in the pool of large payloads
// Returns the charge, if there is one, of a message that stays here or goes to another node.
void uncharge(void* message);
// The same for a message that will not reach its node. Ignores what is no message, whatever lies there.
void giveUp(const void* message);

} // namespace AaRtos
