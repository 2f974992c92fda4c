// A node ends when its message pool is empty. What comes from outside, waits to go there or only tells of a
// peer's silence must not be able to do that: it leaves a reserve to the node itself, a quarter of the pool
// and at most 4 MiB.
//
// A door (link, gateway, test port, log receiver) asks before it allocates:
//
//     if (aaSysComPoolHasRoomFor(bytes, size, EXAMPLE_CPID))
//         message = aaSysComAdmitCopy(bytes, size, EXAMPLE_CPID);
//
// One that can make its peer wait (a stream) stops reading while aaSysComPoolHasRoom() is false, and calls
// the other form for what it gives up in the end.
#pragma once
#include "AaSysCom.h"

// Only looks.
bool aaSysComPoolHasRoom();
// Looks until there is room, or for that long.
bool aaSysComPoolAwaitRoom(u32 milliseconds);
// For calls that send on their caller's behalf, before they take a lock: an application that makes them
// faster than they are read waits a little while the pool is short. Those do not wait who would hold up the
// readers: the daemon's threads, and tag observers, which run under the tag lock. reader: an EU of this node.
// The caller then waits while that one does not keep up, and for room only where half of the reserve is used.
void aaSysComPaceCaller(TAaSysComSicad reader = 0);
// The same for who sends this message to another node, when the link there is behind. It begins earlier,
// which leaves the living peers some room while others are flooded.
void aaSysComPaceSender(TAaSysComCpid link, const void* message);
// From that time on the calling thread waits a few milliseconds only. A supervised one would be ended when
// it has waited too long to show that it lives.
void aaSysComPaceUntil(u64 time);
// True when three times as long has passed: then it must not wait for a node that takes nothing either.
bool aaSysComIsVeryLate();

// False: the caller throws the message away. That is recorded as a drop of dropper (the door's CPID), with a
// warning at most every ten seconds in a process. message is where the SysCom header begins, and size how
// many bytes lie there; NULL and 0 for input that has none. It prints: not under a lock that a print may
// need.
bool aaSysComPoolHasRoomFor(const void* message, size_t size, TAaSysComCpid dropper);

// What waits for one peer in its sender's hands may take as much of the pool as is left to everybody else,
// the reserve not counted: a peer that takes nothing gets half, two get a third each, and the others always
// find room. Once the sender has given up messages that the peer did not take, the peer is silent until it
// takes one, and has to leave three quarters of the pool free, but for a few messages. The sender adds up
// what its queue for the peer takes, and asks before one more has to wait there:
//
//     if (!aaSysComMayWaitFor({peer.waiting, peer.isSilent}, message, size, EXAMPLE_CPID))
//         return; // given up
//     peer.waiting += aaSysComPoolBytes(message);
//
// The first only looks, for who records and tells the loss itself; the other one does as
// aaSysComPoolHasRoomFor.
//
// Who floods a peer that takes all of it soon is paced instead (aaSysComPaceSender), and that begins when an
// eighth of the pool is left above the reserve. Senders are paced for each link, not for each peer. So a peer
// may go beyond that point only as long as it takes soon, and slow ones together have to stay below it, or
// they would hold up everybody who uses the link. That is why these tell other figures than their bytes:
//
// - TCP and SCTP (OutgoingQueue): 0 while a peer takes what it is sent within a quarter of a second. What
//   waits longer than half a second is given up, so a slow peer soon is a silent one.
// - UDPCP (Backlog::mayGrow), which keeps messages until they are acknowledged: a sixteenth of the pool at
//   most while a peer takes them within a second, and a quarter more than its bytes when it is slower. Those
//   that have yet to take one count together: they may be many that are switched off.
// - Large messages (Peer::mayWait): an eighth of their pool at most for the first second, in which a healthy
//   peer takes nearly all of it.
//
// The link over UNIX sockets tells its bytes: at the limit it waits for the peer, which paces the senders.
struct AaSysComBacklog {
    u64 bytes;
    bool isSilent = false;
    // Large messages have a pool of their own, where a silent peer has to leave half. What those that wait
    // take of it, and the new one:
    u64 payloads = 0, payload = 0;
};
bool aaSysComMayWait(const AaSysComBacklog& backlog);
bool aaSysComMayWaitFor(const AaSysComBacklog& backlog, const void* message, size_t size,
                        TAaSysComCpid dropper);
u32 aaSysComPoolBytes(const void* message); // what its buffer takes

// AaSysComReportCommError for a loss of which only the header is at hand: a copy would take room.
void aaSysComTellCommError(TAaSysComCpid reporter, u32 errorCode, const void* header);

// False for an EU of this node that leaves hundreds of messages unread. Who would only tell it something
// keeps that back or leaves it out.
bool aaSysComKeepsUp(TAaSysComSicad receiver);
// The same for messages that may be long: false when those that it leaves unread and one more are, at that
// size, over a quarter of what is free in the pool. So some of it stays free, however many read nothing, and
// its last part is for those who leave little unread.
bool aaSysComKeepsUpWith(TAaSysComSicad receiver, u32 payloadSize);
