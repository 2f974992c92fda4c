#include "RadTable.h"
#include <cstdio>
#include <new>

// One pointer for each domain number that a key can contain, so that reading needs no range check and no
// second pointer. Unused pages of the array take no memory.
static constinit std::atomic<const RadView*> views[0x10000];
static constinit std::atomic<RadTable*> table;

RadTable* radTable()
{
    return table.load(std::memory_order_acquire);
}

SAaConfigRadDomainRecord* radDomain(u32 domain)
{
    RadTable* all = radTable();
    return all && domain < all->count ? &all->domains[domain] : nullptr;
}

void radPublish(u32 domain, const RadView* view)
{
    views[domain].store(view, std::memory_order_release);
}

u32 AaConfigRadGetValue(u32 tag)
{
    const RadView* view = views[radDomainOf(tag)].load(std::memory_order_acquire);
    return view && radIndexOf(tag) < view->count ? radLoad(view->values[radIndexOf(tag)]) : 0;
}

EAaConfigRet AaConfigRadSetMaxDomainCount(u32 count)
{
    AaConfigRadLock lock(AaConfigRadDomainMutex);
    if (radTable())
        return EAaConfigRet_AlreadyRegistered;
    if (count == 0 || count > 0x10000)
        return EAaConfigRet_InvalidParameter;
    try {
        table.store(new RadTable(count), std::memory_order_release);
    } catch (const std::bad_alloc&) {
        return EAaConfigRet_InvalidParameter;
    }
    return EAaConfigRet_Ok;
}

i32 AaConfigRadGetMaxDomainCount(void)
{
    return radTable() ? i32(radTable()->count) : 0;
}

void radPrintOutOfRange(EAaSysLogSeverityLevel severity, const char* function, u32 domain, u32 count)
{
    print(severity, "%s: InvalidParameter: domain (%u) >= radDomainCount (%u)", function, domain, count);
}

u32 AaConfigRadGetTagCount(u32 domain)
{
    const RadView* view = domain < 0x10000 ? views[domain].load(std::memory_order_acquire) : nullptr;
    return view ? view->count : 0;
}

const char* AaConfigRadGetDomainString(u32 tag)
{
    const RadTable* all = radTable();
    if (!all)
        return nullptr;
    if (radDomainOf(tag) < all->count)
        return all->domains[radDomainOf(tag)].name.load(std::memory_order_acquire);
    radPrintOutOfRange(Err, __func__, radDomainOf(tag), all->count);
    return nullptr;
}

const char* AaConfigRadGetTagString(u32 tag)
{
    const RadTable* all = radTable();
    if (!all)
        return nullptr;
    const u32 domain = radDomainOf(tag);
    if (domain >= all->count) {
        radPrintOutOfRange(Wrn, __func__, domain, all->count);
        return nullptr;
    }
    const RadView* view = views[domain].load(std::memory_order_acquire);
    if (!view)
        return nullptr;
    if (radIndexOf(tag) >= view->count) {
        print.wrn("%s: InvalidParameter: tag (%u) >= tagCount (%u), domain %u", __func__, radIndexOf(tag),
                  view->count, domain);
        return nullptr;
    }
    const char* name =
        view->names ? __atomic_load_n(&view->names[radIndexOf(tag)], __ATOMIC_ACQUIRE) : nullptr;
    for (const char* c = name; c && *c; ++c)
        if (*c < ' ' || *c > '~') {
            print.wrn("%s: Invalid parameter string: tag (%u), domain %u", __func__, radIndexOf(tag), domain);
            return nullptr;
        }
    return name;
}

i32 AaConfigRadGetDomainSynchedTagString(char* buffer, u32 size, u32 domain)
{
    return std::snprintf(buffer, size, "qox.service.aaconfig.rad.domain.%u.synched", domain);
}

bool RadValueList::set(u32 tag, u32 value, bool isFromGlobalFile)
{
    for (RadStoredValue& known : values_)
        if (known.tag == tag) {
            known = {{tag, value}, isFromGlobalFile};
            return true;
        }
    try {
        values_.push_back({{tag, value}, isFromGlobalFile});
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

RadValueList& radPendingValues()
{
    static auto* const list = new RadValueList;
    return *list;
}

RadValueList& radFileValues()
{
    static auto* const list = new RadValueList;
    return *list;
}
