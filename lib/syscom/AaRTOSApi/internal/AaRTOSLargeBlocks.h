// The reserves of the message pool. An application ends if it gets no buffer. The whole node ends if its
// daemon gets none while less than 1/32 of the pool is free. So applications and input from other nodes leave
// memory to the daemon. A part of it is in blocks of 64 KiB, because free bytes may be in small pieces:
//
//     must leave free    bytes                          blocks of 64 KiB
//     application        1/32 of the pool               2: one for input and one for the daemon
//     input              the reserve that is passed     1, or 2 in an application
//     daemon             none                           none
//
// The blocks don't matter for a message that fits into a smaller free piece.
#pragma once
#include "AaBase.h"

namespace AaRtos {
// True if there is room for an input message of size bytes, and more than reserve bytes are free. Always true
// without a pool.
bool poolHasRoom(u64 reserve, u64 size);
bool poolHasFree(u64 bytes); // more than this is free, in pieces of any size
} // namespace AaRtos
