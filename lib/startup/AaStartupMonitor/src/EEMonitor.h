// The running applications that have notified the daemon. An entry contains the start time of its process, to
// distinguish it from a later process with the same id.
#pragma once
#include "AaBase.h"
#include "EeEvent.h"
#include <condition_variable>
#include <map>
#include <mutex>
#include <string>

class EEMonitor {
public:
    struct Ee {
        std::string name;
        u64 startTime;
    };
    using Ees = std::map<int, Ee>;
    // From this number of entries on, each new one removes those of killed applications.
    static constexpr size_t many = 32;

    // Serves the socket until a stop event arrives. Returns false if the socket cannot be opened.
    bool monitor(const char* path);
    bool handle(const EE_InfoEvent& event); // false on a stop event

    // Ends the applications outside the daemon's process group, and from now on each one that starts.
    void endOthers();
    bool isEETerminated(int pid, const Ee& ee); // if so, also removes the entry
    Ees getAllEEs();
    // Returns false after the time-out.
    bool waitTillAllEEsAreTerminated(u32 timeoutMs);

private:
    void add(int pid, const std::string& name);
    void remove(int pid, const std::string& name);

    std::mutex lock_;
    std::condition_variable empty_;
    Ees ees_;
    bool ending_ = false;
};
