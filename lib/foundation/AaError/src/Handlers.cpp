// The registered handlers. Registrations take a lock. Reports read without one, because a report may run in a
// signal handler that interrupted a registration.
#include "AaPro.h"
#include "AaErrorPrint.h"
#include "AaGuards.h"
#include "AaErrorReporting.h"

#include <algorithm>
#include <mutex>
#include <unistd.h>

static std::mutex registration;

static bool hasEnded(const SAaErrorEuHandler& entry)
{
    return entry.euStart != 0 && !aaThreadAlive(u32(getpid()), entry.euId, entry.euStart);
}

static SAaErrorEuHandler* findEu(u32 euId)
{
    for (SAaErrorEuHandler& entry : aaerrorParameters.euHandlers)
        if (entry.handler.load(std::memory_order_acquire) && entry.euId == euId && !hasEnded(entry))
            return &entry;
    return nullptr;
}

TAaErrorHandler AaErrorEuHandlerRegisterFor(TAaErrorHandler handler, u32 euId)
{
    static constexpr char name[] = "AaErrorEuHandlerRegisterFor";
    if (!aaerrorParameters.euHandlersEnabled && euId == 0) {
        print.dbg("%s(): Eu cannot be registered to the ErrorHandler!", name);
        return nullptr;
    }
    std::unique_lock lock(registration);
    if (SAaErrorEuHandler* entry = findEu(euId)) {
        TAaErrorHandler old = entry->handler.exchange(handler, std::memory_order_acq_rel);
        lock.unlock();
        print.dbg(handler
                      ? "%s(): Eu is registering with new handlerImpl replacing old Implementation pointer, "
                        "euId 0x%x, "
                        "and handlerImpl 0x%p."
                      : "%s(): Eu is removing registration for euId 0x%x, and handlerImpl 0x%p.",
                  name, euId, reinterpret_cast<void*>(handler ? handler : old));
        return old;
    }
    if (!handler)
        return nullptr;
    auto& entries = aaerrorParameters.euHandlers;
    auto* entry = std::ranges::find_if(entries, [](auto& e) { return !e.handler; });
    if (entry == std::end(entries))
        entry = std::ranges::find_if(entries, hasEnded);
    if (entry == std::end(entries))
        return nullptr;
    entry->handler = nullptr;
    entry->euId = euId;
    entry->euStart = aaThreadStartTime(u32(getpid()), euId);
    entry->handler.store(handler, std::memory_order_release);
    lock.unlock();
    print.dbg("%s(): Eu is registering with new handlerImpl euId 0x%x, and handlerImpl 0x%p.", name, euId,
              reinterpret_cast<void*>(handler));
    return nullptr;
}

TAaErrorHandler AaErrorEuHandlerRegister(TAaErrorHandler handler)
{
    return AaErrorEuHandlerRegisterFor(handler, AaProEuCurrent());
}

TAaErrorHandler AaErrorEeHandlerRegister(TAaErrorHandler handler)
{
    print.inf("%s(): registering handler for EE #%i", "AaErrorEeHandlerRegister", i32(AaProEeCurrent()));
    return aaerrorParameters.eeHandler.exchange(handler);
}

TAaErrorHandler AaErrorCeHandlerRegister(TAaErrorHandler handler)
{
    print.inf("%s(): registering handler for CE", "AaErrorCeHandlerRegister");
    return aaerrorParameters.ceHandler.exchange(handler);
}

void AaErrorRegisterWatchdogCallBack()
{
    print.inf("%s(): registered watchdog callback", "AaErrorRegisterWatchdogCallBack");
}

i32 CallRegisteredHandler(EAaErrorFatality fatality, i32 code, const void* extra, u32 extraLength)
{
    step();
    i32 result = 0;
    auto ask = [&](TAaErrorHandler handler) {
        if (result == 0 && handler)
            result = handler(0, fatality, code, extra, extraLength);
    };
    if (aaerrorParameters.euHandlersEnabled) {
        SAaErrorEuHandler* own = findEu(AaProEuCurrent());
        ask(own ? own->handler.load() : nullptr);
        step();
        ask(aaerrorParameters.eeHandler);
        step();
    }
    ask(aaerrorParameters.ceHandler);
    return result;
}
