// Callbacks for changes of a domain or of one parameter. A callback runs in the thread that makes the change,
// and may register and unregister callbacks, including itself. A callback removed during a notification
// leaves an empty place until the outermost notification of its list ends.
#include "AaSem.h"
#include "AaSysTime.h"
#include "RadTable.h"
#include <algorithm>
#include <map>
#include <new>
#include <unistd.h>

const char* (*aaConfigRadGetDomainString)(u32) = AaConfigRadGetDomainString;
const char* (*aaConfigRadGetTagString)(u32) = AaConfigRadGetTagString;
void (*aaConfigRad_NotifySubscribers)(const SAaConfigRadChange*) = AaConfigRad_NotifySubscribers;
void (*aaConfigRad_InitiazeCallbacks)(void) = AaConfigRad_InitiazeCallbacks;
void (*aaConfigRad_DestroyCallbacks)(void) = AaConfigRad_DestroyCallbacks;

namespace {

class CallbackList {
public:
    bool holds(TAaConfigRadCallback callback) const
    {
        return std::find(callbacks_.begin(), callbacks_.end(), callback) != callbacks_.end();
    }
    size_t size() const { return callbacks_.size(); }
    void add(TAaConfigRadCallback callback) { callbacks_.push_back(callback); }
    void remove(TAaConfigRadCallback callback)
    {
        *std::find(callbacks_.begin(), callbacks_.end(), callback) = nullptr;
        if (walks_ == 0)
            std::erase(callbacks_, nullptr);
    }
    void call(u32 tag, u32 value);

private:
    std::vector<TAaConfigRadCallback> callbacks_; // NULL: removed during a notification
    u32 walks_ = 0;
};

struct Slot {
    SAaSemReMutex* mutex = nullptr;
    CallbackList domain;
    std::map<u32, CallbackList> flags;
};

class SlotLock {
public:
    explicit SlotLock(Slot& slot) : slot_(slot) { AaSemReMutexLock(slot_.mutex); }
    ~SlotLock() { AaSemReMutexUnlock(slot_.mutex); }
    SlotLock(const SlotLock&) = delete;
    SlotLock& operator=(const SlotLock&) = delete;

private:
    Slot& slot_;
};

Slot* const slots = new Slot[radMaxDomainSlots];
// 0: the slots cannot be used; 1: idle; 1 + n: n notifications are running.
std::atomic<u32> usage{0};

class Usage {
public:
    Usage() : held_(enter()) {}
    ~Usage()
    {
        if (held_)
            --usage;
    }
    Usage(const Usage&) = delete;
    Usage& operator=(const Usage&) = delete;
    explicit operator bool() const { return held_; }

private:
    static bool enter()
    {
        u32 now = usage;
        while (now && !usage.compare_exchange_weak(now, now + 1)) {
        }
        return now;
    }
    bool held_;
};

void* address(TAaConfigRadCallback callback)
{
    return reinterpret_cast<void*>(callback);
}

void CallbackList::call(u32 tag, u32 value)
{
    struct Walk {
        explicit Walk(CallbackList& list) : list_(list) { ++list_.walks_; }
        ~Walk()
        {
            if (--list_.walks_ == 0)
                std::erase(list_.callbacks_, nullptr);
        }
        CallbackList& list_;
    } walk(*this);
    if (callbacks_.empty())
        print.dbg("%s: list is empty", __func__);
    for (size_t i = 0, count = callbacks_.size(); i < count; ++i) {
        const TAaConfigRadCallback callback = callbacks_[i];
        if (!callback)
            continue;
        print.dbg("%s: ready to run callback=%p(flag=%x, value=%x)", __func__, address(callback), tag, value);
        const u64 start = AaTicks64Get();
        callback(tag, value);
        print.dbg("%s: callback=%p(flag=%x, value=%x) finished - it lasts %llu us", __func__,
                  address(callback), tag, value,
                  static_cast<unsigned long long>(
                      AaSysTime64ScaleToLogicalTime(AaTicks64Get() - start, EAaSysTimeScale_Microseconds)));
    }
}

void dumpFlags(const Slot& slot)
{
    print.dbg("%s: map size=%zu", __func__, slot.flags.size());
    for (const auto& [flag, callbacks] : slot.flags)
        print.dbg("%s: flag=%x, element=%p, callbacks=%zu", __func__, flag,
                  static_cast<const void*>(&callbacks), callbacks.size());
}

EAaConfigRet check(u32 domain, TAaConfigRadCallback callback)
{
    if (usage == 0)
        return EAaConfigRet_NotReady;
    return domain >= radMaxDomainSlots || !callback ? EAaConfigRet_InvalidParameter : EAaConfigRet_Ok;
}

EAaConfigRet checkFlag(const char* function, u32 tag, TAaConfigRadCallback callback)
{
    const EAaConfigRet result = check(radDomainOf(tag), callback);
    if (result)
        print.err("%s: invalid input conditions, error %u, flag=%x, callback=%p", function, result, tag,
                  address(callback));
    return result;
}

EAaConfigRet checkDomain(const char* function, u32 domain, TAaConfigRadCallback callback)
{
    const EAaConfigRet result = check(domain, callback);
    if (result)
        print.err("%s: invalid input conditions, error %u, domain=%u, callback=%p", function, result, domain,
                  address(callback));
    return result;
}

EAaConfigRet flagError(const char* function, EAaConfigRet result, u32 tag, TAaConfigRadCallback callback)
{
    print.err("%s: exit error %u  flag=%x, callback=%p", function, result, tag, address(callback));
    return result;
}

EAaConfigRet domainError(const char* function, EAaConfigRet result, u32 domain, TAaConfigRadCallback callback)
{
    print.err("%s: exit error %u  domain=%u, callback=%p", function, result, domain, address(callback));
    return result;
}

} // namespace

void AaConfigRad_InitiazeCallbacks(void)
{
    for (u32 i = 0; i < radMaxDomainSlots; ++i)
        if (!slots[i].mutex)
            AaSemReMutexCreate(&slots[i].mutex);
    u32 unusable = 0;
    usage.compare_exchange_strong(unusable, 1);
}

void AaConfigRad_DestroyCallbacks(void)
{
    for (u32 idle = 1; !usage.compare_exchange_strong(idle, 0); idle = 1) {
        if (idle == 0)
            return;
        usleep(10000);
        print.wrn("%s: waiting for all AaConfigRad_NotifySubscribers have finished - still running %u",
                  __func__, idle);
    }
    // Keep the mutexes, because a registration that has passed its check may still lock one.
    for (u32 i = 0; i < radMaxDomainSlots; ++i) {
        SlotLock lock(slots[i]);
        print.dbg("%s: clearing domain callbacks (domain=%x)", __func__, i);
        slots[i].domain = {};
        print.dbg("%s: clearing flag callbacks (domain=%x)", __func__, i);
        slots[i].flags.clear();
        print.dbg("%s: callbacks for domain=%x removed", __func__, i);
    }
}

void AaConfigRad_NotifySubscribers(const SAaConfigRadChange* change)
{
    Usage use;
    if (!use) {
        print.wrn("%s: domainsCallbacksTabUsage not initialized", __func__);
        return;
    }
    if (!change) {
        print.err("%s: invalid input parameter newRadTag=%p", __func__, change);
        return;
    }
    const u32 domain = radDomainOf(change->tag);
    if (domain >= radMaxDomainSlots) {
        print.err("%s: invalid domain=%x", __func__, domain);
        return;
    }
    Slot& slot = slots[domain];
    SlotLock lock(slot);
    print.dbg("%s: start calling domain callbacks", __func__);
    if (AaConfigRadGetValue(print.featureId))
        dumpFlags(slot);
    slot.domain.call(change->tag, change->value);
    print.dbg("%s: start calling flag callbacks", __func__);
    if (auto flag = slot.flags.find(change->tag); flag != slot.flags.end())
        flag->second.call(change->tag, change->value);
    else
        print.dbg("%s: no callback for flag=%x", __func__, change->tag);
    print.dbg("%s: done", __func__);
}

EAaConfigRet AaConfigRadFlagRegister(u32 tag, TAaConfigRadCallback callback)
{
    print.dbg("%s: flag=%x, callback=%p", __func__, tag, address(callback));
    if (const EAaConfigRet result = checkFlag(__func__, tag, callback))
        return result;
    Slot& slot = slots[radDomainOf(tag)];
    SlotLock lock(slot);
    try {
        CallbackList& list = slot.flags[tag];
        if (list.holds(callback)) {
            print.dbg("%s: callback=%p already registered for flag=%x", __func__, address(callback), tag);
            return flagError(__func__, EAaConfigRet_InvalidParameter, tag, callback);
        }
        list.add(callback);
    } catch (const std::bad_alloc&) {
        return flagError(__func__, EAaConfigRet_NoMemory, tag, callback);
    }
    print.dbg("%s: callback %p for flag %x registered ", __func__, address(callback), tag);
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadFlagUnregister(u32 tag, TAaConfigRadCallback callback)
{
    print.dbg("%s: flag=%x, callback=%p", __func__, tag, address(callback));
    if (const EAaConfigRet result = checkFlag(__func__, tag, callback))
        return result;
    Slot& slot = slots[radDomainOf(tag)];
    SlotLock lock(slot);
    auto flag = slot.flags.find(tag);
    if (flag == slot.flags.end() || !flag->second.holds(callback)) {
        if (flag == slot.flags.end())
            print.dbg("%s: no elements in map for flag %x", __func__, tag);
        else
            print.dbg("%s: callback %p not registered for flag %x", __func__, address(callback), tag);
        return flagError(__func__, EAaConfigRet_NotRegistered, tag, callback);
    }
    flag->second.remove(callback);
    print.dbg("%s: callback %p for flag %x unregistered", __func__, address(callback), tag);
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadDomainRegister(u32 domain, TAaConfigRadCallback callback)
{
    print.dbg("%s: domain=%u, callback=%p", __func__, domain, address(callback));
    if (const EAaConfigRet result = checkDomain(__func__, domain, callback))
        return result;
    Slot& slot = slots[domain];
    SlotLock lock(slot);
    if (slot.domain.holds(callback)) {
        print.dbg("%s: callback=%p already registered for domain=%x", __func__, address(callback), domain);
        return domainError(__func__, EAaConfigRet_InvalidParameter, domain, callback);
    }
    try {
        slot.domain.add(callback);
    } catch (const std::bad_alloc&) {
        return domainError(__func__, EAaConfigRet_NoMemory, domain, callback);
    }
    print.dbg("%s: callback %p for domain %u registered ", __func__, address(callback), domain);
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadDomainUnregister(u32 domain, TAaConfigRadCallback callback)
{
    print.dbg("%s: domain=%u, callback=%p", __func__, domain, address(callback));
    if (const EAaConfigRet result = checkDomain(__func__, domain, callback))
        return result;
    Slot& slot = slots[domain];
    SlotLock lock(slot);
    if (!slot.domain.holds(callback)) {
        print.wrn("%s: callback %p not registered", __func__, address(callback));
        return domainError(__func__, EAaConfigRet_NotRegistered, domain, callback);
    }
    slot.domain.remove(callback);
    print.dbg("%s: elements unregistered successfully", __func__);
    return EAaConfigRet_Ok;
}
