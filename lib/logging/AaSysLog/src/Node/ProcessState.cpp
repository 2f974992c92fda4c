#include "ProcessState.h"
#include "AaAtFork.h"
#include "AaLinuxSysLog.h"
#include <unistd.h>

constinit ProcessState aaSyslogProcess;
constinit std::array<PrintersInside::Slot, 16> PrintersInside::slots;

// A forked child does not have the parent's printing threads.
[[maybe_unused]] static const int atFork = aaAtFork(nullptr, nullptr, PrintersInside::forget);

void PrintersInside::forget()
{
    for (Slot& slot : slots)
        slot.count = 0;
}

i32 PrintersInside::count()
{
    i32 sum = 0;
    for (Slot& slot : slots)
        sum += slot.count.load(std::memory_order_seq_cst);
    return sum;
}

bool PrintersInside::waitUntilNone()
{
    constexpr char name[] = "CSyslogStorage_WaitForThreadsToExitCriticalSection";
    aaLinuxSysLog(LOG_INFO, "%s: IN blockThreads = %d", name, count());
    for (int i = 0; i < 100 && count() > 0; ++i)
        usleep(10000);
    i32 left = count();
    aaLinuxSysLog(left > 0 ? LOG_ERR : LOG_INFO, "%s: OUT blockThreads = %d", name, left);
    return left <= 0;
}

SAaSysLogShared* aaSyslogShared()
{
    return aaSyslogProcess.shared.load(std::memory_order_acquire);
}

CSyslogStorage* aaSyslogCurrentStorage()
{
    SAaSysLogBuffer* buffer = aaSyslogProcess.current.load(std::memory_order_acquire);
    return buffer ? &buffer->storage : nullptr;
}

SharedU32* aaSyslogConsumerSleeps()
{
    SAaSysLogShared* shared = aaSyslogShared();
    auto* file = reinterpret_cast<char*>(aaSyslogProcess.buffers[AASYSLOG_DOMAIN_DEFAULT].load());
    if (!shared || !file)
        return nullptr;
    const u32 words = shared->runtimeBinSize[AASYSLOG_DOMAIN_DEFAULT] / sizeof(SharedU32);
    return reinterpret_cast<SharedU32*>(file) + words - 1;
}

CSyslogPrint aaSyslogFormatter()
{
    if (SAaSysLogBuffer* buffer = aaSyslogProcess.current.load(std::memory_order_acquire))
        return buffer->print;
    CSyslogPrint formatter;
    formatter.construct("LINUX");
    return formatter;
}
