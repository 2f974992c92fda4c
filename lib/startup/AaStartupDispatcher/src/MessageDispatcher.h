// Serves the handler tables of many clients in one dispatcher EU. Tables that are added before the start are
// registered at the start.
#pragma once
#include "AaStartupDispatcher.h"
#include <map>
#include <mutex>
#include <vector>

class MessageDispatcher {
public:
    using Handlers = std::vector<SSysDispatcherSicHandler>;

    bool start(u16 cpid, u32 stackSize);
    bool addHandlers(u16 cpid, const SSysDispatcherSicHandler* handlers, u32 count);
    bool removeHandlers(u16 cpid);
    // The EU must own the CPID. It takes over a new CPID in its own thread, so the first attempts may fail.
    bool bind(u16 cpid, const Handlers& handlers, u32 attempts, u32 periodMs);

private:
    bool registerWaiting();
    bool registerHandlers(u16 cpid, const Handlers& handlers);

    std::mutex lock_; // held during start, addHandlers and removeHandlers
    SAaSysDispatcherInstance* instance_ = nullptr;
    std::map<u16, Handlers> waiting_;
};
