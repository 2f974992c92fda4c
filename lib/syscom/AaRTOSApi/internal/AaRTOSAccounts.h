// The amount of data on its way to each other node: in queues of links and gateways, or not acknowledged.
//
// The sender's thread charges a message to its node's account before the message reaches a link. Freeing the
// buffer returns the charge, also when a killed process's buffers are freed. A process that is killed while
// it charges or frees may leave the account one message too low, never too high.
#pragma once
#include "AaClock.h"
#include <algorithm>
#include <atomic>

namespace AaRtos {

struct alignas(64) Account {
    std::atomic<u32> owner;    // the node id and a bit that is always set; 0: free
    std::atomic<i32> messages; // on their way
    std::atomic<i32> bytes;    // of the message pool
    std::atomic<i32> payloads; // bytes in the pool of large payloads
    std::atomic<float> pace;   // about the load that the node takes in a quarter of a second
    std::atomic<bool> takes;   // the last message that left the account was delivered
    std::atomic<u64> since;    // the last delivery, or the beginning of the present backlog

    // The number of messages, but a long one counts as up to nine.
    static float loadOf(i32 messages, i32 bytes) { return float(messages) + float(bytes) / 8192; }
    float load() const { return loadOf(messages, bytes); }
    bool isSlow(u32 perSecond = 64) const { return pace < float(perSecond / 4); }

    void take(i32 size = 0)
    {
        constexpr i64 quarter = aaSecond / 4;
        const u64 now = aaNow();
        const i64 pause = std::clamp<i64>(i64(now - since), 0, quarter / 2);
        pace = pace - pace * float(pause) / quarter + loadOf(1, size);
        since = now;
        takes = true;
    }
    void giveUp() { takes = false; }
    bool tookWithin(u64 time) const
    {
        const u64 now = aaNow(); // first, because this thread may be interrupted here
        return now < since + time;
    }
};

Account& accountOf(u16 node);
Account* findAccount(u16 node); // NULL: the node has none

// Only for messages that the caller owns.
bool isChargedTo(const void* message, const Account& account);
void charge(void* message, Account& account, u32 largePayload = 0); // bytes in the pool of large payloads
// Returns the charge, if any, of a message that stays on this node or now goes to a different one.
void uncharge(void* message);
// Like uncharge, but for a message that will not reach its node. Does nothing if there is no message at this
// address.
void giveUp(const void* message);

} // namespace AaRtos
