/*
 * Forwards each C call to DispatcherRequests for one of two variants, and supplies the functions
 * that run in a new EU. A create call passes such a function on; it builds a DispatcherEu on the
 * EU's stack, starts it and stays in its message loop until a terminate order. The other calls
 * check their arguments against the instance with the variant's lock held, then queue an order to
 * that EU. The EU releases the instance after a terminate order, the creator after a failed start.
 */
#include "Requests.h"

// All dispatchers of a variant share its lock, so it is held only for short checks and table
// swaps.
std::mutex PlainDispatcher::lock;
std::mutex ParameterDispatcher::lock;

namespace {

// The argument points to the instance pointer, not to the instance itself. After a failed start,
// the creator releases the instance. If the transport ended first, it stays allocated, because
// callers may still hold it.
template <class V>
void runDispatcher(void* argument)
{
    auto* instance = *static_cast<typename V::Instance**>(argument);
    DispatcherEu<V> eu(*instance);
    if (!eu.start() || !eu.run())
        return;
    // terminate() has already released the handler tables, so clearing loses nothing. It also
    // resets self, which order() compares with the instance's address.
    std::memset(static_cast<void*>(instance), 0, sizeof *instance);
    AaMemUnRef(&instance);
}

// Returns 0 even if the start failed: the creator learns the outcome from the instance's state.
u32 SysSicDispatcherEu(void* euPtr)
{
    AA_ASSERT(euPtr != NULL);
    runDispatcher<PlainDispatcher>(euPtr);
    return 0;
}

u32 SysSicDispatcherWithParamEu(void* euPtr)
{
    AA_ASSERT(euPtr != GLO_NULL);
    runDispatcher<ParameterDispatcher>(euPtr);
    return 0;
}

// Stands in for a NULL error handler, so the EU can call the error handler without a check. It
// leaves the handle set and returns no reply, so the message is destroyed unanswered.
void* ErrorHandler(void**)
{
    return nullptr;
}

using Plain = DispatcherRequests<PlainDispatcher>;
using WithParam = DispatcherRequests<ParameterDispatcher>;

} // namespace

SAaSysDispatcherInstance* AaSysDispatcherSicEuCreate(u32 cpidCount, const u16* cpids, const char* euName,
                                                     u32 stackSize, u32 priority,
                                                     TAaSysDispatcherFunction initFunction,
                                                     void* initArgument, TAaSysDispatcherHandler errorHandler)
{
    return Plain::create(cpidCount, cpids, euName, stackSize, priority, initFunction, initArgument,
                         errorHandler ? errorHandler : ErrorHandler, nullptr, SysSicDispatcherEu);
}
u32 AaSysDispatcherSicEuDestroy(SAaSysDispatcherInstance** instance, TAaSysDispatcherFunction exitFunction,
                                void* exitArgument)
{
    return Plain::destroy(instance, exitFunction, exitArgument);
}
u32 AaSysDispatcherSicBind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count,
                           const SSysDispatcherSicHandler* handlers)
{
    return Plain::bind(instance, cpid, count, handlers);
}
u32 AaSysDispatcherSicUnbind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count, const u16* messageIds)
{
    return Plain::unbind(instance, cpid, count, messageIds);
}
u32 AaSysDispatcherSicEuCpidBind(SAaSysDispatcherInstance* instance, u16 cpid)
{
    return Plain::bindCpid(instance, cpid);
}
u32 AaSysDispatcherSicEuCpidUnbind(SAaSysDispatcherInstance* instance, u16 cpid)
{
    return Plain::unbindCpid(instance, cpid);
}

SAaSysDispatcherWithParamInstance*
AaSysDispatcherWithParamSicEuCreate(u32 cpidCount, const u16* cpids, const char* euName, u32 stackSize,
                                    u32 priority, TAaSysDispatcherFunction initFunction, void* initArgument,
                                    TAaSysDispatcherWithParamHandler errorHandler, void* errorParameter)
{
    // There is no default handler in this variant, and callError() calls the pointer unchecked. So
    // NULL is refused before anything is allocated.
    if (!errorHandler)
        return nullptr;
    return WithParam::create(cpidCount, cpids, euName, stackSize, priority, initFunction, initArgument,
                             errorHandler, errorParameter, SysSicDispatcherWithParamEu);
}
u32 AaSysDispatcherWithParamSicEuDestroy(SAaSysDispatcherWithParamInstance** instance,
                                         TAaSysDispatcherFunction exitFunction, void* exitArgument)
{
    return WithParam::destroy(instance, exitFunction, exitArgument);
}
u32 AaSysDispatcherWithParamSicBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid, u32 count,
                                    const SSysDispatcherWithParamSicHandler* handlers)
{
    return WithParam::bind(instance, cpid, count, handlers);
}
u32 AaSysDispatcherWithParamSicEuCpidBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid)
{
    return WithParam::bindCpid(instance, cpid);
}
u32 AaSysDispatcherWithParamSicEuCpidUnbind(SAaSysDispatcherWithParamInstance* instance, u16 cpid)
{
    return WithParam::unbindCpid(instance, cpid);
}
