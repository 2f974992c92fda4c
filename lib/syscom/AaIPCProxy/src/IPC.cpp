/*
 * Forwards the public C functions to the message transport through a table of function pointers.
 * The pointer to the table is set before any code runs, and IPC_InitCe selects it again by mode
 * before it starts the transport. Arguments and results pass through unchanged, except that
 * IPC_LateInit drops its argument and the receive functions without a filter supply one that
 * accepts every message. Nothing is checked or locked on this level, so the rules in IPC.h are
 * kept by the transport.
 */
#include "IPC.h"

#include "Proxy.h"
#include <cassert>

namespace aaIPC {

// Fills the table with the same RTOS functions whatever mode is passed, so another mode needs its
// own set of pointers. Being constexpr, it lets the table be built at compile time. Keep the
// initialisers in the order of the members, because C++ initialises them in that order anyway.
constexpr Proxy::Proxy(AaIPCMode wanted)
    : mode(wanted), msgBufAlloc(RTOS_msgBufAlloc), msgBufFree(RTOS_msgBufFree), receive(RTOS_receive),
      receiveWithTimeout(RTOS_receiveWithTimeout), receiveFrom(RTOS_receiveFrom), send(RTOS_send),
      sendAndGrant(RTOS_sendAndGrant), sender(RTOS_sender), owner(RTOS_owner),
      msgQueueLengthGet(RTOS_msgQueueLengthGet), msgQueueOwnedLengthGet(RTOS_msgQueueOwnedLengthGet),
      msgQueueingTimeGet(RTOS_msgQueueingTimeGet), msgPoolUsageGet(RTOS_msgPoolUsageGet),
      msgPoolMessagesGet(RTOS_msgPoolMessagesGet), msgPoolTotalSizeGet(RTOS_msgPoolTotalSizeGet),
      msgPoolFreeSizeGet(RTOS_msgPoolFreeSizeGet), euQueryEeId(RTOS_euQueryEeId),
      euCleanupFlagSet(RTOS_euCleanupFlagSet), euCleanupFlagGet(RTOS_euCleanupFlagGet),
      addressee(RTOS_addressee), restore(RTOS_restore), msgQueueCreate(RTOS_msgQueueCreate),
      msgQueueDestroy(RTOS_msgQueueDestroy), InitCe(RTOS_InitCe), InitEe(RTOS_InitEe), ExitCe(RTOS_ExitCe),
      ExitEe(RTOS_ExitEe), EUCleanupNotify(RTOS_EUCleanupNotify),
      RegisterEECallbacks(RTOS_RegisterEECallbacks), LateInit(RTOS_LateInit), isMsgInPool(RTOS_isMsgInPool),
      AddShellCommands(RTOS_AddShellCommands), generateAaSysInfoReport(RTOS_generateAaSysInfoReport),
      getRealMessageSize(RTOS_getRealMessageSize), enableMsgCachingEu(RTOS_enableMsgCachingEu),
      limitCachedMsgSizeEu(RTOS_limitCachedMsgSizeEu), getMsgOffsetInPool(RTOS_getMsgOffsetInPool),
      getInvalidOffsetInPool(RTOS_getInvalidOffsetInPool), getMsgEeAddress(RTOS_getMsgEeAddress)
{
    // The table is built in a constant expression, so an entry with any other mode fails to
    // compile here. With NDEBUG, the check disappears.
    assert(AaIPCMode_RTOS == mode);
}

namespace {

// The mode's value is the index, so the entry for mode n must be at position n. constinit
// guarantees that the table and the pointer below are ready before dynamic initialisation, so
// constructors of global objects can already call IPC functions.
constinit const Proxy proxyList[] = {Proxy(AaIPCMode_RTOS)};
// Always set, because functions may be called before the start. The transport handles such calls.
constinit const Proxy* proxy = &proxyList[AaIPCMode_RTOS];
// A filter whose count is 0 accepts every message id, and no ids need to follow it.
constexpr u16 allMask[] = {0};

} // namespace

} // namespace aaIPC

using namespace aaIPC;

void IPC_InitCe(void)
{
    // Must come before the call below, which already goes through the selected entry. The pointer
    // is neither atomic nor locked, so select it before other threads use IPC. A process that
    // calls only IPC_InitEe keeps the initial entry.
    proxy = &proxyList[Proxy::getModeFromConfig()];
    proxy->InitCe();
}
void IPC_InitEe(const char* eeName)
{
    proxy->InitEe(eeName);
}
// The argument has no effect, as the transport's function takes none.
void IPC_LateInit(i32)
{
    proxy->LateInit();
}
void IPC_ExitEe(void)
{
    proxy->ExitEe();
}
void IPC_ExitCe(void)
{
    proxy->ExitCe();
}
i32 IPC_AddShellCommands(void)
{
    return proxy->AddShellCommands();
}

u32 IPC_msgQueueCreate(const TIpcMsgCleanup* cleanups, u32 count)
{
    return proxy->msgQueueCreate(cleanups, count);
}
void IPC_msgQueueDestroy(void)
{
    proxy->msgQueueDestroy();
}
void IPC_EUCleanupNotify(void)
{
    proxy->EUCleanupNotify();
}
void IPC_euCleanupFlagSet(u32 flag)
{
    proxy->euCleanupFlagSet(flag);
}
u32 IPC_euCleanupFlagGet(void)
{
    return proxy->euCleanupFlagGet();
}
u32 IPC_euQueryEeId(u32 euId)
{
    return proxy->euQueryEeId(euId);
}

void* IPC_msgBufAlloc(u32 size, u16 messageId, i32 cleanMode)
{
    return proxy->msgBufAlloc(size, messageId, cleanMode);
}
void IPC_msgBufFree(void** message)
{
    proxy->msgBufFree(message);
}
u32 IPC_getRealMessageSize(const void* message)
{
    return proxy->getRealMessageSize(message);
}
void IPC_RegisterEECallbacks(const TIpcMsgCleanup* cleanups, u32 count)
{
    proxy->RegisterEECallbacks(cleanups, count);
}
void IPC_enableMsgCachingEu(u32 limit)
{
    proxy->enableMsgCachingEu(limit);
}
void IPC_limitCachedMsgSize(u32 limit)
{
    proxy->limitCachedMsgSizeEu(limit);
}

void IPC_send(void** message, u32 addressee)
{
    // The handle goes on by its address, so that the transport can clear it in the caller's
    // variable.
    proxy->send(message, addressee);
}
void IPC_sendAndGrant(void** message, void** granted, u32 addressee)
{
    proxy->sendAndGrant(message, granted, addressee);
}

void* IPC_receive(u32* size)
{
    return proxy->receive(allMask, size);
}
void* IPC_receiveSelective(const u16* filter, u32* size)
{
    return proxy->receive(filter, size);
}
void* IPC_receiveWithTimeout(u32 timeout, u32* size)
{
    return proxy->receiveWithTimeout(timeout, allMask, size);
}
void* IPC_receiveSelectiveWithTimeout(u32 timeout, const u16* filter, u32* size)
{
    return proxy->receiveWithTimeout(timeout, filter, size);
}
void* IPC_receiveFrom(u32 euId, u32* size)
{
    // There is no public variant with a filter, although the transport's operation accepts one.
    return proxy->receiveFrom(euId, allMask, size);
}
void IPC_restore(void* message)
{
    proxy->restore(message);
}

u32 IPC_sender(const void* message)
{
    return proxy->sender(message);
}
u32 IPC_owner(const void* message)
{
    return proxy->owner(message);
}
u32 IPC_addressee(const void* message)
{
    return proxy->addressee(message);
}

u32 IPC_msgQueueLengthGet(u32 euId)
{
    return proxy->msgQueueLengthGet(euId);
}
u32 IPC_msgQueueOwnedLengthGet(u32 euId)
{
    return proxy->msgQueueOwnedLengthGet(euId);
}
u64 IPC_msgQueueingTimeGet(const void* message)
{
    return proxy->msgQueueingTimeGet(message);
}

u32 IPC_msgPoolUsageGet(void)
{
    return proxy->msgPoolUsageGet();
}
i32 IPC_msgPoolTotalSizeGet(void)
{
    return proxy->msgPoolTotalSizeGet();
}
i32 IPC_msgPoolFreeSizeGet(void)
{
    return proxy->msgPoolFreeSizeGet();
}
i32 IPC_msgPoolMessagesGet(SIpcMsgInfo* messages, u32 capacity)
{
    return proxy->msgPoolMessagesGet(messages, capacity);
}
u32 IPC_generateAaSysInfoReport(const char* fileName, u32 entries)
{
    return proxy->generateAaSysInfoReport(fileName, entries);
}

u32 IPC_isMsgInPool(const void* address)
{
    return proxy->isMsgInPool(address);
}
u32 IPC_getMsgOffsetInPool(const void* message)
{
    return proxy->getMsgOffsetInPool(message);
}
u32 IPC_getInvalidOffsetInPool(void)
{
    return proxy->getInvalidOffsetInPool();
}
void* IPC_getMsgEeAddress(u32 offset)
{
    return proxy->getMsgEeAddress(offset);
}
