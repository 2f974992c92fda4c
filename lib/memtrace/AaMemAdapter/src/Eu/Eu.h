// Shared by the adapter's EUs: the address, the answer to the shutdown request, and the wait for the next
// deadline. Each EU keeps its own deadlines. A change of its settings only wakes it. Extra ticks have no
// effect.
#pragma once
#include "AaSysComServer.h"
#include "Settings.h"
#include <chrono>

namespace aamemadapter {

using Clock = std::chrono::steady_clock;
constexpr Clock::time_point never = Clock::time_point::max();

inline Clock::time_point after(u32 seconds)
{
    return Clock::now() + std::chrono::seconds(seconds);
}

// The payload of AAMEMADAPTER_TIMEOUT_IND_MSG.
enum class Timeout : u32 { Look = 0, Statistics = 1, FillLevel = 2 };

class Eu {
public:
    struct Identity {
        const char* name;
        u32 priority;
        const char* function; // prints start with these two
        const char* title;
        TAaSysComMsgId tick;
    };

    constexpr explicit Eu(const Identity& identity) : identity_(identity) {}
    void start();
    void stop();
    void wake() const;
    TAaSysComSicad address() const { return address_; } // 0 while it doesn't run
    bool isStopping() const { return isStopping_; }

protected:
    ~Eu() = default;
    virtual std::vector<AaServer::Row> begin() = 0; // returns the messages that it serves, including the tick
    // Called after every message and deadline, once the configuration is complete. Does what is due and
    // returns the next deadline.
    virtual Clock::time_point look() = 0;
    virtual void end() {}

    static const char* role();
    void debug(const char* what) const
    {
        print.dbg("%s: %s - %s", identity_.function, identity_.title, what);
    }

    const Identity& identity_;

private:
    TAaSysComCpid tryToRegister() const;
    void run();
    void serve();

    std::atomic<TAaSysComSicad> address_{0};
    std::atomic<bool> isStopping_{false};
};

Eu& runtimeObserver();
Eu& runtimeTracer();
Eu& controller();

} // namespace aamemadapter
