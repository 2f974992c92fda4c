/* An EU that receives the messages of up to 8 CPIDs and calls the handler bound to each message id.

   A handler gets a pointer to the message handle. It returns a reply to be sent, or NULL. It may also send,
   forward or destroy the received message, and then clears the handle; otherwise, the message is destroyed
   afterwards. So never return the received message without clearing the handle. Functions that change a
   running dispatcher only queue the change, which takes effect after the messages that were queued earlier.
   They return 0 on success, 1 if refused. */
#ifndef AA_SYS_DISPATCHER_H
#define AA_SYS_DISPATCHER_H

#include "AaSysComTypes.h"

#define AASYSDISPATCHER_MAX_CPIDS 8

typedef void (*TAaSysDispatcherFunction)(void* argument);

typedef void* (*TAaSysDispatcherHandler)(void** message);
typedef struct SSysDispatcherSicHandler {
    u16 messageId;
    TAaSysDispatcherHandler handler;
} SSysDispatcherSicHandler;

typedef struct SAaSysDispatcherInstance SAaSysDispatcherInstance;

/* Returns NULL if the EU cannot start or register all CPIDs. initFunction (may be NULL) runs in the new EU
   first. The error handler (may be NULL) gets every message without a handler. */
AA_API SAaSysDispatcherInstance* AaSysDispatcherSicEuCreate(u32 cpidCount, const u16* cpids,
                                                            const char* euName, u32 stackSize, u32 priority,
                                                            TAaSysDispatcherFunction initFunction,
                                                            void* initArgument,
                                                            TAaSysDispatcherHandler errorHandler);
/* Clears *instance. exitFunction (may be NULL) runs in the EU before it ends. */
AA_API u32 AaSysDispatcherSicEuDestroy(SAaSysDispatcherInstance** instance,
                                       TAaSysDispatcherFunction exitFunction, void* exitArgument);
AA_API u32 AaSysDispatcherSicBind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count,
                                  const SSysDispatcherSicHandler* handlers);
AA_API u32 AaSysDispatcherSicUnbind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count,
                                    const u16* messageIds);
AA_API u32 AaSysDispatcherSicEuCpidBind(SAaSysDispatcherInstance* instance, u16 cpid);
AA_API u32 AaSysDispatcherSicEuCpidUnbind(SAaSysDispatcherInstance* instance, u16 cpid);

/* Dispatchers whose handlers get a parameter. The error handler must not be NULL. */
typedef void* (*TAaSysDispatcherWithParamHandler)(void** message, void* parameter);
typedef struct SSysDispatcherWithParamSicHandler {
    u16 messageId;
    TAaSysDispatcherWithParamHandler handler;
    void* parameter;
} SSysDispatcherWithParamSicHandler;

typedef struct SAaSysDispatcherWithParamInstance SAaSysDispatcherWithParamInstance;

AA_API SAaSysDispatcherWithParamInstance*
AaSysDispatcherWithParamSicEuCreate(u32 cpidCount, const u16* cpids, const char* euName, u32 stackSize,
                                    u32 priority, TAaSysDispatcherFunction initFunction, void* initArgument,
                                    TAaSysDispatcherWithParamHandler errorHandler, void* errorParameter);
AA_API u32 AaSysDispatcherWithParamSicEuDestroy(SAaSysDispatcherWithParamInstance** instance,
                                                TAaSysDispatcherFunction exitFunction, void* exitArgument);
AA_API u32 AaSysDispatcherWithParamSicBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid, u32 count,
                                           const SSysDispatcherWithParamSicHandler* handlers);
AA_API u32 AaSysDispatcherWithParamSicEuCpidBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid);
AA_API u32 AaSysDispatcherWithParamSicEuCpidUnbind(SAaSysDispatcherWithParamInstance* instance, u16 cpid);

#endif
