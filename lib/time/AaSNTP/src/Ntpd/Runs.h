// Runs ntpd: once to set the clock, then as a daemon. When that ends, both runs are repeated. An EU waits for
// the end of each run and then wakes the service EU by message. Any program can send this message, so the
// service checks the run's own record.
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
    void goOn(); // call it when a run or a pause has ended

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
