// The data of a dispatcher, and its two variants, which differ only in the parameter of their handlers.
//
// Only the dispatcher's own EU changes slots and tables. It does this with the variant's lock held, because
// callers read them to check their arguments. The EU itself reads them without the lock.
#pragma once
#include "AaSem.h"
#include "AaSysDispatcher.h"
#include <mutex>

enum class DispatcherState : u32 { Ended = 0, Starting = 1, Running = 2 };

template <class Entry>
struct DispatcherSlot {
    u16 cpid; // 0: free
    u16 registeredCpid;
    u32 handlerCount;
    Entry* handlers;
};

template <class Entry, class Handler>
struct DispatcherInstance {
    u32 euId;
    u32 priority;
    DispatcherState state;
    u32 key; // random, repeated in every control indication
    TAaSysDispatcherFunction initFunction;
    void* initArgument;
    Handler errorHandler;
    void* errorParameter;
    SAaSem* startSemaphore;
    u32 cpidCount;
    DispatcherSlot<Entry> slots[AASYSDISPATCHER_MAX_CPIDS];
    void* self; // the instance's own address while it may be used
};

struct SAaSysDispatcherInstance : DispatcherInstance<SSysDispatcherSicHandler, TAaSysDispatcherHandler> {};
struct SAaSysDispatcherWithParamInstance
    : DispatcherInstance<SSysDispatcherWithParamSicHandler, TAaSysDispatcherWithParamHandler> {};

// An order to the dispatcher's EU. It contains pointers, so it is only valid in its own process. The key
// proves that no other process has sent it.
enum class DispatcherCommand : u32 {
    Terminate = 1,
    SicBind = 2,
    SicUnbind = 3,
    CpidBind = 4,
    CpidUnbind = 5
};

struct DispatcherControlHead {
    DispatcherCommand command;
    u32 key;
    void* instance;
    TAaSysDispatcherFunction exitFunction;
    void* exitArgument;
    u16 cpid;
    u32 count;
};
template <class Entry>
struct DispatcherControlInd : DispatcherControlHead {
    Entry entries[1]; // there is room for one more than count
    static constexpr size_t size(size_t count)
    {
        return sizeof(DispatcherControlInd) + count * sizeof(Entry);
    }
};

struct PlainDispatcher {
    using Instance = SAaSysDispatcherInstance;
    using Entry = SSysDispatcherSicHandler;
    using Handler = TAaSysDispatcherHandler;
    static constexpr u16 controlId = 0x13FB;
    static constexpr u32 instanceMemory = 0xD151;
    static constexpr u32 tableMemory = 0xD152;
    static constexpr const char* create = "AaSysDispatcherSicEuCreate()";
    static constexpr const char* bind = "AddDispatcherMethodsSicBind";
    static constexpr const char* unbind = "AddDispatcherMethodsSicUnBind";
    static std::mutex lock;

    static void* call(const Entry& entry, void** message) { return entry.handler(message); }
    static void* callError(const Instance& instance, void** message)
    {
        return instance.errorHandler(message);
    }
};

struct ParameterDispatcher {
    using Instance = SAaSysDispatcherWithParamInstance;
    using Entry = SSysDispatcherWithParamSicHandler;
    using Handler = TAaSysDispatcherWithParamHandler;
    static constexpr u16 controlId = 0x13FC;
    static constexpr u32 instanceMemory = 0xD153;
    static constexpr u32 tableMemory = 0xD155;
    static constexpr const char* create = "AaSysDispatcherWithParamSicEuCreate()";
    static constexpr const char* bind = "AddDispatcherMethodsWithParamSicBind()";
    static constexpr const char* unbind = "AddDispatcherMethodsWithParamSicUnBind()";
    static std::mutex lock;

    static void* call(const Entry& entry, void** message) { return entry.handler(message, entry.parameter); }
    static void* callError(const Instance& instance, void** message)
    {
        return instance.errorHandler(message, instance.errorParameter);
    }
};

static_assert(sizeof(SSysDispatcherSicHandler) == 16 && sizeof(SSysDispatcherWithParamSicHandler) == 24);
static_assert(DispatcherControlInd<SSysDispatcherSicHandler>::size(0) == 56 &&
              DispatcherControlInd<SSysDispatcherWithParamSicHandler>::size(0) == 64);

template <class Instance>
auto* dispatcherSlot(Instance& instance, u16 cpid)
{
    for (u32 i = AASYSDISPATCHER_MAX_CPIDS; cpid && i-- > 0;)
        if (instance.slots[i].cpid == cpid)
            return &instance.slots[i];
    return decltype(&instance.slots[0])(nullptr);
}
