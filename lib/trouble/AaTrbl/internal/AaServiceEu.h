// An EU of the daemon that serves a fixed CPID. It has its address when start returns, so no request is lost.
#pragma once
#include "AaSysComServer.h"

class AaServiceEu {
public:
    struct Settings {
        const char* name;
        TAaSysComCpid cpid;
        u32 stackSize;
        TAaProEuPriority priority;
        bool isRealTime = false; // whatever the process's default
    };
    enum class Start { Running, NoEu, NoCpid };

    // serve makes its AaServer with stopRow among the rows and runs it.
    constexpr AaServiceEu(const Settings& settings, void (*serve)()) : settings_(settings), serve_(serve) {}
    Start start(u32& error);
    // Returns when the CPID is free.
    void stop();
    AaServer::Row stopRow(AaServer& server) const;

private:
    static u32 run(void* self);

    const Settings settings_;
    void (*const serve_)();
    struct SAaSem* changed_ = nullptr; // posted when the EU has its address or none, and at its end
    bool hasAddress_ = false;
    std::atomic<bool> isStopping_{false};
};
