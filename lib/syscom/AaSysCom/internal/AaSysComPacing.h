// Who waits, and how long, where messages are made faster than they are read.
#pragma once
#include "AaSysCom.h"

// For calls that send on their caller's behalf, before they take a lock: an application that makes them
// faster than they are read waits a little while the pool is short. Those do not wait who would hold up the
// readers: the daemon's threads, and tag observers, which run under the tag lock. reader: an EU of this node.
// The caller then waits while that one does not keep up, and for room only where half of the reserve is used.
void aaSysComPaceCaller(TAaSysComSicad reader = 0);
// From that time on the calling thread waits a few milliseconds only. A supervised one would be ended when
// it has waited too long to show that it lives.
void aaSysComPaceUntil(u64 time);
// True when three times as long has passed: then it must not wait for a node that takes nothing either.
bool aaSysComIsVeryLate();

// How long the calling thread may wait for another node that takes nothing: 0 for one that others wait for.
constexpr u32 aaSysComMostPatienceMs = 100;
u32 aaSysComPatienceMs();

// False for an EU of this node that leaves hundreds of messages unread. Who would only tell it something
// keeps that back or leaves it out.
bool aaSysComKeepsUp(TAaSysComSicad receiver);
// The same for messages that may be long: false when those that it leaves unread and one more are, at that
// size, over a quarter of what is free in the pool. So some of it stays free, however many read nothing, and
// its last part is for those who leave little unread.
bool aaSysComKeepsUpWith(TAaSysComSicad receiver, u32 payloadSize);
