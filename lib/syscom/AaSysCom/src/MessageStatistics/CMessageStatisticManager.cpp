#include "CMessageStatisticManager.h"
#include "AaAssert.h"
#include "AaClock.h"
#include "AaPro.h"
#include "AaSharedObject.h"
#include "AaShell.h"
#include "AaSysCom.h"
#include "AaSysComInternal.h"
#include "AaSysComStart.h"
#include "Print.h"
#include <cstdlib>
#include <ctime>
#include <functional>
#include <map>
#include <vector>

namespace AaSysCom {

namespace {

constexpr const char* objectName = "MsgSndStatsShm";

u32 now()
{
    return u32(std::time(nullptr));
}

// The name for an entry of the table of EUs, or an empty text.
std::string euName(u32 euId)
{
    constexpr const char* PREDEFINED_EU_NAMES[] = {"UnRegThread", "ForwardedMsg"};
    if (euId == CMessageStatisticManager::GetMaxEuid())
        return PREDEFINED_EU_NAMES[0];
    if (euId == 0)
        return PREDEFINED_EU_NAMES[1];
    char name[20] = "";
    return AaProEuGetName(euId, name, sizeof name) ? name : "";
}

struct Entries {
    const u32* counters;
    u32 count;
    bool named;

    std::string nameOf(u32 id) const { return named ? euName(id) : std::string(); }
    template <class Visit>
    void forEachUsed(Visit&& visit) const
    {
        for (u32 id = 0; id < count; ++id)
            if (const u32 sent = __atomic_load_n(&counters[id], __ATOMIC_RELAXED))
                visit(id, sent);
    }
};

Entries entriesOf(const SMessageStatistics& data, StatisticsToPrintAsTextMode which)
{
    if (which == StatisticsToPrintAsTextMode::MessageIds)
        return {data.byMessageId, u32(std::size(data.byMessageId)), false};
    return {data.byEuId, u32(std::size(data.byEuId)), true};
}

CMessageStatisticManager msgStatMgr;

} // namespace

constinit std::mutex CMessageStatisticManager::msgStatsLock;

CMessageStatisticManager* CMessageStatisticManager::GetInstance()
{
    return &msgStatMgr;
}

void CMessageStatisticManager::attach(SMessageStatistics* data)
{
    AA_ASSERT(0 != data && "0 != this->msgStatsData");
    __atomic_fetch_add(&data->attached, 1, __ATOMIC_RELAXED);
    attachedPid = AaProEeCurrent();
    msgStatsData = data;
    [[maybe_unused]] static const int atExit = std::atexit([] { msgStatMgr.detach(); });
}

void CMessageStatisticManager::InitCE()
{
    print.in(__func__).dbg("called");
    std::atomic<SMessageStatistics*> created{nullptr};
    if (aaCreateSharedObject(objectName, sizeof(SMessageStatistics)))
        aaMapSharedObject(created, objectName, sizeof(SMessageStatistics));
    if (created.load())
        created.load()->periodStart = now();
    attach(created);
}

void CMessageStatisticManager::InitEE()
{
    print.in(__func__).dbg("called, shared memory address: %p", static_cast<void*>(msgStatsData.load()));
    if (msgStatsData.load())
        return;
    std::atomic<SMessageStatistics*> found{nullptr};
    aaMapSharedObject(found, objectName, sizeof(SMessageStatistics));
    attach(found);
}

// Killed processes never detach, so the last process may not know that it is the last.
void CMessageStatisticManager::ExitCE()
{
    CleanUpShm(objectName);
}

// The mapping stays: other threads may still count while the process ends.
void CMessageStatisticManager::detach()
{
    SMessageStatistics* data = msgStatsData.exchange(nullptr);
    if (data && attachedPid == u32(getpid()) && __atomic_sub_fetch(&data->attached, 1, __ATOMIC_RELAXED) == 0)
        CleanUpShm(objectName);
}

void CMessageStatisticManager::CountMessageSend(u16 msgId)
{
    if (SMessageStatistics* data = msgStatsData.load(std::memory_order_relaxed))
        __atomic_fetch_add(&data->byMessageId[msgId], 1, __ATOMIC_RELAXED);
}
u32 CMessageStatisticManager::GetMessageSendCounter(u16 msgId) const
{
    const SMessageStatistics* data = msgStatsData.load(std::memory_order_relaxed);
    return data ? __atomic_load_n(&data->byMessageId[msgId], __ATOMIC_RELAXED) : 0;
}

void CMessageStatisticManager::CountMessageSendByEuid(u32 euId)
{
    if (euId == 0xFFFFFFFF)
        return;
    if (euId > GetMaxEuid()) { // on many machines, this is true for nearly every EU
        static constinit std::atomic<u64> silentUntil{0};
        const u64 now = aaNow();
        if (now >= silentUntil) {
            silentUntil = now + 60 * aaSecond; // before the print, which may send a message itself
            print.wrn("%s: euid: 0x%04x is too big. Can't increment counter", __func__, euId);
        }
        return;
    }
    if (SMessageStatistics* data = msgStatsData.load(std::memory_order_relaxed))
        __atomic_fetch_add(&data->byEuId[euId], 1, __ATOMIC_RELAXED);
}
u32 CMessageStatisticManager::GetMessageSendCounterByEuid(u32 euId) const
{
    if (euId > GetMaxEuid()) {
        print.wrn("%s: euid: 0x%04x is too big. Can't get counter", __func__, euId);
        return 0;
    }
    const SMessageStatistics* data = msgStatsData.load(std::memory_order_relaxed);
    return data ? __atomic_load_n(&data->byEuId[euId], __ATOMIC_RELAXED) : 0;
}

void CMessageStatisticManager::PrintStatistic(u32 flags)
{
    constexpr u32 shellText = 1, shellJson = 2, systemLog = 4, reset = 8;
    const std::lock_guard lock(msgStatsLock);
    print.in(__func__).dbg("passed flag 0x%08x", flags);
    SMessageStatistics* data = msgStatsData.load();
    if (!data)
        return;
    if (AaProGetPidMax() > GetMaxEuid())
        print.wrn("%s: Note: statistics for PID above %d will not be collected ", __func__,
                  int(GetMaxEuid()));
    if (flags & shellText)
        PrintStatisticAsText(*data, StatisticPrintMode::Shell);
    if (flags & shellJson)
        PrintStatisticAsJSON(*data);
    if (flags & systemLog)
        PrintStatisticAsText(*data, StatisticPrintMode::SystemLog);
    if (flags & reset) {
        for (u32& counter : data->byMessageId)
            __atomic_store_n(&counter, 0, __ATOMIC_RELAXED);
        for (u32& counter : data->byEuId)
            __atomic_store_n(&counter, 0, __ATOMIC_RELAXED);
        data->periodStart = now();
        if (!(flags & shellJson))
            AaShellPrint("\r\nMessage statistics reset.\r\n");
    }
}

void CMessageStatisticManager::PrintStatisticAsText(const SMessageStatistics& data, StatisticPrintMode mode)
{
    using Which = StatisticsToPrintAsTextMode;
    const u32 period = now() - data.periodStart;
    if (mode == StatisticPrintMode::Shell) {
        AaShellPrint("\r\n Statistics collection period: %u sec\r\n", period);
        AaShellPrint("MsgID    SentMsgCount\r\n");
        PrintAppropriateStatisticAsText(data, mode, Which::MessageIds);
        AaShellPrint("ThreadName-MsgEuID    SentEuIDMsgCount\r\n");
        PrintAppropriateStatisticAsText(data, mode, Which::EuIds);
        return;
    }
    print.inf("%s: Statistics collection period: %u sec", __func__, period);
    print.inf("%s: MsgID    SentMsgCount", __func__);
    PrintAppropriateStatisticAsText(data, mode, Which::MessageIds);
    print.inf("%s: EuidName-MsgEuid    SentEuIDMsgCount", __func__);
    PrintAppropriateStatisticAsText(data, mode, Which::EuIds);
}

// The busiest first; ids with the same count in ascending order.
void CMessageStatisticManager::PrintAppropriateStatisticAsText(const SMessageStatistics& data,
                                                               StatisticPrintMode mode,
                                                               StatisticsToPrintAsTextMode which)
{
    const Entries entries = entriesOf(data, which);
    std::map<u32, std::vector<u32>, std::greater<>> idsByCount;
    entries.forEachUsed([&](u32 id, u32 sent) { idsByCount[sent].push_back(id); });
    for (const auto& [sent, ids] : idsByCount)
        for (const u32 id : ids) {
            const std::string name = entries.nameOf(id);
            const char* dash = name.empty() ? "" : "-";
            if (mode == StatisticPrintMode::Shell)
                AaShellPrint("%s%s0x%04x    %u\r\n", name.c_str(), dash, u16(id), sent);
            else
                print.inf("%s: %s%s0x%04x %u", __func__, name.c_str(), dash, u16(id), sent);
        }
}

void CMessageStatisticManager::PrintStatisticAsJSON(const SMessageStatistics& data)
{
    using Which = StatisticsToPrintAsTextMode;
    AaShellPrint("[{\"Version\": \"2\",  ");
    AaShellPrint("\"Timestamp\": \"%u\",  ", now());
    AaShellPrint("\"ReportingEntity\" : \"AaSysCom\",  ");
    AaShellPrint("\"DataGroups\" : [{\"ReportingEntityName\" : \"QOX\" , \"value\" : [");
    AaShellPrint("{\"name\" : \"MsgIdCounters rx\", \"value\" : [  ");
    AaShellPrint("]},  ");
    AaShellPrint("{\"name\" : \"EuIdCounters rx\", \"value\" : [  ");
    AaShellPrint("]},  ");
    AaShellPrint("{\"name\" : \"MsgIdCounters tx\", \"value\" : [  ");
    PrintAppropriateStatisticAsJSON(data, Which::MessageIds);
    AaShellPrint("]},  ");
    AaShellPrint("{\"name\" : \"EuIdCounters tx\", \"value\" : [  ");
    PrintAppropriateStatisticAsJSON(data, Which::EuIds);
    AaShellPrint("]} ]}]}]\n");
}

void CMessageStatisticManager::PrintAppropriateStatisticAsJSON(const SMessageStatistics& data,
                                                               StatisticsToPrintAsTextMode which)
{
    const Entries entries = entriesOf(data, which);
    const char* separator = "";
    entries.forEachUsed([&](u32 id, u32 sent) {
        const std::string name = entries.nameOf(id);
        AaShellPrint("%s{\"name\" : \"%s%s0x%04x\" , \" value \": \"%u\"}", separator, name.c_str(),
                     name.empty() ? "" : "-", u16(id), sent);
        separator = ",  ";
    });
}

} // namespace AaSysCom

using AaSysCom::CMessageStatisticManager;

void AaSysComMsgStatsInitCE()
{
    CMessageStatisticManager::GetInstance()->InitCE();
}
void AaSysComMsgStatsInitEE()
{
    CMessageStatisticManager::GetInstance()->InitEE();
}
void aaSysComMsgStatsExitCE()
{
    CMessageStatisticManager::GetInstance()->ExitCE();
}
void aaSysComMsgStatsPrint(u32 flags)
{
    CMessageStatisticManager::GetInstance()->PrintStatistic(flags);
}
void AaSysComMsgStatsCountMessageSend(TAaSysComMsgId id)
{
    CMessageStatisticManager::GetInstance()->CountMessageSend(id);
}
void AaSysComMsgStatsCountMessageSendByEuid(u32 euId)
{
    CMessageStatisticManager::GetInstance()->CountMessageSendByEuid(euId);
}
u32 AaSysComMsgStatsGetMessageSendCounter(TAaSysComMsgId id)
{
    return CMessageStatisticManager::GetInstance()->GetMessageSendCounter(id);
}
u32 AaSysComMsgStatsGetMessageSendByEuidCounter(u32 euId)
{
    return CMessageStatisticManager::GetInstance()->GetMessageSendCounterByEuid(euId);
}
u32 AaSysComMsgStatsGetMaxEuid()
{
    return CMessageStatisticManager::GetMaxEuid();
}
