/* One EU of the daemon that serves the messages of many small clients. Each client has its own CPID. */
#ifndef AA_STARTUP_DISPATCHER_H
#define AA_STARTUP_DISPATCHER_H

#include "AaSysDispatcher.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

/* A client's message handlers. The service copies them. */
typedef struct SAaStartupDispatcherHandlers {
    const SSysDispatcherSicHandler* handlers;
    u32 count;
} SAaStartupDispatcherHandlers;

/* May also be called before the dispatcher starts. Return 1, or 0 on failure. */
AA_API i32 AaStartup_AddDispatcherClient(u16 cpid, const SAaStartupDispatcherHandlers* handlers);
AA_API i32 AaStartup_RemoveDispatcherClient(u16 cpid);

/* Start, called by the start-up service only. */
AA_API bool AaStartupStartMessageDispatcherThread(u16 cpid, u32 stackSize);
/* Sets the handlers of the CPID with which the dispatcher was started. */
AA_API bool AaStartup_BindMsgHandlersToCpid(u16 cpid, const SAaStartupDispatcherHandlers* handlers);

#endif
