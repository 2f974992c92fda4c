// Limits how long a thread waits for slow receivers, and how many unread messages a receiver may have.
#pragma once
#include "AaSysCom.h"
#include <optional>

// How long the calling thread may wait for an EU that takes no messages, or for a node with a long queue: at
// most a quarter of a second. Some large messages may wait longer (AaSysComPoolRoom.h). A supervised thread
// waits less the more of its interval has passed, so that its next ping is in time however much it sends.
// Threads on which others depend never wait: the daemon's threads, threads that serve a link, and tag
// observers, which run with the tag lock held.
constexpr u32 aaSysComMostPatienceMs = 250;
u32 aaSysComPatienceMs();
// True if the calling thread is supervised and its interval is over.
bool aaSysComIsLate();
// The calling thread must ping its supervision within this many nanoseconds. 0: it is not supervised.
void aaSysComSetPingDue(u64 nanoseconds);

// False if an EU of this node has too many unread messages. The caller then delays or omits its next message,
// which has payloadSize bytes. Unread messages may take a sixteenth of an empty pool, a 64th of a pool that
// is half free, and a 256th if a quarter is free, so that several stuck EUs cannot fill the pool together.
// Each unread message is counted with the size of the next one. While less than a sixteenth of the pool is in
// use, the result is always true. An EU that has read everything gets the next message. A caller that asks
// for many EUs passes the free bytes of the pool, because adding them up takes most of the time.
bool aaSysComKeepsUp(TAaSysComSicad receiver, u32 payloadSize = 256, std::optional<i32> free = {});
// Waits while reader has too many unread messages. Functions that send to a service call this before they
// take a lock. So applications that call them too fast cannot fill the pool.
void aaSysComPaceCaller(TAaSysComSicad reader);
