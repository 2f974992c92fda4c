// The monitors' threads and the records through which they are started, watched and stopped.
#pragma once
#include "SharedData.h"

namespace aaSysInfo {

enum ThreadStatus : u32 { starting = 0, running = 1, notActive = 2 };

struct ThreadParams {
    std::atomic<u32> threadStatus = notActive;
    std::atomic<u32> terminateThread = false;
    SharedData* sysInfoShared = nullptr; // of the memory threads

    void setStatus(ThreadStatus status)
    {
        threadStatus = status;
        wakeWaiters(threadStatus);
    }
    // Ends early when the thread is told to stop.
    void sleep(u64 milliseconds) const
    {
        awaitChange(terminateThread, false, aaNow() + milliseconds * aaMillisecond);
    }
};

// A thread's first object: however the thread ends, the last thing it does is to say so.
class ExitHandler {
public:
    explicit ExitHandler(void* params) : params(*static_cast<ThreadParams*>(params)) {}
    ~ExitHandler();
    ExitHandler(const ExitHandler&) = delete;
    ExitHandler& operator=(const ExitHandler&) = delete;

    ThreadParams& params;
};

void applyIdlePolicy(); // where the nice level asks for it
// The sleep that keeps the pace of sampling; a whole period after a sample that took longer than one.
void sleepUntilNextSample(const char* thread, u32 severity, const ThreadParams& params, u32 sampleId,
                          const Stopwatch& sampleTimer, u32 samplingTime);

// Whether the files have to be looked at, and when a monitor gives up because they stay above their limits.
class QuotaWatch {
public:
    void request() { pending_ = true; }
    bool pending() const { return pending_; }
    // Takes the outcome of a check. False when the monitor has to end.
    bool goOn(const char* thread, bool succeeded);

private:
    bool pending_ = false;
    u32 errors_ = 0;
};

u32 MemoryCeThread(void* params);
u32 CPUCeThread(void* params);
u32 SyscomCeThread(void* params);
u32 EeThread(void* params);

// The quota file is read again before the next sample.
void reloadMemoryConfigurationXml();
void reloadCPUConfigurationXml();

} // namespace aaSysInfo
