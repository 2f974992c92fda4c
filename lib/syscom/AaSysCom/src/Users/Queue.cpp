// The receive queue of an EU.
#include "AaAtFork.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaRTOSApi.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaSysTimer.h"
#include "IPC.h"
#include "Print.h"
#include <algorithm>
#include <iterator>

namespace {

// Set only for a queue that AaSysComMsgQueueCreate made for this thread. destroyQueue leaves other
// queues alone.
thread_local bool t_isMsgQueueExisting = false;
// In a forked child the flag is reset, since it describes the queue of the parent's thread.
[[maybe_unused]] const int atFork = aaAtFork(nullptr, nullptr, [] { t_isMsgQueueExisting = false; });

// True when the message is SysCom's to destroy; otherwise it is left to the transport.
bool isSysComMessage(const void* message, u32 size)
{
    constexpr const char* function = "AaSysComMsgQueueCleanup";
    if (size < 2) {
        queuePrint.in(function).dbg("message left in the queue, size %u less than %u", size, 2u);
        return false;
    }
    // The id is in bytes 2 and 3, which a shorter message does not have.
    const u16 id = size >= 4 ? aaMsg::id(message) : 0;
    if (id == 0 || aaSysComIsForeign(id)) {
        queuePrint.in(function).dbg("message left in the queue, well known RTOS id %u", id);
        return false;
    }
    if (size < aaSysComHeaderSize) {
        queuePrint.in(function).dbg("message left in the queue, size %u less than sic header size %u", size,
                                    aaSysComHeaderSize);
        return false;
    }
    // The transport's size and the length in the header must agree before the message is treated
    // as SysCom's.
    if (size != aaMsg::length(message)) {
        queuePrint.in(function).dbg("message left in the queue, RTOS size %u different from sic size %u",
                                    size, aaMsg::length(message));
        return false;
    }
    return true;
}

void AaSysComMsgQueueCleanup()
{
    queuePrint.in(__func__).dbg("destroying messages for eu %u", AaProEuCurrent());
    u32 normal = 0, large = 0, left = 0, size = 0;
    // Timeout 0 means that the loop takes what is waiting and ends at the first empty receive.
    while (void* message = IPC_receiveWithTimeout(0, &size)) {
        if (!isSysComMessage(message, size)) {
            ++left;
            continue;
        }
        // Everything needed for the counts and the print is read before the drop, after which the
        // message must not be used.
        const bool isLarge = aaMsg::isLarge(message);
        ++(isLarge ? large : normal);
        if (queuePrint.isOn())
            queuePrint.in(__func__).dbg(
                "destroying %s message id=0x%04x rcv=0x%08X snd=0x%08X payloadSize=%u",
                isLarge ? "large" : "SIC", aaMsg::id(message), aaMsg::receiver(message),
                aaMsg::sender(message), AaSysComMsgGetPayloadSizeExt(message));
        aaSysComDrop(&message, AaSysComDrop::QueueDeleted);
    }
    queuePrint.in(__func__).dbg("destroyed %u SIC messages, %u large message, left %u messages", normal,
                                large, left);
}

// Takes down what the calling EU has in SysCom, in an order that matters. The CPIDs go first, so
// that new senders no longer find this EU while its queue is emptied. The timers follow, and the
// queue is destroyed last. CPIDs and timers are removed even if the EU has no queue of its own.
void destroyQueue()
{
    AaSysComEuCpidsCleanup();
    AaSysTimeDeleteEUsMTimers();
    if (!t_isMsgQueueExisting)
        return;
    // Without support for large messages, the queue is destroyed together with what is still in
    // it.
    if (aaSysComLargeSupport()) {
        queuePrint.in(__func__).dbg("destroying messages");
        AaSysComMsgQueueCleanup();
    }
    queuePrint.in(__func__).dbg("destroying message queue");
    IPC_msgQueueDestroy();
    t_isMsgQueueExisting = false;
}

// Installed by AaSysComMsgQueueCreate, so that an EU that ends without deleting its queue still
// gives back its CPIDs and messages.
void AaSysComThreadExitHandler(void*)
{
    IPC_EUCleanupNotify();
    queuePrint.in(__func__).dbg("destroy message queue, if existing");
    destroyQueue();
}

} // namespace

u32 AaSysComMsgQueueExists()
{
    return t_isMsgQueueExisting || AaRtos::canReceive(); // IPC_msgQueueCreate does not set the flag
}

// Returns 1 if the calling EU has a queue afterwards, also when it had one before, and 0 if none
// could be created. A failure to install the exit handler is printed but does not change the
// result.
u32 AaSysComMsgQueueCreate()
{
    queuePrint.in(__func__).dbg("t_isMsgQueueExisting = %s", t_isMsgQueueExisting ? "true" : "false");
    if (AaSysComMsgQueueExists())
        return 1;
    queuePrint.in(__func__).dbg("creating message queue");
    if (!IPC_msgQueueCreate(msgCleanupCallbacksTable, std::size(msgCleanupCallbacksTable))) {
        queuePrint.err("AaSysComMsgQueueCreate(): failed to create message queue");
        return 0;
    }
    t_isMsgQueueExisting = true;
    queuePrint.in(__func__).dbg("installing exit handler");
    if (AaProEuInstallExitHandler(AaSysComThreadExitHandler, nullptr))
        queuePrint.err("AaSysComMsgQueueCreate(): failed to install exit handler");
    return 1;
}

void AaSysComMsgQueueDelete()
{
    // Read beforehand because destroyQueue clears the flag. The exit handler is installed only
    // along with a queue that set it.
    const bool existed = t_isMsgQueueExisting;
    destroyQueue();
    if (existed && AaProEuRemoveExitHandler(AaSysComThreadExitHandler))
        queuePrint.err("%s: failed to remove exit handler, euID=%X", __func__, AaProEuCurrent());
}

// Gives the calling EU a queue if it has none and registers *cpid. A *cpid of 0 asks for a dynamic
// CPID, which is written back. *queueCreated becomes 1 only if the queue was made here and is
// otherwise left as it was, so it must be 0 on entry.
u32 AaSysComComunicationInit(TAaSysComCpid* cpid, u32* queueCreated)
{
    if (!cpid || !queueCreated)
        return 0;
    if (!AaSysComMsgQueueExists()) {
        if (!AaSysComMsgQueueCreate()) {
            userPrint.err("%s: Can not create SysCom queue", __func__);
            return 0;
        }
        *queueCreated = 1;
    }
    const TAaSysComCpid registered = AaSysComEuUserRegister(*cpid);
    if (registered) {
        *cpid = registered;
        return 1;
    }
    userPrint.err("%s: User (Cpid: %d) not registered to current EU", __func__, *cpid);
    // Undoes only what this call set up; a queue that existed before stays.
    if (*queueCreated == 1) {
        AaSysComMsgQueueDelete();
        *queueCreated = 0;
    }
    return 0;
}

// Takes the two values that AaSysComComunicationInit left. Both are 0 afterwards, even if the
// deregistration fails and the result is 0.
u32 AaSysComComunicationUnInit(TAaSysComCpid* cpid, u32* queueCreated)
{
    if (!cpid || !queueCreated)
        return 0;
    u32 result = 1;
    const u32 owner = aaSysComCpidOwner(*cpid);
    // Another process may have taken over the CPID, for example a new instance of the same service.
    const bool hasSuccessor = owner && AaRtos::processOfEu(owner) != AaProEeCurrent();
    // With a successor, deregistering would free the successor's entry: if this is process 100 and
    // the owner belongs to process 200, the CPID is left alone. CPID 0 needs its own test because
    // the failure value of AaSysComUserDeregister equals it.
    if (!hasSuccessor && (AaSysComUserDeregister(*cpid) != *cpid || !*cpid)) {
        userPrint.err("%s: User (Cpid: %d) can not be deregistered", __func__, *cpid);
        result = 0;
    }
    *cpid = 0;
    if (*queueCreated == 1) {
        AaSysComMsgQueueDelete();
        *queueCreated = 0;
    }
    return result;
}

void AaSysComEuEnableCleanup()
{
    userPrint.inf("Registered for cleanup message from syscom");
    IPC_euCleanupFlagSet(1);
}

// Returns 0 when caching was enabled, or the nonzero configuration value that disables it.
u32 AaSysComMsgEnableCachingEu()
{
    constexpr u32 cachingDisabled = aaRadKey("AaSysComCachingDisabled");
    if (const u32 disabled = AaConfigRadGetValue(cachingDisabled))
        return disabled;
    u32 limit = 8192;
    AaConfigTagGetU32("qox.service.aasyscom.max_allowed_cached_msg_size", &limit);
    // Caps the configured limit: 100000 becomes 65535, while the default of 8192 passes unchanged.
    IPC_enableMsgCachingEu(std::min(limit, 65535u));
    return 0;
}

void AaSysComLimitCachedMsgSizeEU(u32 size)
{
    IPC_limitCachedMsgSize(size);
}
u32 AaSysComGetQueueLength(u32 euId)
{
    return IPC_msgQueueLengthGet(euId);
}
u32 AaSysComGetIpcMessagePoolUsage()
{
    return IPC_msgPoolUsageGet();
}
i32 AaSysComGetIpcMessages(SIpcMsgInfo* messages, u32 capacity)
{
    return IPC_msgPoolMessagesGet(messages, capacity);
}
i32 AaSysComGetIpcMessagePoolTotalSize()
{
    return IPC_msgPoolTotalSizeGet();
}
i32 AaSysComGetIpcMessagePoolFreeSize()
{
    return IPC_msgPoolFreeSizeGet();
}
