// The monitors' threads and the records through which they are started, watched and stopped.
#pragma once
#include "SharedData.h"

namespace aaSysInfo {

enum ThreadStatus : u32 { starting = 0, running = 1, notActive = 2 };

struct ThreadParams {
    std::atomic<u32> threadStatus = notActive;
    std::atomic<u32> terminateThread = false;
    SharedData* sysInfoShared = nullptr; // only for the memory threads

    void setStatus(ThreadStatus status)
    {
        threadStatus = status;
        wakeWaiters(threadStatus);
    }
    // Ends early if the thread must stop.
    void sleep(u64 milliseconds) const
    {
        awaitChange(terminateThread, false, aaNow() + milliseconds * aaMillisecond);
    }
};

// The first object in each thread. However the thread ends, this reports the end as its last step.
class ExitHandler {
public:
    explicit ExitHandler(void* params) : params(*static_cast<ThreadParams*>(params)) {}
    ~ExitHandler();
    ExitHandler(const ExitHandler&) = delete;
    ExitHandler& operator=(const ExitHandler&) = delete;

    ThreadParams& params;
};

void applyIdlePolicy(); // where the nice level asks for it
// Sleeps until the next sample is due. If the last sample took longer than a period, it sleeps for a whole
// one.
void sleepUntilNextSample(const char* thread, u32 severity, const ThreadParams& params, u32 sampleId,
                          const Stopwatch& sampleTimer, u32 samplingTime);

// Remembers that the files must be checked, and ends a monitor whose files stay above their limits.
class QuotaWatch {
public:
    void request() { pending_ = true; }
    bool pending() const { return pending_; }
    // Takes the result of a check. Returns false if the monitor must end.
    bool goOn(const char* thread, bool succeeded);

private:
    bool pending_ = false;
    u32 errors_ = 0;
};

u32 MemoryCeThread(void* params);
u32 CPUCeThread(void* params);
u32 SyscomCeThread(void* params);
u32 EeThread(void* params);

// These make a monitor read the quota file again before its next sample.
void reloadMemoryConfigurationXml();
void reloadCPUConfigurationXml();

} // namespace aaSysInfo
