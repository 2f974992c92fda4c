// Until the dispatcher comes: no dispatcher can be created.
#include "AaSysDispatcher.h"

#define WEAK __attribute__((weak))

WEAK SAaSysDispatcherInstance* AaSysDispatcherSicEuCreate(u32 cpidCount, const u16* cpids, const char* euName,
                                                          u32 stackSize, u32 priority,
                                                          TAaSysDispatcherFunction initFunction,
                                                          void* initArgument,
                                                          TAaSysDispatcherHandler errorHandler)
{
    return nullptr;
}
WEAK u32 AaSysDispatcherSicEuDestroy(SAaSysDispatcherInstance** instance,
                                     TAaSysDispatcherFunction exitFunction, void* exitArgument)
{
    return {};
}
WEAK u32 AaSysDispatcherSicBind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count,
                                const SSysDispatcherSicHandler* handlers)
{
    return {};
}
WEAK u32 AaSysDispatcherSicUnbind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count,
                                  const u16* messageIds)
{
    return {};
}
WEAK u32 AaSysDispatcherSicEuCpidBind(SAaSysDispatcherInstance* instance, u16 cpid)
{
    return {};
}
WEAK u32 AaSysDispatcherSicEuCpidUnbind(SAaSysDispatcherInstance* instance, u16 cpid)
{
    return {};
}
WEAK SAaSysDispatcherWithParamInstance*
AaSysDispatcherWithParamSicEuCreate(u32 cpidCount, const u16* cpids, const char* euName, u32 stackSize,
                                    u32 priority, TAaSysDispatcherFunction initFunction, void* initArgument,
                                    TAaSysDispatcherWithParamHandler errorHandler, void* errorParameter)
{
    return nullptr;
}
WEAK u32 AaSysDispatcherWithParamSicEuDestroy(SAaSysDispatcherWithParamInstance** instance,
                                              TAaSysDispatcherFunction exitFunction, void* exitArgument)
{
    return {};
}
WEAK u32 AaSysDispatcherWithParamSicBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid, u32 count,
                                         const SSysDispatcherWithParamSicHandler* handlers)
{
    return {};
}
WEAK u32 AaSysDispatcherWithParamSicEuCpidBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid)
{
    return {};
}
WEAK u32 AaSysDispatcherWithParamSicEuCpidUnbind(SAaSysDispatcherWithParamInstance* instance, u16 cpid)
{
    return {};
}
