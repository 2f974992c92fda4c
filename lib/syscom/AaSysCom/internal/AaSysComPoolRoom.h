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

// What leaves for another node. All that is on its way to one, in queues of links and gateways or not yet
// acknowledged, may take as much of the pool as is still free above its half, and of that for large messages.
// So a node that takes nothing gets a quarter, others find room, and half stays with the node itself. One
// message may always go where none waits.
//
// Who sends more waits while that node takes any. One that has taken none for a tenth of a second, or only
// what had waited for seconds, costs nobody time: what exceeds its share is lost, on record. Threads that
// must not wait go on to the reserve while the node takes any.
//
// True: the message now counts for the node until somebody frees it, whoever that is (AaRTOSAccounts.h). So
// links and gateways may queue it as long as they like.
bool aaSysComMayLeave(void* message, TAaSysComNid node, TAaSysComCpid link);
// The same for any buffer, without a record. payload: of a large message, in its own pool.
bool aaSysComMayWait(void* buffer, TAaSysComNid node, u32 payload = 0);

// AaSysComReportCommError for a loss of which only the header is at hand: a copy would take room.
void aaSysComTellCommError(TAaSysComCpid reporter, u32 errorCode, const void* header);
