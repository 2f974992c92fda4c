// This process's state of the logging service. It is never destroyed, because the process prints until its
// very end.
#pragma once
#include "SharedState.h"
#include "Print/Printer.h"
#include <array>
#include <atomic>

struct ProcessState {
    std::atomic<SAaSysLogShared*> shared{nullptr};
    std::atomic<CSyslogFilter*> filter{nullptr};    // the node's; a private copy once the process shuts down
    std::atomic<SAaSysLogBuffer*> current{nullptr}; // the log domain that prints go to
    std::atomic<u32> domain{AASYSLOG_DOMAIN_COUNT}; // its id, 33 before there is one
    std::array<std::atomic<SAaSysLogBuffer*>, AASYSLOG_DOMAIN_COUNT> buffers{}; // mapped so far

    // The load levels change at these percentages.
    u32 highWatermark = 70;
    u32 extraHighWatermark = 90;
    std::array<u32, 3> thresholds{5, 5, 5};
};
extern ProcessState aaSyslogProcess;

// True if the current log takes the print. Only for threads counted in PrintersInside.
bool aaSyslogTakes(u32 severity, u32 priority);

// Exists while its thread is inside a print. These threads are counted, so that no log is unmapped or frozen
// while they use it. The counters are on several cache lines, so that printing threads don't slow each other
// down.
class PrintersInside {
public:
    PrintersInside() : slot_(slots[aaPrinterThreadId() % slots.size()].count) { slot_.fetch_add(1); }
    ~PrintersInside() { leave(); }
    void leave() // early, for a print that does not use the logs
    {
        if (inside_)
            slot_.fetch_sub(1, std::memory_order_release);
        inside_ = false;
    }
    PrintersInside(const PrintersInside&) = delete;
    PrintersInside& operator=(const PrintersInside&) = delete;

    static i32 count();
    static void forget();
    // Waits at most a second; false if threads are still inside.
    static bool waitUntilNone();

private:
    struct alignas(64) Slot {
        std::atomic<i32> count{0};
    };
    static std::array<Slot, 16> slots;
    std::atomic<i32>& slot_;
    bool inside_ = true;
};
