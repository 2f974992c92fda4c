// The operations of the in-node message transport. The rest of the system calls them through IPC.h, where
// they are described; messages are named by their payload address, EU ids are Linux thread ids.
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

// Frees slots and messages whose thread or process is gone; all = 0: only those that this process's own stop
// has marked. The number of slots that became free.
namespace AaRtos {
u32 rtos_cleanup_zombie_eus(u32 all);
bool rtos_ee_left_remains(); // a process with queues ended without a word

// RTOS_euQueryEeId for who expects that the thread may have ended: 0 then, without a warning.
u32 processOfEu(u32 euId);

// Before a queue ends that its thread outlives: the messages in the thread's hands stay there.
void keepMessagesWithoutQueue();

// False when no receive call of this thread will ever bring a message: it has no queue, or the process stops.
bool canReceive();

// The calling thread stops the process and then ends it. From now on a call that would end its thread, or
// fail in the first one, waits for that instead.
void exitFollows();
bool isExitNear();

// Ends the calling thread because its process stops. This unwinds C++, which calls std::terminate in a
// destructor or a noexcept function, and aborts after a catch (...) that does not rethrow. Their handlers end
// only the thread while isThreadEnding().
[[noreturn]] void endThread();
bool isThreadEnding(); // also one that the stop has cancelled

// For destructors: in its scope no call ends the thread, neither by cancellation nor because the process
// stops. Such a call fails instead.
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
bool rtos_isInterrupted(); // in a signal handler: it must not use messages now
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
