// Blocks for messages, on top of the zone.
//
// A block is released without a lock: it goes onto a stack (returned) that counts as free memory. Who
// allocates, under shmIpcMutex, now and then takes the whole stack over (reusable) and hands its blocks out
// again when the size fits; others go back into the zone. So a stream of messages from one process to another
// costs the two no common lock.
//
// A block on either list keeps its allocation bit and the number of the process that released it, and begins
// with the guard of a free block. If its process dies before the block is on the stack, the clean-up finds it
// by these.
#pragma once
#include "Lists.h"

namespace AaRtos {

// The start of a new message: header and first bytes of the payload.
struct NewMessage {
    Message header{};
    u8 payload[16]{};
};
static_assert(sizeof(NewMessage) == 64);

void initPool(); // by the CE, before the zone is laid out
// Needs shmIpcMutex. NULL when the pool has no room.
Message* takeFromPool(const NewMessage& start);
// Takes a message that this process answers for and that begins with the guard of a free block.
void giveToPool(Message* message);

// All that is free goes back into the zone. Needs shmIpcMutex.
void gatherPool();
// The same after a holder of shmIpcMutex died; false when the pool is damaged.
bool repairPool();

} // namespace AaRtos
