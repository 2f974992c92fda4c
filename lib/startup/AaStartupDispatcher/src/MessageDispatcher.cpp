/*
 * Lets many clients share one SIC dispatcher EU, with a handler table for each CPID. A table added
 * before the start is copied into waiting_; start() creates the EU and then registers what has
 * gathered there. After that, tables go straight to the running dispatcher. Registration has two
 * steps: the EU gets the CPID first, and then the handlers are bound to it. The C functions at the
 * end forward to one shared object.
 */
#include "MessageDispatcher.h"
#include "AaFeaturePrint.h"
#include "AaSysCom.h"
#include "AaSysTime.h"

namespace {
constexpr AaFeaturePrint print{aaRadKey("AaStartup")};
constexpr char euName[] = "CommmonMsgDispatcherThread";
constexpr u32 priority = 12;

// Called for a message without a handler. It returns null, so the sender gets no reply.
void* refuseMessage(void** message)
{
    if (message && *message)
        print.wrn("%s: No handler for message %u to cpid 0x%x, check the cpid", euName,
                  AaSysComMsgGetId(*message), AaSysComSicadGetCpid(AaSysComMsgGetReceiver(*message)));
    return nullptr;
}
} // namespace

bool MessageDispatcher::start(u16 cpid, u32 stackSize)
{
    // A waiting client table is not touched here, so start() can be called again with another
    // CPID.
    if (cpid == 0) {
        print.wrn("%s: Initial cpid for SysDispather must be static", __func__);
        return false;
    }
    std::lock_guard<std::mutex> held(lock_);
    if (instance_) {
        print.wrn("%s: Dispatcher already started", __func__);
        return false;
    }
    instance_ = AaSysDispatcherSicEuCreate(
        1, &cpid, euName, stackSize, priority,
        [](void*) {
            print.inf("%s: Creating as SysDispatcher instance, name '%s'", "dispatcherConstructor", euName);
        },
        nullptr, refuseMessage);
    if (!instance_) {
        print.wrn("%s: Failed to start SIC dispatcher instance '%s'", __func__, euName);
        return false;
    }
    print.inf("%s: Started '%s'", __func__, euName);
    // One table that cannot be registered undoes the whole start.
    if (registerWaiting())
        return true;
    if (AaSysDispatcherSicEuDestroy(
            &instance_,
            [](void*) {
                print.inf("%s: Terminating as SysDispatcher instance, name '%s'", "dispatcherDestructor",
                          euName);
            },
            nullptr))
        print.wrn("%s: Failed to stop SIC dispatcher instance '%s'", __func__, euName);
    // Cleared even if the destruction failed, so that start() can be tried again. The buffered
    // tables are gone by then and have to be added anew.
    instance_ = nullptr;
    return false;
}

bool MessageDispatcher::registerWaiting()
{
    if (waiting_.empty())
        return true;
    print.inf("%s: Register buffered handlers, elements count %zu", "registerBufferedHandlers",
              waiting_.size());
    bool good = true;
    // Goes on after a failure, so that each table that fails is printed.
    for (const auto& [cpid, handlers] : waiting_)
        if (!registerHandlers(cpid, handlers)) {
            // front() has an element, because addHandlers refuses empty tables.
            print.wrn("%s: Failed to register handler for cpid 0x%x, count = %u, first message ID =0x%x",
                      "registerBufferedHandlers", cpid, u32(handlers.size()), handlers.front().messageId);
            good = false;
        }
    waiting_.clear();
    return good;
}

// Must be called with lock_ held and the dispatcher running. In the worst case it sleeps 1 ms and
// then 10 times 2 ms, about 21 ms in which other callers wait for the lock.
bool MessageDispatcher::registerHandlers(u16 cpid, const Handlers& handlers)
{
    print.inf("%s: Register 0x%X cpid", "registerCpid", cpid);
    if (const u32 status = AaSysDispatcherSicEuCpidBind(instance_, cpid)) {
        print.wrn("%s: AaSysDispatcherSicEuCpidBind failed, status = %u", "registerCpid", status);
        return false;
    }
    AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
    return bind(cpid, handlers, 10, 2);
}

// Must not take lock_: registerHandlers calls it with the lock held, and std::mutex is not
// recursive.
bool MessageDispatcher::bind(u16 cpid, const Handlers& handlers, u32 attempts, u32 periodMs)
{
    static constexpr char step[] = "bindHandlersToRegisteredCpid";
    if (!instance_) {
        print.wrn("%s: Dispatcher not started, skipping", step);
        return false;
    }
    print.inf("%s: Bind %u handlers for 0x%X cpid, attempts count = %u, period = %u ms", step,
              u32(handlers.size()), cpid, attempts, periodMs);
    for (u32 attempt = 1; attempt <= attempts; ++attempt) {
        print.dbg("%s: Bind handlers for 0x%X cpid, attempt = %u", step, cpid, attempt);
        if (AaSysDispatcherSicBind(instance_, cpid, u32(handlers.size()), handlers.data()) == 0)
            return true;
        // Also sleeps after the last failed attempt.
        AaSysTimeSleep(periodMs, EAaSysTimeScale_Milliseconds);
    }
    print.wrn("%s: AaSysDispatcherSicBind failed after %u attempts", step, attempts);
    return false;
}

bool MessageDispatcher::addHandlers(u16 cpid, const SSysDispatcherSicHandler* handlers, u32 count)
{
    if (!handlers || !count) {
        print.err("%s: Invalid parameter, handlers = %p, handlersCount = %u", __func__,
                  static_cast<const void*>(handlers), count);
        return false;
    }
    std::lock_guard<std::mutex> held(lock_);
    if (instance_)
        return registerHandlers(cpid, Handlers(handlers, handlers + count));
    print.inf("%s: Dispatcher not started, buffer %u handlers for 0x%X cpid", __func__, count, cpid);
    // try_emplace keeps the table that is already there, so a second client cannot replace the
    // first one's handlers.
    const bool added = waiting_.try_emplace(cpid, handlers, handlers + count).second;
    if (!added)
        print.wrn("%s: cpid 0x%X already added", __func__, cpid);
    return added;
}

bool MessageDispatcher::removeHandlers(u16 cpid)
{
    std::lock_guard<std::mutex> held(lock_);
    // Before the start this succeeds even for a CPID that was never added. Afterwards the result
    // is that of the unbind call.
    if (!instance_) {
        waiting_.erase(cpid);
        return true;
    }
    const u32 status = AaSysDispatcherSicEuCpidUnbind(instance_, cpid);
    if (status)
        print.wrn("%s: AaSysDispatcherSicEuCpidUnbind failed, cpid = 0x%x, status = %u", __func__, cpid,
                  status);
    return status == 0;
}

// Never destroyed: its EU runs until the process ends.
static MessageDispatcher& dispatcher()
{
    // Created at the first call, whichever function makes it, so clients can add tables before the
    // start. C++ guarantees that simultaneous first calls create one object.
    static auto* const instance = new MessageDispatcher;
    return *instance;
}

bool AaStartupStartMessageDispatcherThread(u16 cpid, u32 stackSize)
{
    return dispatcher().start(cpid, stackSize);
}

bool AaStartup_BindMsgHandlersToCpid(u16 cpid, const SAaStartupDispatcherHandlers* table)
{
    // One attempt is enough for the CPID of the start, because the EU has owned it since its
    // creation.
    return table && table->handlers &&
           dispatcher().bind(cpid, {table->handlers, table->handlers + table->count}, 1, 1);
}

i32 AaStartup_AddDispatcherClient(u16 cpid, const SAaStartupDispatcherHandlers* table)
{
    return table && dispatcher().addHandlers(cpid, table->handlers, table->count);
}

i32 AaStartup_RemoveDispatcherClient(u16 cpid)
{
    return dispatcher().removeHandlers(cpid);
}
