// The node's ring of recent buffer operations, and the report about a damaged pool, which contains them.
#include "AaConfigRad.h"
#include "AaError.h"
#include "AaRTOSApi.h"
#include "AaSysTime.h"
#include "Buffers.h"
#include "Print.h"
#include "Threads.h"

namespace AaRtos {

namespace {

constexpr u32 historyEnable = aaRadKey("AaRTOSApiMessageOperationsHistoryEnable");
// record() in Buffers.h compares the state with these numbers directly, so change both together. 0
// means undecided.
constexpr u32 historyOff = 1, historyOn = 2;
// Indexed by Operation, so the order must be the same as in the enum. Numbers from 7 on are shown
// as "<empty>".
constexpr const char* even2stringTable[] = {"create",  "send",  "receive",  "destroy",
                                            "restore", "cache", "getCached"};

const char* nameOf(u32 operation)
{
    return operation < std::size(even2stringTable) ? even2stringTable[operation] : "<empty>";
}

} // namespace

// Decides once for the whole node whether operations are recorded, as soon as the R&D parameters are
// available. Until then, only every 64th operation of a thread checks this.
bool decideHistory()
{
    static thread_local constinit u32 asked = 0;
    // The counter is per thread, so a thread checks at its 1st, 65th and 129th call. Operations
    // before the decision are not recorded.
    if (asked++ % 64 != 0 || AaConfigRadGetTagString(historyEnable) == nullptr)
        return false;
    bool on = AaConfigRadGetValue(historyEnable) != 0;
    u32 undecided = 0;
    // Several threads may get here at once, but only the first one stores its choice. The others
    // read the stored state below and follow it, so the whole node behaves alike.
    if (rtos_core->historyState.compare_exchange_strong(undecided, on ? historyOn : historyOff))
        print.in(__func__).dbg("message operations history is %s", on ? "enabled" : "disabled");
    return rtos_core->historyState.load() == historyOn;
}

void rtos_msg_history_add(const Message* message, Operation operation, u32 addressee)
{
    if (!intact(message)) {
        print.wrn("%s: the message %p is already destroyed", __func__, static_cast<const void*>(message));
        return;
    }
    u32 index = rtos_core->historyNext.load(std::memory_order_relaxed);
    // Claims one ring entry for this thread without a lock. If another thread was faster, the
    // failed exchange loads the new index and the loop tries again.
    while (!rtos_core->historyNext.compare_exchange_weak(index, (index + 1) % historyLength)) {
    }
    HistoryRecord& record = rtos_msg_history[index % historyLength];
    // Taken from a separate counter after the entry was claimed, so the numbers of simultaneous
    // operations can differ from their order in the ring.
    record.number = rtos_core->historyCount.fetch_add(1);
    record.operation = u32(operation);
    record.ticks = AaTicks64Get();
    record.rtosId = thisThread.rtosId;
    record.sender = message->sender;
    record.addressee = addressee;
    record.owner = message->owner;
    record.messageId = messageIdOf(message);
    record.size = u32(message->size);
    record.mask = message->mask;
    record.offset = offsetOf(message);
    if (debugging())
        print.in(__func__).dbg("operation #%u, RTOS message %p, rtosId %u", record.number,
                               static_cast<const void*>(message), thisThread.rtosId);
}

void rtos_msg_history_dump(u32 mode)
{
    if (mode > 1) {
        print.err("%s: Unexpected output mode = %d", __func__, i32(mode));
        return;
    }
    printLine(mode, "RTOS MSG HISTORY DUMP:");
    // The next entry to be overwritten is the oldest one once the ring is full, so the dump runs
    // from old to new. With next at 5, it begins at entry 5 and ends at entry 4.
    u32 next = rtos_core->historyNext;
    for (u32 i = 0; i < historyLength; ++i) {
        const HistoryRecord& r = rtos_msg_history[(next + i) % historyLength];
        printLine(mode,
                  "#%u Nr:%u, op:%s, ts:%llu, rtosId:0x%x, msgid:0x%x, snd:0x%x, rcv:0x%x, owner:0x%x, "
                  "msgsize:%u(%u), off:0x%x",
                  i, r.number, nameOf(r.operation), static_cast<unsigned long long>(r.ticks), r.rtosId,
                  r.messageId, r.sender, r.addressee, r.owner, r.size, r.mask == 0 ? 0 : r.mask + 1u,
                  r.offset);
    }
}

// The damage often comes from a message further ahead that wrote past its end. So this searches
// backwards from the address in steps of 4 bytes for the nearest prefix guard and reports that
// message as the culprit. If the address itself still has its prefix, it is the culprit.
void rtos_report_corrupted_message(const void* address, const char* operation)
{
    AnalyserLock lock;
    const u8 *start = ipcMsgPool, *end = start + msgPoolSize, *damaged = static_cast<const u8*>(address);
    const Message* culprit = nullptr;
    // A whole header must fit before the pool's end, otherwise the search would read outside the
    // pool. For other addresses, the report has no culprit and no memory dump.
    if (damaged > start && damaged <= end - sizeof(Message))
        for (const u8* p = damaged; p > start && culprit == nullptr; p -= 4)
            if (aaLoad<u32>(p) == prefixGuard)
                culprit = reinterpret_cast<const Message*>(p);
    char thread[16] = "";
    pthread_getname_np(pthread_self(), thread, sizeof thread);
    print.err("%s: Process %14.14s (thread %14.14s) detected message pool corruption during %s operation of "
              "message %p (offset=0x%x)!",
              __func__, rtos_eeName, thread, operation, address, u32(damaged - start));
    if (culprit != nullptr) {
        print.err("%s: Culprit message info: addr=%p, id=0x%x, size=%u(%u)", __func__,
                  static_cast<const void*>(culprit), messageIdOf(culprit), u32(culprit->size),
                  culprit->mask + 1u);
        const u8* from = reinterpret_cast<const u8*>(culprit);
        // Covers the culprit up to the damaged place and 80 bytes more: a distance of 512 gives
        // 592 bytes. The size field may be damaged, so it is capped at maxBlock, and the dump
        // stops at the pool's end.
        u64 length = (from == damaged ? std::min<u64>(culprit->size, maxBlock) : u64(damaged - from)) + 80;
        AaSysLogPrintHD(Err, from, u32(std::min<u64>(length, u64(end - from))),
                        "%s: Message pool memory dump:", __func__);
    }
    rtos_print_all_processes(0);
    rtos_msg_history_dump(0);
}

} // namespace AaRtos
