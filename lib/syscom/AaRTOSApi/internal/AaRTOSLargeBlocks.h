// Who may take the last blocks of the message pool. An application that finds none is ended. The node ends
// with its daemon, which goes without a long message while 1/32 of the pool is free. So applications and
// input leave room to the daemon, in bytes and in blocks of 64 KiB, because free bytes may lie in small
// pieces between held messages:
//
//     leaves free    bytes                      blocks of 64 KiB
//     application    1/32 of the pool           2: one for input and one for the daemon
//     input          what its caller names      1, and 2 where an application lets it in
//     daemon         none                       none
//
// The second column does not limit messages that fit into a smaller free block.
#pragma once
#include "AaBase.h"

namespace AaRtos {
// Whether input of that many bytes may come in and leaves more than the reserve (bytes) free. True when there
// is no pool.
bool poolHasRoom(u64 reserve, u64 size);
bool poolHasFree(u64 bytes); // whether more than that is free, in pieces of any size
} // namespace AaRtos
