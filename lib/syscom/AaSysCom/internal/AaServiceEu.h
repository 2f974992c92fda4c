// An EU of the daemon that serves fixed CPIDs. It has them when start returns, so no request is lost.
//
//     void serve();
//     constinit AaServiceEu service({"ExampleThread", {EXAMPLE_CPID}, 2048, 12}, serve);
//     if (service.start() == AaServiceEu::Start::NoCpid) ...
//
// Nothing but the registration is awaited: what takes its time, or needs others, belongs into serve.
#pragma once
#include "AaSysComServer.h"

class AaServiceEu {
public:
    struct Settings {
        const char* name;
        TAaSysComCpid cpids[3]; // those after the last are 0
        u32 stackSize;
        TAaProEuPriority priority;
        std::optional<EAaProEuSchedulingPolicy> policy = {}; // else the process's default
        i32 niceness = 0;                                    // with a policy
    };
    enum class Start { Running, NoEu, NoCpid };

    constexpr AaServiceEu(const Settings& settings, void (*serve)()) : settings_(settings), serve_(serve) {}
    // The error tells why there is no EU.
    Start start(u32* error = nullptr);
    // For an EU whose AaServer has stopRow among its rows. Returns when the CPIDs are free.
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
