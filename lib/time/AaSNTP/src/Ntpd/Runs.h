// The runs of ntpd: a one-shot run until it has set the clock, then the standard run, and from the beginning
// when that ends. Each has an EU of its own that waits for the program and then wakes the service EU. Anybody
// can send that message, so what counts is the run's own record.
#pragma once
#include "AaSysTimer.h"
#include "Configuration.h"
#include <atomic>
#include <memory>

namespace sntp {

struct Run {
    bool isOneShot;
    std::string arguments;
    u64 startedAt;
    u32 waitStatus = 0;
    std::atomic<bool> hasEnded = false;
};

class Runs {
public:
    explicit Runs(const Configuration& configuration) : configuration_(configuration) {}

    bool isRunning() const { return run_ || pauseTimer_; }
    bool isStandard() const { return run_ && !run_->isOneShot; }
    u32 appStatus() const { return isStandard() ? 1 : isRunning() ? 2 : 0; } // for prints
    u32 starts() const { return starts_; }

    EAaSNTPRetVal startOneShot();
    EAaSNTPRetVal startStandard();
    EAaSNTPRetVal stop();
    void goOn(); // when a run or a pause has ended

private:
    EAaSNTPRetVal launch(bool isOneShot);
    EAaSNTPRetVal kill();
    void oneShotEnded(const Run& run);
    void standardEnded(const Run& run);
    void pause();

    const Configuration& configuration_;
    std::shared_ptr<Run> run_;
    u32 starts_ = 0;
    TAaSysTimerId pauseTimer_ = 0;
    u32 pauseSeconds_ = 0;
    u64 pauseEnd_ = 0;
};

} // namespace sntp
