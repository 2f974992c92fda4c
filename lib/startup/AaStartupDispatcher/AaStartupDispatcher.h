/* One EU of the daemon that serves the messages of many small clients, each with a CPID of its own. */
#ifndef AA_STARTUP_DISPATCHER_H
#define AA_STARTUP_DISPATCHER_H

#include "AaSysDispatcher.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

/* The rows are copied. */
typedef struct SAaStartupDispatcherHandlers {
    const SSysDispatcherSicHandler* handlers;
    u32 count;
} SAaStartupDispatcherHandlers;

/* A client may come before the dispatcher has started. 1 done, 0 refused. */
AA_API i32 AaStartup_AddDispatcherClient(u16 cpid, const SAaStartupDispatcherHandlers* handlers);
AA_API i32 AaStartup_RemoveDispatcherClient(u16 cpid);

/* Start, called by the start-up service only. */
AA_API bool AaStartupStartMessageDispatcherThread(u16 cpid, u32 stackSize);
/* For the CPID that the dispatcher was started with. */
AA_API bool AaStartup_BindMsgHandlersToCpid(u16 cpid, const SAaStartupDispatcherHandlers* handlers);

#endif
