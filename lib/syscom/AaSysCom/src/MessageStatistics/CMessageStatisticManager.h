// Counters of sent messages for the whole node, by message id and by sending EU, in shared memory. Counting
// is one atomic addition; printing and resetting are serialised within a process.
#pragma once
#include "AaSysComTypes.h"
#include <atomic>
#include <mutex>
#include <string>

namespace AaSysCom {

enum class StatisticPrintMode : u32 { Shell = 0, SystemLog = 2 };
enum class StatisticsToPrintAsTextMode : u32 { MessageIds = 0, EuIds = 1 };

// The shared object "MsgSndStatsShm".
struct SMessageStatistics {
    u32 byMessageId[0x10000];
    u32 byEuId[0x10001]; // the last one: messages from other nodes
    u32 attached;        // processes that use it
    u32 periodStart;     // seconds since the epoch
};
static_assert(sizeof(SMessageStatistics) == 524300 && offsetof(SMessageStatistics, byEuId) == 262144 &&
                  offsetof(SMessageStatistics, attached) == 524292,
              "every process of the node counts into it");

class CMessageStatisticManager {
public:
    static CMessageStatisticManager* GetInstance();
    static u32 GetMaxEuid() { return 0x10000; }

    void InitCE();
    void InitEE();
    void ExitCE();

    void CountMessageSend(u16 msgId);
    u32 GetMessageSendCounter(u16 msgId) const;
    void CountMessageSendByEuid(u32 euId);
    u32 GetMessageSendCounterByEuid(u32 euId) const;

    // 1 text to the shell, 2 JSON to the shell, 4 text to the system log, 8 reset afterwards.
    void PrintStatistic(u32 flags);

private:
    void attach(SMessageStatistics* data);
    void detach();
    // These take the counters as an argument, because the process may detach from them while they print.
    void PrintStatisticAsText(const SMessageStatistics& data, StatisticPrintMode mode);
    void PrintAppropriateStatisticAsText(const SMessageStatistics& data, StatisticPrintMode mode,
                                         StatisticsToPrintAsTextMode which);
    void PrintStatisticAsJSON(const SMessageStatistics& data);
    void PrintAppropriateStatisticAsJSON(const SMessageStatistics& data, StatisticsToPrintAsTextMode which);

    std::atomic<SMessageStatistics*> msgStatsData{nullptr};
    u32 attachedPid = 0;
    static std::mutex msgStatsLock;
};

} // namespace AaSysCom
