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
// the other form for what it gives up in the end. Each names the size of its message: a short one finds room
// also while the large blocks are held.
#pragma once
#include "AaSysCom.h"

// What it leaves to the node.
u64 aaSysComPoolReserve();
// Whether a message of that many bytes may come in. Only looks.
bool aaSysComPoolHasRoom(size_t size = 0);
// Looks until there is room, or for that long.
bool aaSysComPoolAwaitRoom(u32 milliseconds, size_t size = 0);

// False: the caller throws the message away. That is recorded as a drop of dropper (the door's CPID), with a
// warning at most every ten seconds in a process. message is where the SysCom header begins, NULL for input
// that has none; size is the whole message's. It prints: not under a lock that a print may need.
bool aaSysComPoolHasRoomFor(const void* message, size_t size, TAaSysComCpid dropper);

// The rule for messages that wait for other nodes, in queues of links and gateways or for an acknowledgement:
//
// - Each node has an account. A message is charged to it before it reaches a link, and whoever frees the
//   buffer returns the charge (AaRTOSAccounts.h). So links and gateways may queue as much as they like.
// - What waits for one node may take as much of the pool as is still free above its half: a node that takes
//   nothing gets a quarter, the next one an eighth. One message may always wait.
// - Beyond that share, senders wait as long as the node takes messages. If it has taken none for a quarter
//   of a second, or only messages that were two seconds old, the new message is given up, with a drop record.
// - Threads that must not wait may use the pool down to the reserve for a node that takes messages.
//
// False: give the message up. True: the buffer is now charged. payload: the bytes that a large message has in
// the pool of payloads, which is shared by the same rule.
bool aaSysComMayWait(void* buffer, TAaSysComNid node, u32 payload = 0);

// AaSysComReportCommError for a loss of which only the header is at hand: a copy would take room.
void aaSysComNotifyCommError(TAaSysComCpid reporter, u32 errorCode, const void* header);
