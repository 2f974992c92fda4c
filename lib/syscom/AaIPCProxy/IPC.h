/* Messages between the threads (EUs) of one node, of any process, without a copy.

   A message's handle is the address of its payload. The message is in the node's shared pool, and sending it
   only changes its owner. Another process has the same buffer at another address, but with the same offset in
   the pool. An EU id is a Linux thread id. A thread needs a queue (IPC_msgQueueCreate) to receive messages,
   but not to allocate, send and free them.

   Every process calls IPC_InitEe before all other functions. The CE calls IPC_InitCe before that. */
#ifndef IPC_H
#define IPC_H

#include "AaBase.h"

/* Releases what a payload refers to, if its message is freed without having been consumed. */
typedef void (*TIpcMsgCleanup)(void* message);

/* One message waiting in the calling thread's queue. */
typedef struct SIpcMsgInfo {
    u16 messageId;
    u16 size; /* low 16 bits of the payload size */
    u32 reserved;
    u64 queueingTime; /* microseconds */
} SIpcMsgInfo;

/* Start and stop of the transport: the CE creates the shared objects, every process maps them. */
AA_API void IPC_InitCe(void);
AA_API void IPC_InitEe(const char* eeName);
AA_API void IPC_LateInit(i32 ignored AA_DEFAULT(0)); /* once the configuration service is up */
AA_API void IPC_ExitEe(void);
AA_API void IPC_ExitCe(void);
AA_API i32 IPC_AddShellCommands(void);

/* The calling thread's queue. Creating a second one ends the process. The cleanup functions, at most 5, run
   for each message that is freed with the queue. Creating returns 1, or 0 on failure. */
AA_API u32 IPC_msgQueueCreate(const TIpcMsgCleanup* cleanups, u32 count);
AA_API void IPC_msgQueueDestroy(void);
AA_API void IPC_EUCleanupNotify(void); /* the calling thread is about to end */
AA_API void IPC_euCleanupFlagSet(u32 flag);
AA_API u32 IPC_euCleanupFlagGet(void);
AA_API u32 IPC_euQueryEeId(u32 euId); /* the process of a thread that has a queue, or 0 */

/* Buffers. The result is NULL if the payload is larger than 65484 bytes. An exhausted pool ends the process;
   if R&D parameter 0x10078 is set, the result is NULL instead. cleanMode 1 clears the whole payload,
   otherwise only its first 16 bytes are cleared. Bytes 2 and 3 then contain the message id (big-endian). */
AA_API void* IPC_msgBufAlloc(u32 size, u16 messageId, i32 cleanMode);
AA_API void IPC_msgBufFree(void** message);
AA_API u32 IPC_getRealMessageSize(const void* message);
/* At most 16 cleanup functions of this process. They run for messages that could not be delivered or that
   ended processes have left. */
AA_API void IPC_RegisterEECallbacks(const TIpcMsgCleanup* cleanups, u32 count);
/* Keeps one freed buffer of at most limit bytes for the calling thread's next allocation; 0 switches it off.
 */
AA_API void IPC_enableMsgCachingEu(u32 limit);
AA_API void IPC_limitCachedMsgSize(u32 limit);

/* Sending clears the handle: the message now belongs to the addressee, or was freed because there is none.
   The handle stays if the process stops, or if the message no longer belonged to its owner. */
AA_API void IPC_send(void** message, u32 addressee);
/* Also gives the granted message to the addressee, without passing it through the queue. Both messages must
   have the same owner. */
AA_API void IPC_sendAndGrant(void** message, void** granted, u32 addressee);

/* Receiving. The result is NULL if no message came in time, or if the process stops; otherwise, size is the
   payload size. A filter is an array of u16: a signed count n, then |n| message ids. n > 0 selects the listed
   ids, n < 0 all others, 0 every message. Time-outs are in milliseconds; 0 does not wait. */
AA_API void* IPC_receive(u32* size);
AA_API void* IPC_receiveSelective(const u16* filter, u32* size);
AA_API void* IPC_receiveWithTimeout(u32 timeout, u32* size);
AA_API void* IPC_receiveSelectiveWithTimeout(u32 timeout, const u16* filter, u32* size);
AA_API void* IPC_receiveFrom(u32 euId, u32* size); /* from that thread's queue, without waiting */
/* The caller takes over a message that another thread of its process owns. */
AA_API void IPC_restore(void* message);

/* The ids of the EUs that sent, own and will receive a message, or 0. */
AA_API u32 IPC_sender(const void* message);
AA_API u32 IPC_owner(const void* message);
AA_API u32 IPC_addressee(const void* message);

/* How many messages wait for a thread, and how many it owns. 0xFFFFFFFF: invalid EU id. */
AA_API u32 IPC_msgQueueLengthGet(u32 euId);
AA_API u32 IPC_msgQueueOwnedLengthGet(u32 euId);
AA_API u64 IPC_msgQueueingTimeGet(const void* message); /* ticks since it was queued */

/* The pool: usage in percent, sizes in bytes (-1 before the start). */
AA_API u32 IPC_msgPoolUsageGet(void);
AA_API i32 IPC_msgPoolTotalSizeGet(void);
AA_API i32 IPC_msgPoolFreeSizeGet(void);
AA_API i32 IPC_msgPoolMessagesGet(SIpcMsgInfo* messages, u32 capacity); /* the caller's queue; -1 on error */
/* Writes a report about the pool's users to a volume path. Returns 1 on success. */
AA_API u32 IPC_generateAaSysInfoReport(const char* fileName, u32 entries);

/* Offsets in the pool, the same in every process. */
AA_API u32 IPC_isMsgInPool(const void* address);
AA_API u32 IPC_getMsgOffsetInPool(const void* message);
AA_API u32 IPC_getInvalidOffsetInPool(void);
AA_API void* IPC_getMsgEeAddress(u32 offset);

#endif
