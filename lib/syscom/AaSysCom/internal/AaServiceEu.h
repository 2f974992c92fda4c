// An EU of the daemon that serves fixed CPIDs. It owns them when start() returns, so no request is lost.
//
//     void serve();
//     constinit AaServiceEu service({"ExampleThread", {EXAMPLE_CPID}, 2048, 12}, serve);
//     if (service.start() == AaServiceEu::Start::NoCpid) ...
//
// start() waits for the registration. Do everything that takes time or needs other services in serve().
#pragma once
#include "AaSysComServer.h"

class AaServiceEu {
public:
    struct Settings {
        const char* name;
        TAaSysComCpid cpids[3]; // unused ones are 0
        u32 stackSize;
        TAaProEuPriority priority;
        std::optional<EAaProEuSchedulingPolicy> policy = {}; // without it: the process's default
        i32 niceness = 0;                                    // only with a policy
    };
    enum class Start { Running, NoEu, NoCpid };

    constexpr AaServiceEu(const Settings& settings, void (*serve)()) : settings_(settings), serve_(serve) {}
    // error: why the EU could not be created.
    Start start(u32* error = nullptr);
    // Ends the EU and returns when its CPIDs are free. The EU's AaServer needs the row stopRow().
    void stop();
    AaServer::Row stopRow(AaServer& server) const;

private:
    struct Starting;
    static u32 run(void* starting);
    bool takeCpids(Starting& starting);
    void releaseCpids() const;

    const Settings settings_;
    void (*const serve_)();
    std::atomic<TAaProEuId> serving_{0};
    std::atomic<bool> isStopping_{false};
};
