// The applications that run, as far as they told the daemon. An entry remembers when its process started, so
// that another process with the same number is never taken for it.
#pragma once
#include "AaBase.h"
#include "EeEvent.h"
#include <condition_variable>
#include <map>
#include <mutex>
#include <string>

class EeMonitor {
public:
    struct Ee {
        std::string name;
        u64 startTime;
    };
    using Ees = std::map<int, Ee>;

    // Serves the socket until a stop event comes. False when the socket can't be opened.
    bool monitor(const char* path);
    bool handle(const EE_InfoEvent& event); // false on a stop event

    void endOthers(); // those outside the daemon's process group, and from now on whoever comes
    bool isTerminated(int pid, const Ee& ee); // then it is dropped
    Ees all();
    static constexpr size_t many = 32; // from then on it looks for dead ones
    bool waitUntilAllTerminated(u32 timeoutMs);

private:
    void add(int pid, const std::string& name);
    void remove(int pid, const std::string& name);

    std::mutex lock_;
    std::condition_variable empty_;
    Ees ees_;
    bool ending_ = false;
};
