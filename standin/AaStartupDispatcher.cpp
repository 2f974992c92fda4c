// One dispatcher EU for the daemon's own CPID; other clients are refused.
#include "AaStartupDispatcher.h"

#define WEAK __attribute__((weak))

namespace {
SAaSysDispatcherInstance* instance;
}

WEAK bool AaStartupStartMessageDispatcherThread(u16 cpid, u32 stackSize)
{
    instance = AaSysDispatcherSicEuCreate(1, &cpid, "CommmonMsgDispatcherThread", stackSize, 12, nullptr, nullptr,
                                          nullptr);
    return instance;
}
WEAK bool AaStartup_BindMsgHandlersToCpid(u16 cpid, const SAaStartupDispatcherHandlers* handlers)
{
    return instance && AaSysDispatcherSicBind(instance, cpid, handlers->count, handlers->handlers) == 0;
}
WEAK i32 AaStartup_AddDispatcherClient(u16, const SAaStartupDispatcherHandlers*) { return 0; }
WEAK i32 AaStartup_RemoveDispatcherClient(u16) { return 0; }
