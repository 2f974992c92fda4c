// The amount of data on its way to each other node: in queues of links and gateways, or not acknowledged.
//
// The sender's thread charges a message to its node's account before the message reaches a link. Freeing the
// buffer returns the charge, also when a killed process's buffers are freed. A process that is killed while
// it charges or frees may leave the account one message too low, never too high.
#pragma once
#include "AaClock.h"
#include <atomic>

namespace AaRtos {

struct alignas(64) Account {
    std::atomic<u32> owner;       // the node id and a bit that is always set; 0: free
    std::atomic<i32> messages;    // on their way
    std::atomic<i32> bytes;       // of the message pool
    std::atomic<i32> payloads;    // bytes in the pool of large payloads
    std::atomic<bool> takes;      // the last message that left the account was delivered, or the node is back
    std::atomic<bool> isBack;     // the node was heard after a loss or a pause, and has taken nothing since
    std::atomic<bool> isHeard;    // a gateway has received a message from the node since listen()
    std::atomic<bool> isDetoured; // the daemon sends through a link's EU, because the node's socket was full
    std::atomic<u64> since;       // the last delivery or return, or the beginning of the present backlog

    // The number of messages, but a long one counts as up to 17.
    i32 load() const { return messages + bytes / 4096; }
    void take()
    {
        since = aaNow();
        takes = true;
        isBack = false;
    }
    void giveUp() { takes = false; }
    // Call before a request. After that, "isHeard" shows whether the node has been up since.
    void listen() { isHeard = false; }
    // The node has sent a message. If the last one to it was lost, or if it has taken none for a while, it
    // may be back, so senders wait for it again. They do so only once until it takes a message: a node that
    // takes nothing may still send, and the sender's address may be forged.
    void hear()
    {
        if (isHeard && (takes || isBack)) [[likely]]
            return;
        isHeard = true;
        const bool isServed = takes && (messages <= 0 || tookWithin(aaSecond / 2));
        if (isServed || isBack.exchange(true))
            return;
        since = aaNow();
        takes = true;
    }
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
