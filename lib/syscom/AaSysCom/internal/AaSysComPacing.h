// How long a thread waits for others, and what a reader gets that leaves its messages unread.
#pragma once
#include "AaSysCom.h"

// A thread waits up to a tenth of a second for a node or a reader that takes nothing. A supervised thread
// waits less and less the longer it has not shown that it lives, and not at all after one and a half of its
// intervals: two missed ones would end it. Threads that others wait for never wait: the daemon's, those that
// serve a link, and tag observers, which run under the tag lock. This is what the calling thread may wait
// now.
constexpr u32 aaSysComMostPatienceMs = 100;
u32 aaSysComPatienceMs();
// True when only its lateness forbids it.
bool aaSysComIsLate();
// The calling thread has shown that it lives. 0: it is not supervised.
void aaSysComShownAlive(u64 interval);

// False for an EU of this node that leaves too much unread: then what it is to be told is kept back or left
// out. Unread messages may take a sixteenth of the pool, and less the less of it is free: a quarter of that
// when half is free, a sixteenth of that when a quarter is. So readers that are stuck cannot fill the pool
// together. An EU that has read everything gets the next message.
bool aaSysComKeepsUp(TAaSysComSicad receiver, u32 payloadSize = 256);
// For calls that send on their caller's behalf, before they take a lock: waits while the EU that reads what
// they send does not keep up. So applications that call faster than it reads leave room in the pool.
void aaSysComPaceCaller(TAaSysComSicad reader);
