// What the parts of SysCom share: the node-wide records, where this process maps them, the event hooks, and
// the two ways in and out of the message road (admission and drop).
//
// Shared memory is written by any process of the node and stays mapped until the process ends, so a pointer
// read here never dangles; a NULL pointer means "not started" or "stopped". AaSysComRegistryLock serialises
// changes of the dynamic CPIDs and of the routing tables; readers take no lock. Nothing sends, allocates or
// prints under it.
#pragma once
#include "AaNodeLock.h"
#include "AaSysCom.h"
#include "AaSysComMsg.h"
#include <atomic>
#include <optional>
#include <source_location>

// The node's SysCom settings, shared object "AASYSCOM_SHMEM_CTRL", host order.
struct SAaSysComInfo {
    std::atomic<u16> ownNid; // 0 not yet known, as the next three
    std::atomic<u16> masterNid;
    u32 reserved;
    std::atomic<u16> dynamicCpidFirst;
    std::atomic<u16> dynamicCpidLast;
    u32 maxCpids; // CPIDs are below it
    u32 gwPriority;
    u32 gwStackSize;
    std::atomic<u32> users; // a statistic, as the next three
    std::atomic<u32> links;
    std::atomic<u32> hops;
    std::atomic<u32> binds;
    u32 errorListHead; // offset in "AASYSCOM_SHMEM_ERRNOTIF_POOL"
    u32 largePoolSize; // bytes, as the next two
    u32 largeMaxPayload;
    std::atomic<u32> largePoolFree;
    u32 dropHistorySize; // records
};
static_assert(sizeof(SAaSysComInfo) == 60 && offsetof(SAaSysComInfo, maxCpids) == 12 &&
                  offsetof(SAaSysComInfo, errorListHead) == 40 &&
                  offsetof(SAaSysComInfo, dropHistorySize) == 56,
              "every process of the node reads it");

constexpr u32 aaSysComCpidFree = 0xFFFFFFFF;

// The name of a CPID is known to the process that set it: which process, and where in its own table.
struct AaSysComNameSlot {
    u32 pid;
    u32 index;
};
static_assert(sizeof(std::atomic<AaSysComNameSlot>) == 8);

// Tells whether the EU id in the CPID table still means the thread that registered.
struct AaSysComOwnerMark {
    u32 euId;
    u32 startTime; // low half of aaThreadStartTime
    bool operator==(const AaSysComOwnerMark&) const = default;
};
static_assert(sizeof(std::atomic<AaSysComOwnerMark>) == 8);

// Who holds the two named semaphores.
struct AaSysComLockHolders {
    AaNodeLockHolder registry;
    AaNodeLockHolder errorList;
};

struct AaSysComShared {
    std::atomic<SAaSysComInfo*> info{nullptr};
    std::atomic<std::atomic<u32>*> cpids{nullptr}; // EU id by CPID, info->maxCpids entries, as the next two
    std::atomic<std::atomic<AaSysComNameSlot>*> names{nullptr};
    std::atomic<std::atomic<AaSysComOwnerMark>*> owners{nullptr};
    std::atomic<AaSysComLockHolders*> holders{nullptr};
    std::atomic<SAaSem*> registrySem{nullptr};
    std::atomic<SAaSem*> errorListSem{nullptr};
    // After the exit threads may still hold the two: they are set aside, not freed.
    std::atomic<SAaSem*> formerRegistrySem{nullptr};
    std::atomic<SAaSem*> formerErrorListSem{nullptr};
};
extern AaSysComShared aaSysComShared;

// The lock on the dynamic CPIDs and the routing tables; false while SysCom is not started.
class AaSysComRegistryLock {
public:
    AaSysComRegistryLock()
        : sem_(aaSysComShared.registrySem.load(std::memory_order_acquire)),
          holders_(aaSysComShared.holders.load(std::memory_order_acquire))
    {
        if (*this)
            aaNodeLockEnter(sem_, &holders_->registry);
    }
    ~AaSysComRegistryLock()
    {
        if (*this)
            aaNodeLockLeave(sem_, &holders_->registry);
    }
    AaSysComRegistryLock(const AaSysComRegistryLock&) = delete;
    AaSysComRegistryLock& operator=(const AaSysComRegistryLock&) = delete;
    explicit operator bool() const { return sem_ && holders_; }

private:
    AaCancelGuard cancel_; // first: cancellation returns only after the lock
    SAaSem* const sem_;
    AaSysComLockHolders* const holders_;
};

inline SAaSysComInfo* aaSysComInfo()
{
    return aaSysComShared.info.load(std::memory_order_acquire);
}
inline u16 aaSysComOwnNid()
{
    const SAaSysComInfo* info = aaSysComInfo();
    return info ? info->ownNid.load(std::memory_order_relaxed) : 0;
}
// The EU that owns a CPID, 0 when nobody does.
inline u32 aaSysComCpidOwner(u32 cpid)
{
    const SAaSysComInfo* info = aaSysComInfo();
    const std::atomic<u32>* cpids = aaSysComShared.cpids.load(std::memory_order_acquire);
    if (!info || !cpids || cpid >= info->maxCpids)
        return 0;
    const u32 owner = cpids[cpid].load(std::memory_order_acquire);
    return owner == aaSysComCpidFree ? 0 : owner;
}
// The EU that has an address of this node; 0 when nobody does, nothing for an address elsewhere.
inline std::optional<u32> aaSysComOwnerHere(u32 address)
{
    const u16 nid = aaSysComNid(address);
    if (nid != AASYSCOM_NODE_LOCAL && nid != aaSysComOwnNid())
        return std::nullopt;
    return aaSysComCpidOwner(aaSysComCpid(address));
}

// R&D parameters that are looked at for every message, kept current by an observer.
struct AaSysComFlags {
    std::atomic<u32> largePoolNoLimit{0};    // 0x3F0013
    std::atomic<u32> largeReroute{0};        // 0x3F002C
    std::atomic<u32> reroute{0};             // 0x10057
    std::atomic<u32> messageStatistics{0};   // 0x3F0031
    std::atomic<u32> warnAboutEchoRoutes{0}; // 0x10029
};
extern AaSysComFlags aaSysComFlags;

// Message events go to the listeners of this process, while there are any.
enum AaSysComMsgEvent : u32 {
    AaSysComMsgEvent_Sent = 2,
    AaSysComMsgEvent_Received = 3,
    AaSysComMsgEvent_Created = 4,
    AaSysComMsgEvent_Destroyed = 5
};
extern std::atomic<u32> aaSysComTracing;                       // 1 while somebody listens
extern std::atomic<const std::atomic<u32>*> aaSysComTraceGate; // not 0 while the listeners want to be called
void AaSysComHandleMsgEvent(u32 event, void* message);
// A listener that has nothing to do while the word is 0, and then costs nothing. The word must stay mapped.
void aaSysComListenWhile(u32 event, TAaSysComMsgEventListener listener, const std::atomic<u32>& word);
inline void aaSysComTrace(AaSysComMsgEvent event, void* message)
{
    if (aaSysComTraceGate.load(std::memory_order_acquire)->load(std::memory_order_relaxed)) [[unlikely]]
        AaSysComHandleMsgEvent(event, message);
}

// Statistics events, likewise.
enum AaSysComStatistic : u32 {
    AaSysComStatistic_RxTotal = 0,
    AaSysComStatistic_RxDiscarded = 1,
    AaSysComStatistic_RxExternal = 2,
    AaSysComStatistic_TxTotal = 3,
    AaSysComStatistic_TxDiscarded = 4,
    AaSysComStatistic_TxExternal = 5,
    AaSysComStatistic_Internal = 6,
    AaSysComStatistic_Swaps = 7,
    AaSysComStatistic_SwapBytes = 8,
    AaSysComStatistic_ReceiveInfinite = 9,
    AaSysComStatistic_ReceiveTimeout = 10,
    AaSysComStatistic_Receive = 11,
    AaSysComStatistic_ReceiveSelective = 12,
    AaSysComStatistic_HandledEchos = 13,
    AaSysComStatistic_NbrOf = 14
};
extern std::atomic<u32> aaSysComStatisticListeners; // their number
void AaSysComHandleStatisticsEvent(u32 event, u32 value);
inline void aaSysComCount(AaSysComStatistic event, u32 value = 1)
{
    if (aaSysComStatisticListeners.load(std::memory_order_relaxed)) [[unlikely]]
        AaSysComHandleStatisticsEvent(event, value);
}

// Timing of the receive calls: NULL while it is off. start is what ticks() gave when the call began; message
// may be NULL.
struct AaSysComReceiveTiming {
    u64 (*ticks)();
    void (*fromTransport)(u64 start, const void* message, const char* function);
    void (*done)(u64 start, const void* message, const char* function);
};
extern std::atomic<const AaSysComReceiveTiming*> aaSysComReceiveTiming;

// Why SysCom itself dropped a message: the major code of the drop record ("dropped -c" explains it).
enum class AaSysComDrop : u32 {
    QueueDeleted = 0,
    Shutdown = 1,
    Looping = 2,
    ReceiverNode = 3,
    ReceiverCpid = 4,
    NotInitialised = 5,
    NoSender = 6,
    Malformed = 7,
    NoHop = 8,
    NoLink = 9,
    NotRegistered = 10,
    LargeNotAllowed = 11,
    SendFailed = 16,
    PoolShort = 17
};
// Records the drop, destroys the message and clears the handle.
void aaSysComDrop(void** message, AaSysComDrop reason);
// Whoever carries messages off the node asks this before it prints that one is lost or late, and only then. A
// peer may be away for months: each line is printed for the first message to its node, and then once in five
// seconds, after a sum of what was left out. Lines of the log travel too: a line about the loss of some
// becomes the next message, and so on for ever. And the broker calls a master that is away until it comes
// back. So what befalls these two is told once a minute.
bool aaSysComShouldLogLoss(const void* header, std::source_location line = std::source_location::current());
// The same for a line about input that is refused, of which a stranger can send any amount.
bool aaSysComShouldLogRefusal(std::source_location line = std::source_location::current());
// And about a message that has no taker here: another node may send to an ended application for years. What
// this node's own send is always told.
bool aaSysComShouldLogRefusal(const void* header,
                              std::source_location line = std::source_location::current());

// Every message that enters the node, whatever brought it, passes here before the router sees it. The message
// lies in a pool buffer that holds at least receivedBytes; its header is not believed. A large message never
// crosses a node's border, since its descriptor names memory of the node that made it. False: recorded as a
// drop of dropper (a link's or gateway's CPID) and destroyed.
bool aaSysComAdmit(void** message, size_t receivedBytes, TAaSysComCpid dropper);
// The same for bytes that lie outside the pool: a message of its own, or NULL.
void* aaSysComAdmitCopy(const void* bytes, size_t receivedBytes, TAaSysComCpid dropper);
// True when received bytes are a whole message that may enter.
bool aaSysComIsAdmissible(const void* bytes, size_t receivedBytes);

// The way of a sent message; consumes it.
void AaSysComRouter_RouteMsg(void** message, u32 priority, u32 socketFilter);
// 1 when the calling EU may have the message; otherwise it is dropped.
u32 AaSysComCheckMsgStandardOrAllowed(void** message, const char* function);
// Stamps and forwards an echo-route request: 1 when it is gone, 0 when the caller keeps it.
u32 AaSysComControlHandleEchoRouteReq(void** message);

// Frees the CPIDs of threads that no longer exist, and then what they left in the message pool; the number of
// CPIDs. The CE calls it about once a second: a killed process cannot do it, and a thread id may come back as
// somebody else.
u32 aaSysComFreeDeadCpids();
