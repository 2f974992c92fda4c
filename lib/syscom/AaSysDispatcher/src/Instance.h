// What a dispatcher consists of, and the two variants that differ only in their handlers' parameter.
//
// Slots and tables are changed by the dispatcher's own EU alone. It does so under the variant's lock, because
// callers look at them to check their arguments; the EU itself reads them without it.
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

// Order to the dispatcher's EU. It holds addresses, so it means something in its own process only; the key
// tells it from a message that somebody else made up.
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
