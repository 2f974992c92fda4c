/*
 * Counts the messages in the pool by thread and by message id, and reports the biggest users to
 * the log, the shell or a file. For each open slot, the data of its messages is copied under the
 * slot's lock and counted after the lock is released; the totals are then ranked and cut to the
 * wanted number of entries. Slots are visited one after the other, so the result is no snapshot: a
 * message that changes its owner meanwhile may be counted twice or not at all. A separate report
 * lists the queue of a single thread.
 */
#include "Analyser.h"

#include "AaFile.h"
#include "AaPro.h"
#include "AaRTOSApi.h"
#include "AaShell.h"
#include "AaSysTime.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Print.h"
#include "Threads.h"
#include <cstdarg>
#include <map>
#include <new>
#include <sched.h>

using namespace AaRtos;

namespace {

constexpr u32 analyserFeatureId = aaRadKey("AaRTOS");

// The data that is needed to count a message after the lock is released.
struct Seen {
    u16 id;
    // blockSize is what the message occupies in the pool, its mask + 1: a mask of 255 means 256
    // bytes.
    u32 blockSize, size;
    u32 sender, receiver; // slots
    // In ticks, comparable with AaTicks64Get.
    u64 queuedAt;
};

// Sums over all messages with one id, not values of a single message.
struct IdTotals {
    u32 count = 0, blockSize = 0, size = 0;
    std::map<u32, u32> senders, receivers; // messages per EU id
};

// On a tie, the lowest EU id wins, because the map is sorted and only a higher count replaces the
// best: {10: 3, 12: 5, 15: 5} gives {12, 5}. An empty map gives {0, 0}.
std::pair<u32, u32> mostCommon(const std::map<u32, u32>& counts)
{
    std::pair<u32, u32> best{0, 0};
    for (auto& each : counts)
        if (each.second > best.second)
            best = each;
    return best;
}

// Copies the data of a slot's messages, those in the queue first. Allocates before it takes the lock.
PoolAnalysis::Thread look(u32 rtosId, std::vector<Seen>& seen)
{
    Slot& slot = rtos_core->eus[rtosId];
    // The lengths are only an estimate, as they are read without the lock; 64 more leave room for
    // new arrivals. With 10 waiting and 5 owned, room is 79. If that is used up, the next pass
    // starts afresh with 158.
    for (u64 room = u64(messagesWaiting(slot)) + slot.ownedLength + 64;; room *= 2) {
        seen.clear();
        seen.reserve(room);
        SlotLock lock(rtosId);
        PoolAnalysis::Thread thread{slot.euId, slot.eeId, 0, 0, 0, 0};
        // The slot may have been closed since the caller looked. The counts are then 0 and seen is
        // empty.
        if (!isOpen(rtosId))
            return thread;
        collect(slot);
        auto walk = [&](u32 offset, u64& count, u64& bytes) {
            // Stopping at room also keeps push_back within the reserved memory, so nothing is
            // allocated under the lock.
            for (; offset != noOffset && seen.size() < room; offset = messageAt(offset)->next) {
                const Message& message = *messageAt(offset);
                seen.push_back({messageIdOf(&message), message.mask + 1u, message.size, message.sender,
                                message.addressee, message.queuedAt});
                ++count;
                bytes += message.mask + 1u;
            }
        };
        // The queue must come first: RTOS_poolPrintEu takes the first "queued" elements of seen
        // for the queue.
        walk(slot.queueHead, thread.queued, thread.queuedBytes);
        walk(slot.ownedHead, thread.owned, thread.ownedBytes);
        // Only a result below room proves that both lists were read to their end. If it equals
        // room, something may be missing, so the loop tries again.
        if (seen.size() < room)
            return thread;
    }
}

// Reads the slot without its lock and after the copy was made, so the result is the slot's present
// thread. Slot numbers out of range give 0.
u32 euIdOf(u32 rtosId)
{
    return rtosId < slotCount ? u32(rtos_core->eus[rtosId].euId) : 0;
}

template <class Entry, class Size>
void keepBiggest(std::vector<Entry>& entries, u32 count, Size size)
{
    // Stable, so entries of equal size keep their order: threads by slot, messages by ascending
    // id.
    std::stable_sort(entries.begin(), entries.end(),
                     [&](const Entry& a, const Entry& b) { return size(a) > size(b); });
    if (entries.size() > count)
        entries.resize(count);
}

// The initial values are printed for whatever cannot be found.
struct EuInfo {
    char eeName[20] = "<unknown>";
    char euName[20] = "<unknown>";
    char scheduling = '-';
    i32 priority = 0;
};

// Returns false if a part could not be found.
bool rtos_get_eu_info(u32 euId, EuInfo& info)
{
    if (euId == 0)
        return false;
    bool complete = true;
    const Slot& slot = rtos_core->eus[rtos_get_rtos_id(euId)];
    // Falls back to the name in the slot, marked with a "+", but only if the slot still belongs to
    // this thread. The information counts as incomplete even then.
    auto name = [&](char* (*get)(u32, char*, u32), char(&target)[20], const char* ofSlot) {
        char buffer[15] = "";
        if (get(euId, buffer, sizeof buffer) != nullptr) {
            snprintf(target, sizeof target, "%s", buffer);
            return;
        }
        complete = false;
        if (slot.euId == euId && ofSlot[0] != '\0')
            snprintf(target, sizeof target, "%s+", ofSlot);
    };
    name(AaProEeGetName, info.eeName, slot.eeName);
    name(AaProEuGetName, info.euName, slot.euName);
    // Fails with -1 if the thread has ended, which leads to the default case, as do policies such
    // as SCHED_RR.
    switch (sched_getscheduler(pid_t(euId))) {
    case SCHED_OTHER:
        info.scheduling = 'B';
        // The niceness is queried first, so that it is filled in even if a name is missing.
        return AaProEuGetNiceness(euId, &info.priority) == 0 && complete;
    case SCHED_FIFO:
        info.scheduling = 'R';
        info.priority = i32(AaProEuGetPri(euId));
        return complete;
    default:
        info.scheduling = '?';
        return false;
    }
}

// Lines of one analysis, to the log or to the shell.
struct Output {
    // Mode 0 writes to the log with this severity, mode 1 to the shell, and any other mode prints
    // nothing.
    u32 mode, severity;

    // The format is argument 2 for the attribute, because the hidden "this" is argument 1.
    void line(const char* format, ...) const AA_PRINTF(2, 3)
    {
        char text[512];
        va_list arguments;
        va_start(arguments, format);
        // Cuts a line after 511 characters. The finished text is then passed on as an argument of
        // "%s", so a percent sign in a thread's name is not interpreted again.
        vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
        if (mode == 0)
            AaSysLogPrintS(EAaSysLogSeverityLevel(severity), analyserFeatureId, "QOX", "%s", text);
        else if (mode == 1)
            AaShellPrint("%s", text);
    }
};

constexpr const char* stars = "******************************************************************************"
                              "***************************************************\n";

// Returns false if information about any listed thread was incomplete.
bool printThreads(const Output& out, const PoolAnalysis& analysis)
{
    out.line("%s", stars);
    out.line(" Legend:\n");
    out.line(" Prio -- thread priority in AaPro values; B -- for the background thread, R -- for the "
             "realtime thread\n");
    out.line(" Msg_cnt_in_q -- number of messages delivered to the message queue, but not received; [size in "
             "bytes]\n");
    out.line(" Msg_cnt_owned -- number of messages, which were created but not sent/destroyed, or received, "
             "but not destroyed; [size in bytes]\n");
    out.line(" Receiving_mode -- one of the following receiving modes: all, all but..., selective, none\n");
    out.line("%s", stars);
    out.line("Nr App_name  Thread_name     Prio    EE_id    EU_id   Msg_cnt_in_q [size]     Msg_cnt_owned "
             "[size]   Receiving_mode\r\n");
    bool complete = true;
    int number = 0;
    for (auto& thread : analysis.threads) {
        EuInfo info;
        // &= does not short-circuit, so the later threads are still looked up after a failure.
        complete &= rtos_get_eu_info(thread.euId, info);
        out.line("%-2d %-9.9s %-15.15s %c%02d     %-5d    %-5d  %6d   %8dB       %6d     %8dB   %-15.15s\r\n",
                 ++number, info.eeName, info.euName, info.scheduling, info.priority, i32(thread.eeId),
                 i32(thread.euId), i32(thread.queued), i32(thread.queuedBytes), i32(thread.owned),
                 i32(thread.ownedBytes), RTOS_euStateGet(thread.euId));
    }
    // These messages are in none of the rows above. Both totals are read without a lock and may
    // differ by a message.
    if (rtos_core->notOwnedCount != 0)
        out.line("posix threads: owned msg count=%d, total msg size=%d\r\n", i32(rtos_core->notOwnedCount),
                 i32(rtos_core->notOwnedBytes));
    return complete;
}

// The two tables are ranked independently, so rows with the same number may belong to different
// ids.
void printMessages(const Output& out, const PoolAnalysis& analysis)
{
    out.line("\r\n");
    out.line("The most common messages in pool:\r\n");
    out.line("Nr Message Id          Count    Most common sender EU_id [count]    Most common receiver EU_id "
             "[count]\r\n");
    int number = 0;
    for (auto& each : analysis.common)
        out.line("%-2d 0x%-8x       %8d               %-8d       %-8d             %-8d         %-8d\r\n",
                 ++number, each.id, i32(each.count), i32(each.sender), i32(each.senderCount),
                 i32(each.receiver), i32(each.receiverCount));
    out.line("\r\n");
    out.line("The biggest memory users (messages) in pool:\r\n");
    out.line("Nr Message Id  Real size (bytes)  User size (bytes)\r\n");
    number = 0;
    for (auto& each : analysis.biggest)
        out.line("%-2d 0x%-8x  %-17d  %-17d\r\n", ++number, each.id, i32(each.realSize), i32(each.userSize));
    out.line("\r\n");
    out.line("Different message IDs in pool: %d\r\n", i32(analysis.differentIds));
}

} // namespace

namespace AaRtos {

// May throw std::bad_alloc if memory runs out outside the counting loop; the callers catch it.
PoolAnalysis rtos_get_msgpool_info(u32 entries)
{
    PoolAnalysis analysis;
    std::map<u16, IdTotals> ids;
    std::vector<Seen> seen;
    for (u32 rtosId = 1; rtosId < slotCount; ++rtosId) {
        if (rtos_core->eus[rtosId].euId == 0 || !isOpen(rtosId))
            continue;
        // seen is reused for all slots, so its memory is only enlarged when a slot has more
        // messages than those before.
        PoolAnalysis::Thread thread = look(rtosId, seen);
        if (thread.total() != 0)
            analysis.threads.push_back(thread);
        // Lack of memory here only skips the remaining messages of this slot. The loop goes on
        // with the next one, and the totals are then too low.
        try {
            for (const Seen& message : seen) {
                IdTotals& totals = ids[message.id];
                ++totals.senders[euIdOf(message.sender)];
                ++totals.receivers[euIdOf(message.receiver)];
                ++totals.count;
                totals.blockSize += message.blockSize;
                totals.size += message.size;
            }
        } catch (const std::bad_alloc&) {
            print.err(
                "%s: (RTOS_PoolAnalyser) Analysis stopped - no memory for new element in message counter "
                "list",
                "rtos_treap_add_sig");
        }
    }
    // Taken before the lists are cut, so it may exceed the number of rows.
    analysis.differentIds = u32(ids.size());
    for (auto& [id, totals] : ids) {
        auto [receiver, receiverCount] = mostCommon(totals.receivers);
        auto [sender, senderCount] = mostCommon(totals.senders);
        // Both lists get one entry per id and are cut to the same length below.
        // RTOS_generateAaSysInfoReport relies on that when it uses one index for both.
        analysis.common.push_back({id, totals.count, receiver, receiverCount, sender, senderCount});
        analysis.biggest.push_back({id, totals.blockSize, totals.size});
    }
    keepBiggest(analysis.threads, entries, [](auto& thread) { return thread.total(); });
    keepBiggest(analysis.common, entries, [](auto& each) { return each.count; });
    keepBiggest(analysis.biggest, entries, [](auto& each) { return each.realSize; });
    return analysis;
}

void rtos_poolPrintInfo(u32 entries, u32 mode, u32 severity)
{
    const Output out{mode, severity};
    try {
        PoolAnalysis analysis = rtos_get_msgpool_info(std::min(entries, maxEntries));
        out.line("Biggest users of message pool (mode=POSIX) (size=%lu, free=%lu):\r\n",
                 static_cast<unsigned long>(RTOS_msgPoolTotalSizeGet()),
                 static_cast<unsigned long>(RTOS_msgPoolFreeSizeGet()));
        bool complete = printThreads(out, analysis);
        printMessages(out, analysis);
        // Comes after the tables and always as a warning, whatever severity the caller chose for
        // them.
        if (!complete)
            Output{mode, Wrn}.line(
                "Errors occured during gathering EU informations (eeName, euName, priority, niceness, "
                "scheduling type), this information might be inaccurate !\r\n");
    } catch (const std::bad_alloc&) {
        Output{mode, Err}.line("rtos_poolPrintInfo(): no free memory for message queue info");
    }
}

void RTOS_poolAnalyser(u32 entries, u32 severity)
{
    rtos_poolPrintInfo(entries, 0, severity);
}

void RTOS_poolPrintEu(u32 euId)
{
    u32 rtosId = 0;
    while (rtosId < slotCount && rtos_core->eus[rtosId].euId != euId)
        ++rtosId;
    if (rtosId == slotCount) {
        AaShellPrint("EU_id=%u not found\n", euId);
        return;
    }
    // Taken before the messages are copied, so a message that arrives in between can be younger
    // than this.
    const u64 now = AaTicks64Get();
    std::vector<Seen> seen;
    const PoolAnalysis::Thread thread = look(rtosId, seen);
    AaShellPrint("EU_id=%u rcvq_count=%u owned_count=%u Receiving_mode=%s\n\n", euId, u32(thread.queued),
                 u32(thread.owned), RTOS_euStateGet(euId));
    if (thread.queued == 0)
        return;
    AaShellPrint("RECEIVING QUEU\n");
    AaShellPrint("Nr;Message Id;Message size;time in queue[Microsec];\n");
    for (u32 i = 0; i < thread.queued; ++i) {
        // Prevents an unsigned wrap-around: with now = 1000 and queuedAt = 1005, the age is 0
        // instead of nearly 2^64.
        const u64 age = now > seen[i].queuedAt ? now - seen[i].queuedAt : 0;
        // The size shown is that of the whole block, not of the payload.
        AaShellPrint("%u;0x%x;%u;%llu\n", i, seen[i].id, seen[i].blockSize,
                     static_cast<unsigned long long>(
                         AaSysTime64ScaleToLogicalTime(age, EAaSysTimeScale_Microseconds)));
    }
    AaShellPrint("TOTAL size of mesages in the queue %zu\n\n", size_t(thread.queuedBytes));
}

} // namespace AaRtos

u32 RTOS_generateAaSysInfoReport(const char* fileName, u32 entries)
{
    if (fileName == nullptr || !attached())
        return 0;
    auto* file = AaFileOpen(fileName, "w");
    if (file == nullptr) {
        print.wrn("%s: Failed in AaFileOpen( filename=%s, \"w\" )", __func__, fileName);
        return 0;
    }
    print.in(__func__).dbg("AaFileOpen( filename=%s, \"w\" )", fileName);
    bool written = true;
    auto line = [&](const char* format, auto... values) {
        char text[200];
        // snprintf returns the length that the full text would have. For a text of 250 characters,
        // only the 199 in the buffer may be written.
        int length = std::min(snprintf(text, sizeof text, format, values...), int(sizeof text) - 1);
        // After the first failure nothing more is written, and the function returns 0. The line is
        // written as one item, so a partial write counts as a failure.
        written = written && AaFileWrite(text, size_t(length), 1, file) == 1;
    };
    try {
        PoolAnalysis analysis = rtos_get_msgpool_info(std::min(entries, maxEntries));
        line("%s", "Nr;App_name;Thread_name;Prio;EE_id;EU_id;Msg_cnt_in_q [size];Msg_cnt_owned "
                   "[size];Receiving_mode;\n");
        int number = 0;
        for (auto& thread : analysis.threads) {
            char eeName[20] = "<unknown>", euName[20] = "<unknown>";
            // Unlike in the printed analysis, a name that cannot be found does not affect the
            // result.
            AaProEeGetName(thread.euId, eeName, sizeof eeName);
            AaProEuGetName(thread.euId, euName, sizeof euName);
            line("%d;%s;%s;%02d;%d;%d;%zu;%zuB;%zu;%zuB;%s;\n", ++number, eeName, euName,
                 i32(AaProEuGetPri(thread.euId)), i32(thread.eeId), i32(thread.euId), size_t(thread.queued),
                 size_t(thread.queuedBytes), size_t(thread.owned), size_t(thread.ownedBytes),
                 RTOS_euStateGet(thread.euId));
        }
        line("%s", "\n");
        line("%s", "Nr;Message ID;Size;Count;\n");
        // Two rankings side by side: the i-th most frequent id and the i-th biggest size.
        for (size_t i = 0; i < analysis.common.size(); ++i)
            line("%d;0x%x;%d;%d;\n", int(i) + 1, u32(analysis.common[i].id),
                 i32(analysis.biggest[i].realSize), i32(analysis.common[i].count));
    } catch (const std::bad_alloc&) {
        // No return here, because the file must still be closed.
        written = false;
    }
    // AaFileClose comes first in the condition, so the file is closed even if writing failed.
    return AaFileClose(file) == 0 && written ? 1 : 0;
}
