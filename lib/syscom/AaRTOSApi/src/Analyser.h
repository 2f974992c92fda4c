// The usage of the message pool: the threads with the most bytes in it, and the most frequent and biggest
// message ids.
#pragma once
#include "AaBase.h"
#include <vector>

namespace AaRtos {

constexpr u32 maxEntries = 256;

struct PoolAnalysis {
    struct Thread {
        u32 euId, eeId;
        u64 queued, queuedBytes; // blocks, not payloads
        u64 owned, ownedBytes;
        u64 total() const { return queuedBytes + ownedBytes; }
    };
    struct Common {
        u16 id;
        u32 count;
        u32 receiver, receiverCount; // EU ids
        u32 sender, senderCount;
    };
    struct Biggest {
        u16 id;
        u32 realSize, userSize;
    };
    // All lists begin with the biggest entry and have at most the requested length.
    std::vector<Thread> threads;
    std::vector<Common> common;
    std::vector<Biggest> biggest;
    u32 differentIds = 0;
};

// Locks one slot at a time, so the figures of different threads are from different moments. Throws
// std::bad_alloc.
PoolAnalysis rtos_get_msgpool_info(u32 entries);

void rtos_poolPrintInfo(u32 entries, u32 mode, u32 severity); // 0 log, 1 shell
void RTOS_poolPrintEu(u32 euId);

} // namespace AaRtos
