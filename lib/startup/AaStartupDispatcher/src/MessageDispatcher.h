// Puts the handler tables of many clients on one dispatcher EU. Tables that come before the start wait for
// it.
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
    // For a CPID that the EU owns. It takes a new CPID in its own time, hence the attempts.
    bool bind(u16 cpid, const Handlers& handlers, u32 attempts, u32 periodMs);

private:
    bool registerWaiting();
    bool registerHandlers(u16 cpid, const Handlers& handlers);

    std::mutex lock_; // held by start, add and remove for their whole run
    SAaSysDispatcherInstance* instance_ = nullptr;
    std::map<u16, Handlers> waiting_;
};
