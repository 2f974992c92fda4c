// The shared memory of a node's processes: the management block with a slot for each thread that has a queue,
// the message buffers in the pool, and the ring of recent operations. All links are offsets in the pool.
//
// A process may be killed between any two stores. The others continue, because:
//   - All mutexes are robust and last as long as the node. A process that finds the holder dead repairs the
//     data: the pool's free lists from its allocation maps, a slot's two lists from their forward links.
//   - Each buffer names the process that is responsible for it: the one that allocated it, moves it between
//     two lists, or whose thread owns it. The next clean-up frees the buffers of dead processes.
//   - A single forward link adds a buffer to a list or removes it. The buffer's owner word changes before the
//     buffer leaves a list.
#pragma once
#include "AaRTOSAccounts.h"
#include "IPC.h"
#include "Zone.h"
#include <algorithm>
#include <atomic>
#include <cstddef>
#include <pthread.h>
#include <semaphore.h>

namespace AaRtos {

constexpr u32 slotCount = 2048; // slot 0 belongs to no thread
constexpr u32 inQueue = 0xFFFF; // the owner of a message in a receive queue, or between two lists
constexpr u32 noOffset = 0xFFFFFFFF;
constexpr u32 prefixGuard = 0x62697551; // "Quib"
constexpr u32 suffixGuard = 0x78657256; // "Vrex"
constexpr u16 cachedMessageId = 0x1569;
constexpr u32 cleanupMagic = 0x1234ABCD;
constexpr u32 maxCallbacks = 5;
constexpr u16 firstWarningLimit = 32;

// Identifies a process in one word, which a single store can change: its id, and the low bits of its start
// time, which distinguish it from a later process with the same id.
constexpr u32 processIdBits = 22;
constexpr u32 processWord(u32 id, u64 start)
{
    return u32(start) << processIdBits | id;
}

// A buffer: this header, the payload, and the suffix guard behind it.
struct Message {
    u32 prefix;
    u32 next; // in its list
    u32 previous;
    Word<u32> process; // the responsible one, as a processWord
    u64 queuedAt;      // ticks
    Word<u32> owner;   // slot, 0: a thread without a queue, or inQueue
    u32 sender;
    u32 addressee;
    u16 mask; // size of the block - 1
    // The shelf that the block returns to (see homeOf), plus shelfCount times the account that the message is
    // charged to.
    u16 home;
    u32 largePayload; // bytes that it has in the pool of large payloads; only while it is charged
    u32 size;         // of the payload
};
static_assert(sizeof(Message) == 48 && offsetof(Message, queuedAt) == 16 && offsetof(Message, mask) == 36);

constexpr u32 overhead = sizeof(Message) + 4; // for a payload of whole words
constexpr u32 maxBlock = 65536;

struct CleanupCallback {
    TIpcMsgCleanup callback;
    u32 magic;
    u32 reserved;
};
static_assert(sizeof(CleanupCallback) == 16);

// The part of a slot that senders write; see Inbox.h. It has its own cache line, so that sending does not
// slow down the receiver's access to its lists and mutex.
struct alignas(64) Inbox {
    std::atomic<u64> word;
    std::atomic<u32> sleep; // number of the receiver's current sleep; 0: awake, or already woken
    u32 sleeps;
};
static_assert(sizeof(Inbox) == 64);

// Released blocks, by size; see Pool.h.
constexpr u32 shelfCount = 64;
constexpr u16 homeOf(u32 rtosId) // 0 for a thread without a queue
{
    return rtosId == 0 ? 0 : u16(std::max(rtosId % shelfCount, 1u));
}
struct alignas(64) Shelf {
    pthread_mutex_t mutex;
    u32 mutexOwner; // EU id of its last holder
    struct {
        Word<u32> first;
        Word<u32> count;
        u32 looks; // allocations until `returned` is checked again
    } kept[orderCount];
    // Newest block in the low half, number of blocks in the high half.
    alignas(64) std::atomic<u64> returned[orderCount];
};
static_assert(sizeof(Shelf) == 320);

constexpr u32 accountCount = 0x10000 / shelfCount; // 0 means no account

struct SharedTables {
    Inbox inboxes[slotCount];
    Shelf shelves[shelfCount];
    Account accounts[accountCount];
};

struct Slot {
    Word<u32> euId; // 0: free
    Word<u32> eeId;
    u32 schedulingClass; // 0 real-time, 1 time-sharing, 7 other
    char euName[15];
    char eeName[15];
    u16 reserved1;
    Word<u32> process;  // eeId with its start time: a processWord
    u64 thread;         // pthread_t in its process
    Word<u32> threadId; // euId, or the thread that cleans up after it
    u32 priority;
    i32 nice;
    u32 moving;            // see Inbox.h
    pthread_mutex_t mutex; // guards the lists; never destroyed
    u32 mutexOwner;        // EU id of its last holder
    Word<u32> threadStart; // distinguishes the thread from a later one with the same id
    // A semaphore, because a killed process could leave a condition variable locked.
    sem_t wakeUp;
    u32 reserved2[4];
    u64 poolAddress; // in the creating process
    u32 queueHead;
    Word<u32> queueTail;
    u32 ownedHead;
    Word<u16> queueLength; // may wrap in a big pool
    Word<u16> ownedLength;
    Word<u16> queueWarningLimit;
    Word<u16> ownedWarningLimit;
    Word<u32> receiveState; // 0 none, 1 all, 2 selective, 3 all but some
    u32 cleanupFlag;
    u32 zombie; // its process stopped and left the slot to the clean-up
    CleanupCallback callbacks[maxCallbacks];
    u16 callbackCount;
    u16 removals; // messages that other threads took from the queue
    u16 reserved3[2];
};
#ifndef __aarch64__ // where mutexes are longer
static_assert(sizeof(Slot) == 296 && offsetof(Slot, thread) == 0x30 && offsetof(Slot, mutex) == 0x48);
static_assert(offsetof(Slot, wakeUp) == 0x78 && offsetof(Slot, queueHead) == 0xB0);
static_assert(offsetof(Slot, callbacks) == 0xD0 && offsetof(Slot, callbackCount) == 0x120);
#endif

struct ManagementBlock {
    pthread_mutex_t shmIpcMutex; // recursive
    u32 shmIpcMutexOwner;
    u32 pidNamespace; // of the daemon; 0 if unknown
    Slot eus[slotCount];
    u32 freeIds[8236 / 4];                 // AaGpuEuIdFifo of the free slots
    Word<i32> usage[slotCount];            // 0: open, -1: closed; changes under the slot's mutex
    std::atomic<u32> payloadsNeedCleaning; // 1: a process has cleanup functions
    Word<u64> notOwnedCount;               // messages of threads without a queue; guarded by shmIpcMutex
    u64 notOwnedBytes;
    pthread_mutex_t analyserMutex;
    u32 analyserMutexOwner;
    std::atomic<u32> logOverload;
    std::atomic<u32> historyNext;
    std::atomic<u32> historyCount;
    std::atomic<u32> historyState; // 0 undecided, 1 off, 2 on
    u32 pidMax;                    // EU ids are lower
    u64 poolPhysicalAddress;
};
#ifndef __aarch64__
static_assert(sizeof(ManagementBlock) == 622776 && offsetof(ManagementBlock, eus) == 0x30);
static_assert(offsetof(ManagementBlock, freeIds) == 0x94030 && offsetof(ManagementBlock, usage) == 0x9605C);
static_assert(offsetof(ManagementBlock, notOwnedCount) == 0x98060);
static_assert(offsetof(ManagementBlock, analyserMutex) == 0x98070);
static_assert(offsetof(ManagementBlock, historyNext) == 0x980A0);
#endif

struct HistoryRecord {
    u32 number;
    u32 operation;
    u64 ticks;
    u32 rtosId;
    u32 sender;
    u32 addressee;
    u32 owner;
    u32 messageId;
    u32 size;
    u16 mask;
    u16 reserved;
    u32 offset;
};
static_assert(sizeof(HistoryRecord) == 48);
constexpr u32 historyLength = 2048;

} // namespace AaRtos
