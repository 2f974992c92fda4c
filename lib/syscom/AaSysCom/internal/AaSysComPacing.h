// How long a thread waits for others, and what a reader gets that leaves its messages unread.
#pragma once
#include "AaSysCom.h"

// How long the calling thread may wait for a node or a reader that takes nothing: a quarter of a second.
// UDPCP needs a tenth to send a lost datagram again, and its peer takes nothing else until then. A supervised
// thread waits less the more of its interval has passed, and not at all when it is over: so its next ping is
// in time, however much it sends. Threads that others wait for never wait: the daemon's, those that serve a
// link, and tag observers, which run under the tag lock.
constexpr u32 aaSysComMostPatienceMs = 250;
u32 aaSysComPatienceMs();
// True when a supervised thread has let its interval pass.
bool aaSysComIsLate();
// The calling thread must ping its supervision within this many nanoseconds. 0: it is not supervised.
void aaSysComSetPingDue(u64 nanoseconds);

// False for an EU of this node that leaves too much unread. The caller then keeps back or leaves out what it
// would send. Unread messages may take a sixteenth of the pool, and less when less of it is free: a quarter
// of that when half is free, a sixteenth of that when a quarter is. So readers that are stuck cannot fill the
// pool together. Each unread message counts as long as the next one, but while less than a sixteenth of the
// pool is in use, the unread ones cannot be too much. An EU that has read everything gets the next message.
bool aaSysComKeepsUp(TAaSysComSicad receiver, u32 payloadSize = 256);
// For calls that send on their caller's behalf, before they take a lock: waits while the EU that reads what
// they send does not keep up. So applications that call faster than it reads leave room in the pool.
void aaSysComPaceCaller(TAaSysComSicad reader);
