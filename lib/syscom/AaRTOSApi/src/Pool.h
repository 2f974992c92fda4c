// Blocks for messages, on top of the zone (Zone.h).
//
// A released block returns to the shelf of the thread that allocated it. Few threads share a shelf. The block
// is pushed onto a stack there (`returned`), without a lock. When a thread's shelf has no block of the needed
// size left (`kept`), the thread takes over this stack. So the two ends of a stream of messages share no
// lock, and unrelated threads don't disturb each other. Only additional blocks come from the zone, under
// shmIpcMutex. Threads without a queue always use the zone.
//
// Blocks on a shelf count as free. They go back into the zone when it has no room left (gatherPool). Some go
// back earlier, if many blocks are on shelves and the zone would have to split one of its largest blocks:
// each block on a shelf prevents the larger block that it is a part of from becoming whole again, and soon no
// long message would fit.
//
// AaRTOSLargeBlocks.h says which processes may take the last blocks.
//
// A block on a shelf keeps its allocation bit and the number of the process that released it, and begins with
// the guard of a free block. If this process dies before the block is on the stack, the clean-up finds the
// block by these.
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
// Call this after a holder of the shelf's mutex has died.
void repairShelf(Shelf& shelf);

// Returns NULL if there is no room. Call it without a lock.
Message* takeFromPool(const NewMessage& start);
// Releases a carried message that begins with the guard of a free block.
void giveToPool(Message* message);

// Moves all blocks from the shelves into the zone. Call it without a lock.
void gatherPool();
// Call this after a holder of shmIpcMutex has died. Returns false if the pool is damaged.
bool repairPool();

} // namespace AaRtos
