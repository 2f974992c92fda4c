// The table of the transport's operations. The IPC functions call the transport through it.
#pragma once
#include "AaRTOSApi.h"

namespace aaIPC {

// The values are also indexes into proxyList in IPC.cpp, so a new mode takes the next number
// without a gap.
enum AaIPCMode : u32 { AaIPCMode_RTOS = 0 };

struct Proxy {
    // Defined in IPC.cpp, so only that file can use it in constant expressions.
    explicit constexpr Proxy(AaIPCMode mode);
    // Reads no configuration: the result is fixed, and IPC_InitCe uses it as an index without a
    // range check.
    static AaIPCMode getModeFromConfig() { return AaIPCMode_RTOS; }

    AaIPCMode mode;
    // decltype takes each pointer's type from the transport's declaration. If a signature changes
    // there, the member follows, and the forwarding call in IPC.cpp no longer compiles unless its
    // arguments still convert. An overload of such a function would make its decltype ambiguous.
    decltype(&RTOS_msgBufAlloc) msgBufAlloc;
    decltype(&RTOS_msgBufFree) msgBufFree;
    decltype(&RTOS_receive) receive;
    decltype(&RTOS_receiveWithTimeout) receiveWithTimeout;
    decltype(&RTOS_receiveFrom) receiveFrom;
    decltype(&RTOS_send) send;
    decltype(&RTOS_sendAndGrant) sendAndGrant;
    decltype(&RTOS_sender) sender;
    decltype(&RTOS_owner) owner;
    decltype(&RTOS_msgQueueLengthGet) msgQueueLengthGet;
    decltype(&RTOS_msgQueueOwnedLengthGet) msgQueueOwnedLengthGet;
    decltype(&RTOS_msgQueueingTimeGet) msgQueueingTimeGet;
    decltype(&RTOS_msgPoolUsageGet) msgPoolUsageGet;
    decltype(&RTOS_msgPoolMessagesGet) msgPoolMessagesGet;
    decltype(&RTOS_msgPoolTotalSizeGet) msgPoolTotalSizeGet;
    decltype(&RTOS_msgPoolFreeSizeGet) msgPoolFreeSizeGet;
    decltype(&RTOS_euQueryEeId) euQueryEeId;
    decltype(&RTOS_euCleanupFlagSet) euCleanupFlagSet;
    decltype(&RTOS_euCleanupFlagGet) euCleanupFlagGet;
    decltype(&RTOS_addressee) addressee;
    decltype(&RTOS_restore) restore;
    decltype(&RTOS_msgQueueCreate) msgQueueCreate;
    decltype(&RTOS_msgQueueDestroy) msgQueueDestroy;
    decltype(&RTOS_InitCe) InitCe;
    decltype(&RTOS_InitEe) InitEe;
    decltype(&RTOS_ExitCe) ExitCe;
    decltype(&RTOS_ExitEe) ExitEe;
    decltype(&RTOS_EUCleanupNotify) EUCleanupNotify;
    decltype(&RTOS_RegisterEECallbacks) RegisterEECallbacks;
    decltype(&RTOS_LateInit) LateInit;
    decltype(&RTOS_isMsgInPool) isMsgInPool;
    decltype(&RTOS_AddShellCommands) AddShellCommands;
    decltype(&RTOS_generateAaSysInfoReport) generateAaSysInfoReport;
    decltype(&RTOS_getRealMessageSize) getRealMessageSize;
    decltype(&RTOS_enableMsgCachingEu) enableMsgCachingEu;
    decltype(&RTOS_limitCachedMsgSizeEu) limitCachedMsgSizeEu;
    decltype(&RTOS_getMsgOffsetInPool) getMsgOffsetInPool;
    decltype(&RTOS_getInvalidOffsetInPool) getInvalidOffsetInPool;
    decltype(&RTOS_getMsgEeAddress) getMsgEeAddress;
};
// With 8-byte pointers, the mode takes 4 bytes and 4 of padding, and the operations take 39 * 8 =
// 312, together 320 = 40 * 8. Adding or removing an operation breaks the build here, a reminder to
// adapt the constructor too.
static_assert(sizeof(Proxy) == 40 * sizeof(void*)); // the mode and 39 operations

} // namespace aaIPC
