// Starts EUs. The start record belongs to the new EU and is freed when the EU ends, also if it is cancelled.
// The hand-over record lies on the stack of the creating call, which waits until the new EU is registered.
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaEuSelf.h"
#include "AaGuards.h"
#include "AaProPrint.h"
#include "AaReport.h"
#include "AaSignalStack.h"
#include "EuExitHandlers.h"
#include "EuMap.h"
#include <cstring>
#include <cxxabi.h>
#include <memory>
#include <new>
#include <sched.h>
#include <semaphore.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {
constexpr u32 safeStackSize = 2048000;
constexpr u32 radSafetyMarginOff = aaRadKey("AaProDisableSafetyMarginFeature");
constexpr u32 radStackOffset = aaRadKey("AaProVirtStacksizeOffset");
constexpr u32 priorityCount = 32;

struct EuRequest {
    TAaProEuId* euId;
    const char* name;
    TAaProEuEntryPoint entry;
    u32 stackSize;
    u32 policy;
    TAaProEuPriority priority;
    i32 niceness;
    const void* argument;
    u32 argumentSize;
    bool joinable = false;
    bool externalJoin = false;
};

struct HandOver {
    TAaProEuId id = 0;
    SAaProTidMapEntry* entry = nullptr; // outlives the thread only if the EU is to be joined
    TAaProEuId* euId;                   // the caller's variable, set before the entry point runs
    sem_t registered;
};

struct StartRecord {
    TAaProEuEntryPoint entry;
    void* argument;
    std::unique_ptr<char[]> argumentCopy;
    char name[AAPRO_EU_NAME_LENGTH] = {};
    u32 policy;
    i32 niceness;
    bool joinable;
    bool externalJoin;
    HandOver* handOver;
};

bool valid(const EuRequest& r)
{
    static constexpr char step[] = "AaProCheckParams";
    bool good = true;
    auto require = [&good](bool condition, auto&& print) {
        if (!condition) {
            print();
            good = false;
        }
    };
    require(r.euId, [] { print.dbg("%s: euIdPtr is NULL", step); });
    require(r.name && *r.name, [] { print.dbg("%s: euNamePtr contains nothing or NULL", step); });
    require(r.entry, [] { print.dbg("%s: euEntryPoint is NULL", step); });
    require(r.stackSize, [&] { print.dbg("%s: euStackSize invalid value (%d)", step, r.stackSize); });
    require(r.policy <= EAaProEuSchedulingPolicy_Background,
            [&] { print.dbg("%s: euPolicy invalid value (%d)", step, r.policy); });
    require(r.priority < priorityCount,
            [&] { print.dbg("%s: euPriority invalid value (%d)", step, r.priority); });
    require(r.niceness >= -20 && r.niceness <= 19,
            [&] { print.dbg("%s: euNiceness invalid value (%d)", step, r.niceness); });
    if (!good)
        print.err("%s: AaProCheckParams failed, retVal = %d", "AaProEuCreateAndStartWithPolicy",
                  EAaProEuRetVal_InvalidParam);
    return good;
}

class ThreadAttributes {
public:
    ThreadAttributes() { pthread_attr_init(&attributes_); }
    ~ThreadAttributes() { pthread_attr_destroy(&attributes_); }
    ThreadAttributes(const ThreadAttributes&) = delete;

    void schedule(bool inherit, int policy, int priority)
    {
        const sched_param parameter{priority};
        check("pthread_attr_setinheritsched",
              pthread_attr_setinheritsched(&attributes_,
                                           inherit ? PTHREAD_INHERIT_SCHED : PTHREAD_EXPLICIT_SCHED));
        check("pthread_attr_setschedpolicy", pthread_attr_setschedpolicy(&attributes_, policy));
        check("pthread_attr_setschedparam", pthread_attr_setschedparam(&attributes_, &parameter));
    }
    void stack(u32 size)
    {
        const u32 wanted = AaConfigRadGetValue(radSafetyMarginOff)
                               ? size + AaConfigRadGetValue(radStackOffset)
                               : safeStackSize;
        check("pthread_attr_setstacksize", pthread_attr_setstacksize(&attributes_, wanted));
    }
    void joinable(bool on)
    {
        check("pthread_attr_setdetachstate",
              pthread_attr_setdetachstate(&attributes_,
                                          on ? PTHREAD_CREATE_JOINABLE : PTHREAD_CREATE_DETACHED));
    }
    const pthread_attr_t* get() const { return &attributes_; }

private:
    static void check(const char* call, int status)
    {
        if (status)
            print.err("%s: %s failed errno=%d, status = %d", "AaProEuCreateAndStartWithPolicy", call, errno,
                      status);
    }
    pthread_attr_t attributes_;
};

void registerEu(StartRecord& start)
{
    aaSignalStackSet();
    prctl(PR_SET_NAME, start.name);
    auto* entry = new (std::nothrow) SAaProTidMapEntry;
    if (!entry)
        aaFail(aaCodeProNoMemory, "Malloc failed");
    entry->id = AaProEuCurrent();
    entry->thread = pthread_self();
    memcpy(entry->name, start.name, sizeof entry->name);
    entry->externallyJoinable = start.externalJoin;
    euMapAdd(entry);
    myTidMapEntry = entry;
    if (start.policy == EAaProEuSchedulingPolicy_Background &&
        setpriority(PRIO_PROCESS, entry->id, start.niceness))
        print.wrn("%s: Could not set nice level on EU creation euID=0x%x errno=%d.", "AaProEuInit", entry->id,
                  errno);

    HandOver* handOver = start.handOver;
    handOver->entry = entry;
    handOver->id = *handOver->euId = entry->id;
    sem_post(&handOver->registered);
}

// Call with cancellation off.
void endEu(std::unique_ptr<StartRecord> start)
{
    const SAaProEuEvent ended{AaProEuCurrent(), 1, start->name};
    AaProEventHandle(EAaProEvent_EuEnded, &ended);
    runExitHandlers();
    if (!start->joinable) {
        SAaProTidMapEntry* entry = myTidMapEntry;
        myTidMapEntry = nullptr;
        euMapRemove(entry);
    }
}

void* runEu(void* record)
{
    int cancelState;
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelState);
    std::unique_ptr<StartRecord> start(static_cast<StartRecord*>(record));
    registerEu(*start);

    try {
        pthread_setcancelstate(cancelState, nullptr);
        start->entry(start->argument);
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
    } catch (abi::__forced_unwind&) {
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
        endEu(std::move(start));
        throw;
    }
    endEu(std::move(start));
    return nullptr;
}

// Retries for a second, because most services start their EU only once: a short shortage would disable them
// forever.
int createThread(pthread_t& thread, const ThreadAttributes& attributes, StartRecord* start)
{
    constexpr u64 patience = aaSecond;
    constexpr u32 pauseUs = 10000;
    const u64 begun = aaNow();
    int status;
    while ((status = pthread_create(&thread, attributes.get(), runEu, start)) == EAGAIN &&
           aaNow() - begun < patience)
        usleep(pauseUs);
    return status;
}

int startThread(const EuRequest& r, StartRecord* start, pthread_t& thread)
{
    ThreadAttributes attributes;
    const bool realTime = r.policy == EAaProEuSchedulingPolicy_RealTime;
    attributes.schedule(false, realTime ? SCHED_FIFO : SCHED_OTHER,
                        realTime ? int(priorityCount - r.priority) : 0);
    attributes.stack(r.stackSize);
    attributes.joinable(r.joinable);
    int status = createThread(thread, attributes, start);
    if (status == EPERM) {
        attributes.schedule(true, SCHED_OTHER, 0);
        status = createThread(thread, attributes, start);
        if (!status)
            print.wrn("%s: Reverted to non-realtime, status = %d", "AaProEuCreateAndStartWithPolicy", status);
    }
    if (status)
        print.err("%s: pthread_create failed errno=%d, status = %d", "AaProEuCreateAndStartWithPolicy", errno,
                  status);
    return status;
}

EAaProEuRetVal create(const EuRequest& r, TAaProEuId& id)
{
    if (!valid(r))
        return EAaProEuRetVal_InvalidParam;
    std::unique_ptr<char[]> copy;
    if (r.argument && r.argumentSize) {
        copy.reset(new (std::nothrow) char[r.argumentSize]);
        if (!copy)
            return EAaProEuRetVal_Error;
        memcpy(copy.get(), r.argument, r.argumentSize);
    }
    auto* start = new (std::nothrow) StartRecord;
    if (!start)
        return EAaProEuRetVal_OutOfMemory;
    start->entry = r.entry;
    start->argument = copy ? copy.get() : const_cast<void*>(r.argument);
    start->argumentCopy = std::move(copy);
    strncpy(start->name, r.name, sizeof start->name - 1);
    start->policy = r.policy;
    start->niceness = r.niceness;
    start->joinable = r.joinable;
    start->externalJoin = r.externalJoin;
    HandOver handOver;
    handOver.euId = r.euId;
    sem_init(&handOver.registered, 0, 0);
    start->handOver = &handOver;

    pthread_t thread;
    {
        AaCancelGuard whole;
        if (startThread(r, start, thread)) {
            delete start;
            return EAaProEuRetVal_Error;
        }
        while (sem_wait(&handOver.registered) && errno == EINTR) {
        }
        id = handOver.id;
    }
    if (r.joinable && !r.externalJoin) {
        if (int status = pthread_join(thread, nullptr))
            print.err("%s: pthread_join failed status = %d", "AaProEuCreateAndStartWithPolicy", status);
        euMapRemove(handOver.entry);
    }
    return EAaProEuRetVal_NoError;
}

EAaProEuRetVal createWithEvent(const EuRequest& r)
{
    TAaProEuId id;
    const EAaProEuRetVal result = create(r, id);
    if (result == EAaProEuRetVal_NoError) {
        const SAaProEuEvent created{id, 0, r.name};
        AaProEventHandle(EAaProEvent_EuCreated, &created);
    }
    return result;
}

u32 defaultPolicy()
{
    EAaProEuSchedulingPolicy policy;
    AaProEeGetDefaultSchedulingPolicy(&policy);
    return policy;
}
} // namespace

EAaProEuRetVal AaProEuCreateAndStart(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                     u32 stackSize, TAaProEuPriority priority, const void* argument,
                                     u32 argumentSize)
{
    return createWithEvent(
        {euId, name, entry, stackSize, defaultPolicy(), priority, 0, argument, argumentSize});
}

EAaProEuRetVal AaProEuCreateAndStartToPool(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                           u32 stackSize, u32, TAaProEuPriority priority,
                                           const void* argument, u32 argumentSize)
{
    return AaProEuCreateAndStart(euId, name, entry, stackSize, priority, argument, argumentSize);
}

EAaProEuRetVal AaProEuCreateAndStartWithPolicy(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                               u32 stackSize, u32 policy, TAaProEuPriority priority,
                                               i32 niceness, const void* argument, u32 argumentSize,
                                               u32 joinable)
{
    return createWithEvent({euId, name, entry, stackSize, u32(policy), priority, niceness, argument,
                            argumentSize, joinable != 0});
}

EAaProEuRetVal AaProEuCreateAndStartJoinable(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                             u32 stackSize, TAaProEuPriority priority, const void* argument,
                                             u32 argumentSize, u32 joinable)
{
    TAaProEuId id;
    return create(
        {euId, name, entry, stackSize, defaultPolicy(), priority, 0, argument, argumentSize, joinable != 0},
        id);
}

EAaProEuRetVal AaProEuCreateAndStartExternalJoin(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                                 u32 stackSize, u32 policy, TAaProEuPriority priority,
                                                 i32 niceness, const void* argument, u32 argumentSize)
{
    return createWithEvent(
        {euId, name, entry, stackSize, u32(policy), priority, niceness, argument, argumentSize, true, true});
}
