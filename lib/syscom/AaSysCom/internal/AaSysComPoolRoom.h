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
// - Senders wait while more is queued for a node than it takes in an eighth of a second, or than its share of
//   the pool. The share is as much as is free beyond half of the pool: the first node that hangs gets a
//   quarter of the pool, the next one an eighth.
// - The last quarter of this queue is only for links, and for senders that have waited for an eighth of a
//   second. So the flood of one sender does not hold up the others.
// - Nobody waits for a node that has taken no message for three quarters of a second, or that takes fewer
//   than 64 in a second. Its messages may fill its share. Further ones are dropped and recorded.
//
// Threads that must not wait may use the pool down to the reserve, if the node takes 256 messages in a
// second. All messages on their way are counted (AaRTOSAccounts.h), so links and gateways need no limit for
// their queues.
//
// True: the buffer is now charged to the node. False: drop the message. payload: the size of a large
// message's payload object, or 0. The memory for these objects is shared by the same rule.
bool aaSysComMayWait(void* buffer, TAaSysComNid node, u32 payload = 0);
// For links that can make their peer wait: read no messages for this node while this is false, because the
// node's senders wait. Always true for the own node, and for one that takes fewer than 64 messages in a
// second. If messages for other nodes are in the same stream, they would wait, too, so this limit is then
// 256.
bool aaSysComMayPassOn(TAaSysComNid node, bool holdsUpOthers = true);

// Like AaSysComReportCommError, but needs only the header, which saves a copy in the pool.
void aaSysComNotifyCommError(TAaSysComCpid reporter, u32 errorCode, const void* header);
