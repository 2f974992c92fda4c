// The message transport within a node. Other services use it through IPC.h, which describes these functions.
// A message is identified by the address of its payload, an EU by its Linux thread id.
#pragma once
#include "AaBase.h"
#include "AaGuards.h"
#include "IPC.h"

// Life cycle.
void RTOS_InitCe();
void RTOS_InitEe(const char* eeName);
void RTOS_InitRad();
void RTOS_LateInit();
void RTOS_ExitEe();
void RTOS_ExitCe();

// Threads and their queues.
u32 RTOS_msgQueueCreate(const TIpcMsgCleanup* cleanups, u32 count);
void RTOS_msgQueueDestroy();
void RTOS_EUCleanupNotify();
void RTOS_euCleanupFlagSet(u32 flag);
u32 RTOS_euCleanupFlagGet();
u32 RTOS_euQueryEeId(u32 euId);
u32 RTOS_IsEuIdValid(u32 euId);
i32 RTOS_euPrioGet(u32 rtosId);
const char* RTOS_euSchedPolicyGet(u32 rtosId);
const char* RTOS_euStateGet(u32 euId);
i32 RTOS_msgPoolMessagesGet(SIpcMsgInfo* messages, u32 capacity);

// Frees the slots and messages of ended threads and processes, or with all = 0 only the slots that were
// marked when this process stopped, with their unread messages. Returns the number of released slots.
namespace AaRtos {
u32 rtos_cleanup_zombie_eus(u32 all);
bool rtos_ee_left_remains(); // a process ended and left queues or messages

// Like RTOS_euQueryEeId, but returns 0 without a warning if the thread has ended.
u32 processOfEu(u32 euId);

// Returns true only if the thread with this start time still runs. Much faster than aaThreadStartTime, but
// false proves nothing.
bool surelyRuns(u32 euId, u32 startTime);

// Call this before destroying the queue of a thread that goes on: the thread keeps the messages that it owns.
void keepMessagesWithoutQueue();

// False if this thread cannot receive messages: it has no queue, or the process stops.
bool canReceive();

// This process begins to stop. From now on, messages that an ending thread owns stay until the process has
// ended.
void stopFollows();

// The calling thread stops this process and then calls exit(). From now on, calls that would end another
// thread, or fail in the main thread, wait for the exit instead.
void exitFollows();
bool isExitNear();

// Ends the calling thread because its process stops. This unwinds C++, which aborts in a destructor, in a
// noexcept function or after a catch (...) that does not rethrow. While isThreadEnding(), the handler of
// SIGABRT ends only the thread.
[[noreturn]] void endThread();
bool isThreadEnding(); // also true for a thread that was cancelled by the stop

// For destructors: during its lifetime, calls fail instead of ending the thread because of a cancellation or
// because the process stops.
class ThreadStays {
public:
    ThreadStays();
    ~ThreadStays();

private:
    AaCancelGuard cancel_;
};
} // namespace AaRtos

// Buffers.
void* RTOS_msgBufAlloc(u32 size, u16 messageId, i32 cleanMode);
bool rtos_isInterrupted(); // true in a signal handler that must not use messages now
void RTOS_msgBufFree(void** message);
void* rtos_dup_message(const void* message);
u32 RTOS_getRealMessageSize(const void* message);
void RTOS_RegisterEECallbacks(const TIpcMsgCleanup* cleanups, u32 count);
void RTOS_enableMsgCachingEu(u32 limit);
void RTOS_limitCachedMsgSizeEu(u32 limit);

// Sending and receiving.
void RTOS_send(void** message, u32 addressee);
void RTOS_sendWithSender(void** message, u32 sender, u32 addressee);
void RTOS_sendAndGrant(void** message, void** granted, u32 addressee);
void* RTOS_receive(const u16* filter, u32* size);
void* RTOS_receiveWithTimeout(u32 timeout, const u16* filter, u32* size);
void* RTOS_receiveFrom(u32 euId, const u16* filter, u32* size);
void RTOS_restore(void* message);
u32 RTOS_sender(const void* message);
u32 RTOS_owner(const void* message);
u32 RTOS_addressee(const void* message);
u32 RTOS_msgQueueLengthGet(u32 euId);
u32 RTOS_msgQueueOwnedLengthGet(u32 euId);
u64 RTOS_msgQueueingTimeGet(const void* message);

// The pool.
u32 RTOS_msgPoolUsageGet();
i32 RTOS_msgPoolTotalSizeGet();
i32 RTOS_msgPoolFreeSizeGet();
const void* RTOS_ipcMsgPoolStartAddressGet();
const void* RTOS_ipcMsgPoolEndAddressGet();
u32 RTOS_isMsgInPool(const void* address);
u32 RTOS_getMsgOffsetInPool(const void* message);
u32 RTOS_getInvalidOffsetInPool();
void* RTOS_getMsgEeAddress(u32 offset);

// Diagnostics.
i32 RTOS_AddShellCommands();
i32 RTOS_ShellMsgPoolInfoCommand(i32 argc, char** argv);
i32 RTOS_ShellMsgHistoryCommand(i32 argc, char** argv);
i32 RTOS_ShellEuInfoCommand(i32 argc, char** argv);
u32 RTOS_generateAaSysInfoReport(const char* fileName, u32 entries);
