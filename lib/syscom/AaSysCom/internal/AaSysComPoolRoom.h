// A node ends when its message pool is exhausted. So messages from other nodes, messages that wait for other
// nodes, and reports about silent peers must leave a reserve to the node itself: a quarter of the pool, at
// most 4 MiB.
//
// Links, gateways, the test port and the log receiver check this before they allocate:
//
//     if (aaSysComPoolHasRoomFor(bytes, size, EXAMPLE_CPID))
//         message = aaSysComAdmitCopy(bytes, size, EXAMPLE_CPID);
//
// If the peer can wait, as on a stream, stop reading while aaSysComPoolHasRoom() is false, and call
// aaSysComPoolHasRoomFor() only for a message that you give up in the end. Always pass the size of the
// message: a short one finds room even if all large blocks are in use.
#pragma once
#include "AaSysCom.h"
#include <functional>

// The size of the reserve.
u64 aaSysComPoolReserve();
// True if a message of this size may enter. Records nothing.
bool aaSysComPoolHasRoom(size_t size = 0);
// Waits until there is room, but at most this long.
bool aaSysComPoolAwaitRoom(u32 milliseconds, size_t size = 0);

// False: discard the message. Its drop is recorded with dropper, the caller's CPID, and a warning is printed
// at most every ten seconds. message points to the SysCom header, or is NULL without one; size is that of the
// whole message. Don't hold a lock that a print may need.
bool aaSysComPoolHasRoomFor(const void* message, size_t size, TAaSysComCpid dropper);

// The rule for messages that wait for other nodes, in queues of links and gateways or for an acknowledgement:
//
// - A thread waits while 256 messages are queued for the node, but at most a quarter of a second. A long
//   message counts as up to 17. Nobody waits for a node that hangs: it has taken no message for three
//   quarters of a second. This time begins again when a gateway hears from a node that was away.
// - The threads of the daemon's services never wait. Their messages do, in the daemon's memory, up to 16 MiB.
// - Other threads that never wait, such as those of gateways, may queue up to 4096.
// - A node that hangs may use as much of the pool as is free beyond half of it: the first one a quarter, the
//   next one an eighth. Other nodes may use as much as stays free beyond the reserve, and twice as much for
//   threads that have waited. So links and gateways can still read messages for other nodes, and nobody waits
//   because of them.
//
// Further messages are dropped and recorded. So links and gateways need no limit for their queues.
// AaRTOSAccounts.h counts the messages.
//
// True: the buffer is now charged to the node. False: drop the message. payload: the size of a large
// message's payload, or 0. Large messages wait in their gateway until the node answers:
//
// - If the payload fits into the message pool, a thread waits up to three quarters of a second, and the
//   node's messages leave one and a half times the reserve to others.
// - If not, a thread waits as long as the node takes something every quarter of a second. After that, up to
//   seven eighths of the memory for payload objects may be in use.
bool aaSysComMayWait(void* buffer, TAaSysComNid node, u32 payload = 0);
// For a link whose socket brings messages for only one node: while this is false, leave them there, so that
// their senders wait. Always true for the own node. The limit is twice as high as for threads that wait,
// because those would otherwise take every free place before the link.
bool aaSysComMayPassOn(TAaSysComNid node);

// Like aaSysComMayWait(), but false if threads have to wait for the node now. Always true if a link has given
// the node up: then aaSysComMayWait() decides. A message that has waited only needs room in the pool.
bool aaSysComTakesNow(void* buffer, TAaSysComNid node, bool hasWaited = false);
// Returns true if the message, of a daemon's service, is kept and sent later, or if it must be dropped. Then
// it still exists.
bool aaSysComSendsLater(void** message, TAaSysComNid node);
u64 aaSysComSendWaiting(); // only for the keeper; returns the time until the next call

// Like AaSysComReportCommError, but needs only the header, which saves a copy in the pool.
void aaSysComNotifyCommError(TAaSysComCpid reporter, u32 errorCode, const void* header);
// Calls send, which sends a message to the node. Returns false if send does, or if the link finds at once
// that the node is gone. Only the board's sockets can.
bool aaSysComReaches(TAaSysComNid node, const std::function<bool()>& send);
