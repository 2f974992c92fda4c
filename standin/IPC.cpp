// Until the message transport comes: no messages.
#include "IPC.h"

__attribute__((weak)) void IPC_InitCe() {}
__attribute__((weak)) void IPC_InitEe(const char* eeName) {}
__attribute__((weak)) void IPC_LateInit(i32 ignored) {}
__attribute__((weak)) void IPC_ExitEe() {}
__attribute__((weak)) void IPC_ExitCe() {}
__attribute__((weak)) i32 IPC_AddShellCommands() { return 0; }
__attribute__((weak)) u32 IPC_msgQueueCreate(const TIpcMsgCleanup* cleanups, u32 count) { return 0; }
__attribute__((weak)) void IPC_msgQueueDestroy() {}
__attribute__((weak)) void IPC_EUCleanupNotify() {}
__attribute__((weak)) void IPC_euCleanupFlagSet(u32 flag) {}
__attribute__((weak)) u32 IPC_euCleanupFlagGet() { return 0; }
__attribute__((weak)) u32 IPC_euQueryEeId(u32 euId) { return 0; }
__attribute__((weak)) void*IPC_msgBufAlloc(u32 size, u16 messageId, i32 cleanMode) { return 0; }
__attribute__((weak)) void IPC_msgBufFree(void** message) {}
__attribute__((weak)) u32 IPC_getRealMessageSize(const void* message) { return 0; }
__attribute__((weak)) void IPC_RegisterEECallbacks(const TIpcMsgCleanup* cleanups, u32 count) {}
__attribute__((weak)) void IPC_enableMsgCachingEu(u32 limit) {}
__attribute__((weak)) void IPC_limitCachedMsgSize(u32 limit) {}
__attribute__((weak)) void IPC_send(void** message, u32 addressee) {}
__attribute__((weak)) void IPC_sendAndGrant(void** message, void** granted, u32 addressee) {}
__attribute__((weak)) void*IPC_receive(u32* size) { return 0; }
__attribute__((weak)) void*IPC_receiveSelective(const u16* filter, u32* size) { return 0; }
__attribute__((weak)) void*IPC_receiveWithTimeout(u32 timeout, u32* size) { return 0; }
__attribute__((weak)) void*IPC_receiveSelectiveWithTimeout(u32 timeout, const u16* filter, u32* size) { return 0; }
__attribute__((weak)) void*IPC_receiveFrom(u32 euId, u32* size) { return 0; }
__attribute__((weak)) void IPC_restore(void* message) {}
__attribute__((weak)) u32 IPC_sender(const void* message) { return 0; }
__attribute__((weak)) u32 IPC_owner(const void* message) { return 0; }
__attribute__((weak)) u32 IPC_addressee(const void* message) { return 0; }
__attribute__((weak)) u32 IPC_msgQueueLengthGet(u32 euId) { return 0; }
__attribute__((weak)) u32 IPC_msgQueueOwnedLengthGet(u32 euId) { return 0; }
__attribute__((weak)) u64 IPC_msgQueueingTimeGet(const void* message) { return 0; }
__attribute__((weak)) u32 IPC_msgPoolUsageGet() { return 0; }
__attribute__((weak)) i32 IPC_msgPoolTotalSizeGet() { return 0; }
__attribute__((weak)) i32 IPC_msgPoolFreeSizeGet() { return 0; }
__attribute__((weak)) i32 IPC_msgPoolMessagesGet(SIpcMsgInfo* messages, u32 capacity) { return 0; }
__attribute__((weak)) u32 IPC_generateAaSysInfoReport(const char* fileName, u32 entries) { return 0; }
__attribute__((weak)) u32 IPC_isMsgInPool(const void* address) { return 0; }
__attribute__((weak)) u32 IPC_getMsgOffsetInPool(const void* message) { return 0; }
__attribute__((weak)) u32 IPC_getInvalidOffsetInPool() { return 0; }
__attribute__((weak)) void*IPC_getMsgEeAddress(u32 offset) { return 0; }
