// Blocks for messages, on top of the zone.
//
// A released block goes home, to the shelf that the thread which allocated it shares with few others: onto a
// stack there (returned), without a lock. When a thread's shelf has no block of the size left (kept), it
// takes that stack over. So a stream of messages costs its two ends no lock in common, and unrelated threads
// do not meet at all; only what a thread needs beyond that comes from the zone, under shmIpcMutex. Messages
// of threads without a queue always do.
//
// Blocks on a shelf count as free, and go back into the zone when it has no room left (gatherPool). Some go
// back earlier, when much lies there and the zone would break up another of its largest blocks: each message
// that is kept pins the block that it was cut from, and soon no long one would fit.
//
// AaRTOSLargeBlocks.h says who may take the last blocks.
//
// They keep their allocation bit and the number of the process that released them, and begin with the guard
// of a free block. If that process dies before a block is on the stack, the clean-up finds it by these.
#pragma once
#include "Lists.h"

namespace AaRtos {

// The start of a new message: header and first bytes of the payload.
struct NewMessage {
    Message header{};
    u8 payload[16]{};
};
static_assert(sizeof(NewMessage) == 64);

void initShelf(Shelf& shelf);
// After a holder of its mutex died.
void repairShelf(Shelf& shelf);

// NULL when there is no room. Call it with no lock held.
Message* takeFromPool(const NewMessage& start);
// Takes a message that this process answers for and that begins with the guard of a free block.
void giveToPool(Message* message);

// All that lies on the shelves goes back into the zone. Needs that no lock is held.
void gatherPool();
// After a holder of shmIpcMutex died; false when the pool is damaged.
bool repairPool();

} // namespace AaRtos
