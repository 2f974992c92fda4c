// EUs that have their queue before their creator goes on.
#include "AaRTOSApi.h"
#include "AaSemLock.h"
#include "AaSysComInternal.h"
#include "Print.h"
#include <cstdlib>
#include <memory>

namespace {

struct Free {
    void operator()(void* p) const { std::free(p); }
};
using Argument = std::unique_ptr<void, Free>;

// What the creator hands to the new EU. It is a local variable of createAndStart, which therefore
// must not return before the new EU has read it.
struct StartBlock {
    TAaProEuEntryPoint entry;
    void* argument; // the new EU's own copy when size is not 0
    u32 size;
    SAaSem* ready;
};

u32 AaSysComEuInit(void* startBlock)
{
    // The block may be invalid as soon as the creator is woken, so its fields are copied before
    // that.
    const StartBlock start = *static_cast<const StartBlock*>(startBlock);
    // Frees the argument copy when the entry point returns. With size 0 the pointer is still the
    // caller's, and nothing is freed.
    const Argument copy(start.size ? start.argument : nullptr);
    {
        // Declared first and so destroyed last: the creator is woken after the queue creation has
        // run and stays has ended.
        const AaSemPostAtEnd ready(start.ready);
        const AaRtos::ThreadStays stays; // the creator may wait for something that the entry point does
        AaSysComMsgQueueCreate();
    }
    queuePrint.in(__func__).dbg("calling EU main function.");
    return start.entry(start.argument);
}

// Starts an EU through create, with AaSysComEuInit in place of the caller's entry point, and
// returns once the new EU has passed its queue creation. An argument with a size is copied, so the
// caller may discard it afterwards; with size 0 the bare pointer is passed on and must stay valid
// for as long as the EU uses it. Returns 0 or an error code.
template <class Create>
u32 createAndStart(const char* function, const char* creator, TAaProEuEntryPoint entry, const void* argument,
                   u32 size, const TAaProEuId* euId, Create&& create)
{
    Argument copy;
    if (argument && size) {
        copy.reset(std::malloc(size));
        if (!copy)
            return EAaProEuRetVal_Error;
        std::memcpy(copy.get(), argument, size);
    }
    // The size is kept only if there is a copy. A null argument with size 16 gives size 0, so the
    // new EU has nothing to free.
    StartBlock start{entry, copy ? copy.get() : const_cast<void*>(argument), copy ? size : 0, nullptr};
    AaSemCreateC(&start.ready, 0);
    const u32 result = create(AaSysComEuInit, &start, u32(sizeof start));
    // No EU has taken over the copy, so its owner here frees it on return.
    if (result) {
        queuePrint.err("%s: Thread creation failed!!, result = %d", function, int(result));
        AaSemDestroy(start.ready);
        return result;
    }
    // By now the new EU may have finished and freed the memory, so the pointer is given up without
    // being used.
    copy.release(); // the new EU frees it
    if (queuePrint.isOn())
        queuePrint.in(function).dbg("Thread %X created via %s(), result = %d.", euId ? *euId : 0, creator,
                                    int(result));
    AaSemWait(start.ready);
    AaSemDestroy(start.ready);
    return 0;
}

} // namespace

u32 AaSysComEuCreateAndStart(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry, u32 stackSize,
                             TAaProEuPriority priority, const void* argument, u32 argumentSize)
{
    // The lambda receives AaSysComEuInit and the start block, and passes these to the RTOS instead
    // of entry and argument.
    return createAndStart(__func__, "AaProEuCreateAndStart", entry, argument, argumentSize, euId,
                          [&](TAaProEuEntryPoint first, const void* start, u32 size) {
                              return AaProEuCreateAndStart(euId, name, first, stackSize, priority, start,
                                                           size);
                          });
}

u32 AaSysComEuCreateAndStartToPool(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                   u32 stackSize, u32, TAaProEuPriority priority, const void* argument,
                                   u32 argumentSize)
{
    // The unnamed parameter is ignored; the EU is created as by AaSysComEuCreateAndStart.
    return AaSysComEuCreateAndStart(euId, name, entry, stackSize, priority, argument, argumentSize);
}

u32 AaSysComEuCreateAndStartWithPolicy(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                       u32 stackSize, u32 policy, TAaProEuPriority priority, i32 niceness,
                                       const void* argument, u32 argumentSize, u32 join)
{
    return createAndStart(__func__, "AaProEuCreateAndStartWithPolicy", entry, argument, argumentSize, euId,
                          [&](TAaProEuEntryPoint first, const void* start, u32 size) {
                              return AaProEuCreateAndStartWithPolicy(euId, name, first, stackSize, policy,
                                                                     priority, niceness, start, size, join);
                          });
}

u32 AaSysComEuCreateAndStartExternalJoin(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                         u32 stackSize, u32 policy, TAaProEuPriority priority, i32 niceness,
                                         const void* argument, u32 argumentSize)
{
    return createAndStart(__func__, "AaProEuCreateAndStartExternalJoin", entry, argument, argumentSize, euId,
                          [&](TAaProEuEntryPoint first, const void* start, u32 size) {
                              return AaProEuCreateAndStartExternalJoin(euId, name, first, stackSize, policy,
                                                                       priority, niceness, start, size);
                          });
}
