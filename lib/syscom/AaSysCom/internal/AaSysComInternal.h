// Shared by all parts of SysCom: the node-wide tables and where this process maps them, the event hooks, and
// the functions that admit and drop messages.
//
// Any process of the node may write to this shared memory. It stays mapped until the process ends, so
// pointers to it stay valid. A NULL pointer means that SysCom is not started, or stopped. Changes of the
// dynamic CPIDs and of the routing tables need AaSysComRegistryLock; readers take no lock. Don't send,
// allocate or print while holding it.
#pragma once
#include "AaNodeLock.h"
#include "AaSysCom.h"
#include "AaSysComMsg.h"
#include <atomic>
#include <optional>
#include <source_location>

// The node's SysCom settings, shared object "AASYSCOM_SHMEM_CTRL", host order.
struct SAaSysComInfo {
    std::atomic<u16> ownNid; // 0: not yet known (also the next three ids)
    std::atomic<u16> masterNid;
    u32 reserved;
    std::atomic<u16> dynamicCpidFirst;
    std::atomic<u16> dynamicCpidLast;
    u32 maxCpids; // CPIDs are lower
    u32 gwPriority;
    u32 gwStackSize;
    std::atomic<u32> users; // a statistic (also the next three)
    std::atomic<u32> links;
    std::atomic<u32> hops;
    std::atomic<u32> binds;
    u32 errorListHead; // offset in "AASYSCOM_SHMEM_ERRNOTIF_POOL"
    u32 largePoolSize; // bytes (also the next two)
    u32 largeMaxPayload;
    std::atomic<u32> largePoolFree;
    u32 dropHistorySize; // records
};
static_assert(sizeof(SAaSysComInfo) == 60 && offsetof(SAaSysComInfo, maxCpids) == 12 &&
                  offsetof(SAaSysComInfo, errorListHead) == 40 &&
                  offsetof(SAaSysComInfo, dropHistorySize) == 56,
              "every process of the node reads it");

constexpr u32 aaSysComCpidFree = 0xFFFFFFFF;

// Where to find the name of a CPID: the process that set it, and the index in this process's own table.
struct AaSysComNameSlot {
    u32 pid;
    u32 index;
};
static_assert(sizeof(std::atomic<AaSysComNameSlot>) == 8);

// Shows whether the EU id in the CPID table still belongs to the thread that registered.
struct AaSysComOwnerMark {
    u32 euId;
    u32 startTime; // low half of aaThreadStartTime; for a released CPID, the number of the release
    bool operator==(const AaSysComOwnerMark&) const = default;
};
static_assert(sizeof(std::atomic<AaSysComOwnerMark>) == 8);

// The holders of the two named semaphores, and how often free CPIDs were released and given away.
struct AaSysComLockHolders {
    AaNodeLockHolder registry;
    AaNodeLockHolder errorList;
    std::atomic<u32> releases;            // of all CPIDs
    std::atomic<u32> timesGiven[0x10000]; // of each CPID, to a user that wanted a free one
};

struct AaSysComShared {
    std::atomic<SAaSysComInfo*> info{nullptr};
    // Three arrays with info->maxCpids entries. The first one contains the owners' EU ids.
    std::atomic<std::atomic<u32>*> cpids{nullptr};
    std::atomic<std::atomic<AaSysComNameSlot>*> names{nullptr};
    std::atomic<std::atomic<AaSysComOwnerMark>*> owners{nullptr};
    std::atomic<AaSysComLockHolders*> holders{nullptr};
    std::atomic<SAaSem*> registrySem{nullptr};
    std::atomic<SAaSem*> errorListSem{nullptr};
    // The two semaphores after the stop. Threads may still hold them, so they are not freed.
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
    AaCancelGuard cancel_; // first, so that it is destroyed after the lock is released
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
// The EU that owns a CPID, or 0.
inline u32 aaSysComCpidOwner(u32 cpid)
{
    const SAaSysComInfo* info = aaSysComInfo();
    const std::atomic<u32>* cpids = aaSysComShared.cpids.load(std::memory_order_acquire);
    if (!info || !cpids || cpid >= info->maxCpids)
        return 0;
    const u32 owner = cpids[cpid].load(std::memory_order_acquire);
    return owner == aaSysComCpidFree ? 0 : owner;
}
// The EU that owns an address of this node, or 0. Empty for an address on another node.
inline std::optional<u32> aaSysComOwnerHere(u32 address)
{
    const u16 nid = aaSysComNid(address);
    if (nid != AASYSCOM_NODE_LOCAL && nid != aaSysComOwnNid())
        return std::nullopt;
    return aaSysComCpidOwner(aaSysComCpid(address));
}

// R&D parameters that are needed for every message. An observer keeps them up to date.
struct AaSysComFlags {
    std::atomic<u32> largePoolNoLimit{0};    // 0x3F0013
    std::atomic<u32> largeReroute{0};        // 0x3F002C
    std::atomic<u32> reroute{0};             // 0x10057
    std::atomic<u32> messageStatistics{0};   // 0x3F0031
    std::atomic<u32> warnAboutEchoRoutes{0}; // 0x10029
};
extern AaSysComFlags aaSysComFlags;

// Message events, for the listeners of this process.
enum AaSysComMsgEvent : u32 {
    AaSysComMsgEvent_Sent = 2,
    AaSysComMsgEvent_Received = 3,
    AaSysComMsgEvent_Created = 4,
    AaSysComMsgEvent_Destroyed = 5
};
extern std::atomic<u32> aaSysComTracing;                       // 1 while there are listeners
extern std::atomic<const std::atomic<u32>*> aaSysComTraceGate; // its word is 0 while no listener needs a call
void AaSysComHandleMsgEvent(u32 event, void* message);
// Adds a listener that needs no calls while the word is 0. The word must stay mapped.
void aaSysComListenWhile(u32 event, TAaSysComMsgEventListener listener, const std::atomic<u32>& word);
inline void aaSysComTrace(AaSysComMsgEvent event, void* message)
{
    if (aaSysComTraceGate.load(std::memory_order_acquire)->load(std::memory_order_relaxed)) [[unlikely]]
        AaSysComHandleMsgEvent(event, message);
}

// Statistics events, for the listeners of this process.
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

// Measures the receive calls; NULL while this is off. start: the result of ticks() at the beginning of the
// call. message may be NULL.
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
// True if a line about a lost or late message should be logged now. Call this only if you then log the line.
// A peer may be away for months, so each line is logged at most once in five seconds for each node, and an
// extra line says how many were left out. Lost messages of the log service and of the local broker get one
// line a minute: log lines are messages too, so a line about a lost one could cause the next, and the broker
// calls a missing master until it is back.
bool aaSysComShouldLogLoss(const void* header, std::source_location line = std::source_location::current());
// Like aaSysComShouldLogLoss, but for a line about refused input: a peer can send any amount of it.
bool aaSysComShouldLogRefusal(std::source_location line = std::source_location::current());
// The same for a line about a message that cannot be delivered on this node, or that its receiver refuses.
// Messages from other nodes and from the daemon share one limit for each line, because another node may send
// to an ended application for years. For messages from this node's applications, the line is logged once in
// ten seconds for each sending process, receiver and message id; if there are many, some share a limit.
// Senders without a queue, such as ended threads, count as one process.
bool aaSysComShouldLogRefusal(const void* header,
                              std::source_location line = std::source_location::current());

// Checks a message that enters the node. Every link and gateway calls this before the router gets the
// message. The message must be in a pool buffer of at least receivedBytes bytes. Large messages are refused,
// because their descriptor refers to memory of the node that made them. False: the message was refused and
// destroyed, with a drop record under dropper, the CPID of the link or gateway.
bool aaSysComAdmit(void** message, size_t receivedBytes, TAaSysComCpid dropper);
// Like aaSysComAdmit, but for bytes outside the pool. Returns a new message, or NULL.
void* aaSysComAdmitCopy(const void* bytes, size_t receivedBytes, TAaSysComCpid dropper);
// True if the received bytes are a complete message that may enter.
bool aaSysComIsAdmissible(const void* bytes, size_t receivedBytes);

// Delivers a message, or passes it to a link; consumes it.
void AaSysComRouter_RouteMsg(void** message, u32 priority, u32 socketFilter);
// Returns 1 if the calling EU may receive the message. Otherwise drops it and returns 0.
u32 AaSysComCheckMsgStandardOrAllowed(void** message, const char* function);
// Adds a time stamp to an echo-route request and forwards it. Returns 0 if the caller keeps it.
u32 AaSysComControlHandleEchoRouteReq(void** message);

// Frees the CPIDs of threads that have ended, and then their messages. Returns the number of CPIDs. The CE
// calls this once a second, because killed processes cannot, and a new thread may get the same id. An
// application calls this at its start, because killed processes may still hold all CPIDs.
u32 aaSysComFreeDeadCpids();
