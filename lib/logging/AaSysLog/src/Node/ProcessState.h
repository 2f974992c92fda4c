// What this process knows of the logging service. Nothing here is ever destroyed: prints come until the very
// end.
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

    // Where the load levels change, in percent.
    u32 highWatermark = 70;
    u32 extraHighWatermark = 90;
    std::array<u32, 3> thresholds{5, 5, 5};
};
extern ProcessState aaSyslogProcess;

// The current log takes the print. For threads that are counted in PrintersInside.
bool aaSyslogTakes(u32 severity, u32 priority);

// Lives while its thread is inside a print. The threads inside are counted, so that a log is not unmapped or
// frozen under them. Spread over several cache lines: printing threads would otherwise wait for one.
class PrintersInside {
public:
    PrintersInside() : slot_(slots[aaPrinterThreadId() % slots.size()].count) { slot_.fetch_add(1); }
    ~PrintersInside() { leave(); }
    void leave() // before the end: this print does not touch the logs
    {
        if (inside_)
            slot_.fetch_sub(1, std::memory_order_release);
        inside_ = false;
    }
    PrintersInside(const PrintersInside&) = delete;
    PrintersInside& operator=(const PrintersInside&) = delete;

    static i32 count();
    static void forget();
    // Waits at most a second; false when some are still inside.
    static bool waitUntilNone();

private:
    struct alignas(64) Slot {
        std::atomic<i32> count{0};
    };
    static std::array<Slot, 16> slots;
    std::atomic<i32>& slot_;
    bool inside_ = true;
};
