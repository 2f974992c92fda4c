// Registers, sizes and releases domains.
#include "AaConfigTagLock.h"
#include "AaPro.h"
#include "RadTable.h"
#include <algorithm>
#include <cstdlib>
#include <new>

static constexpr u32 euNameSize = AAPRO_EU_NAME_LENGTH;
static std::atomic<bool> fileRead{false};

void aaConfigRadFileWasRead()
{
    fileRead = true;
}

namespace {

// Returns a view of this size, with the caller's arrays if values is not NULL. Reuses a released view if
// possible. Returns NULL if there is no memory.
RadView* takeView(SAaConfigRadDomainRecord& domain, u32 count, u32* values, const char** names)
{
    auto same = [&](const RadView* v) {
        return v->own ? !values && v->count == count
                      : v->values == values && v->names == names && v->count == count;
    };
    auto found = std::find_if(domain.retired.begin(), domain.retired.end(), same);
    RadView* view;
    if (found != domain.retired.end()) {
        view = *found;
        domain.retired.erase(found);
    } else {
        domain.retired.reserve(domain.retired.size() + 1); // so that releasing the view cannot fail
        const size_t arrays = values ? 0 : count * (sizeof(char*) + sizeof(u32));
        view = static_cast<RadView*>(std::malloc(sizeof(RadView) + arrays));
        if (!view)
            return nullptr;
        auto** ownNames = reinterpret_cast<const char**>(view + 1);
        *view = {count, values ? values : reinterpret_cast<u32*>(ownNames + count), values ? names : ownNames,
                 !values};
    }
    if (view->own)
        for (u32 i = 0; i < count; ++i) {
            radStore(view->values[i], 0);
            __atomic_store_n(&view->names[i], nullptr, __ATOMIC_RELEASE);
        }
    return view;
}

// Sizes a domain that has no size yet. Call with the domain lock held.
EAaConfigRet size(u32 number, SAaConfigRadDomainRecord& domain, u32 count, u32* values, const char** names)
try {
    std::vector<u32> defaults(count);
    if (values)
        std::copy(values, values + count, defaults.begin());
    std::vector<u8> setFlags(count);
    RadView* view = takeView(domain, count, values, names);
    if (!view)
        return EAaConfigRet_NoMemory;
    domain.defaults.swap(defaults);
    domain.setFlags.swap(setFlags);
    domain.view = view;
    radPublish(number, view);
    return EAaConfigRet_Ok;
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}

void printNonZeroValues(const char* function, u32 domain)
{
    for (u32 i = 0, count = AaConfigRadGetTagCount(domain); i < count; ++i) {
        const u32 tag = radTag(domain, i);
        if (const u32 value = AaConfigRadGetValue(tag))
            print.dbg("%s: [0x%X] (%u) = 0x%X (%u)", function, tag, tag, value, value);
    }
}

void applyPendingValues(const char* function, u32 domain, const char* name)
{
    AaConfigTagLock order;
    AaConfigRadLock lock(AaConfigRadGlobalChangeMutex);
    const auto& pending = radPendingValues().all();
    if (pending.empty())
        return;
    print.dbg("%s: Update domain '%s' values from configuration file:", function, name);
    for (size_t i = 0; i < pending.size(); ++i) { // by index, because callbacks may add elements
        const SAaConfigRadChange change = pending[i];
        if (radDomainOf(change.tag) != domain)
            continue;
        AaConfigRadSetValue(change.tag, change.value);
        print.dbg("%s: [0x%X] (%u) = 0x%X (%u)", function, change.tag, change.tag, change.value,
                  change.value);
    }
}

EAaConfigRet registerDomain(const char* function, u32 domain, const char* name, void (*initFunction)(void))
{
    char euName[euNameSize] = "";
    AaProEuGetNameCurrent(euName, sizeof euName);
    RadTable* all = radTable();
    if (!all || !name || !initFunction)
        return EAaConfigRet_InvalidParameter;
    if (domain >= all->count) {
        radPrintOutOfRange(Err, function, domain, all->count);
        return EAaConfigRet_InvalidParameter;
    }
    SAaConfigRadDomainRecord& record = all->domains[domain];
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex, function);
        if (const char* known = record.name) {
            lock.unlock();
            print.err("%s: Domain %u '%s' has already been registered with name '%s'", function, domain, name,
                      known);
            return EAaConfigRet_AlreadyRegistered;
        }
        record.name = name;
        record.initFunction = initFunction;
    }
    initFunction();
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex, function);
        if (!record.view) {
            record.name = nullptr;
            record.initFunction = nullptr;
            lock.unlock();
            print.err("%s: Domain '%s' registration failed, invalid tag count %u", function, name, 0);
            return EAaConfigRet_InvalidParameter;
        }
    }
    print.dbg("%s: Domain '%s', euName '%s' default non-zero values:", function, name, euName);
    printNonZeroValues(function, domain);
    applyPendingValues(function, domain, name);
    if (fileRead) {
        print.dbg("%s: Domain '%s', euName '%s' non-zero values after configuration file update:", function,
                  name, euName);
        printNonZeroValues(function, domain);
    }
    aaConfigRadRegisterDomainToMaster(domain);
    return EAaConfigRet_Ok;
}

} // namespace

EAaConfigRet AaConfigRadRegisterDomain(u32 domain, const char* name, void (*initFunction)(void))
{
    return registerDomain(__func__, domain, name, initFunction);
}

EAaConfigRet AaConfigRadRegisterDomainSynch(u32 domain, const char* name, void (*initFunction)(void))
{
    return registerDomain(__func__, domain, name, initFunction);
}

EAaConfigRet AaConfigRadSetDomain(u32 domain, const char* name, u32* values, u32 count, const char** names)
{
    RadTable* all = radTable();
    if (!all || !name || !values || count == 0)
        return EAaConfigRet_InvalidParameter;
    if (domain >= all->count) {
        radPrintOutOfRange(Err, __func__, domain, all->count);
        return EAaConfigRet_InvalidParameter;
    }
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex);
        SAaConfigRadDomainRecord& record = all->domains[domain];
        if (record.view)
            return EAaConfigRet_AlreadyRegistered;
        if (const EAaConfigRet result = size(domain, record, count, values, names))
            return result;
        record.name = name;
        record.initFunction = nullptr;
    }
    print.dbg("%s: Domain '%s' default non-zero values:", __func__, name);
    printNonZeroValues(__func__, domain);
    applyPendingValues(__func__, domain, name);
    if (fileRead) {
        print.dbg("%s: Domain '%s' non-zero values after configuration file update:", __func__, name);
        printNonZeroValues(__func__, domain);
    }
    aaConfigRadRegisterDomainToMaster(domain);
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadSetMaxTagCount(u32 domain, u32 count)
{
    RadTable* all = radTable();
    if (count == 0 || !all)
        return EAaConfigRet_InvalidParameter;
    if (domain >= all->count) {
        radPrintOutOfRange(Err, __func__, domain, all->count);
        return EAaConfigRet_InvalidParameter;
    }
    count &= 0xFFFF; // some callers pass the key after the last parameter
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex);
        SAaConfigRadDomainRecord& record = all->domains[domain];
        if (record.view)
            return EAaConfigRet_AlreadyRegistered;
        if (count == 0)
            return EAaConfigRet_InvalidParameter;
        if (count <= radMaxTagCount)
            if (const EAaConfigRet result = size(domain, record, count, nullptr, nullptr))
                return result;
    }
    if (count > radMaxTagCount) {
        print.err("%s: number of R&D tags to high (max. %u): domain = %u, count = %u", __func__,
                  radMaxTagCount, domain, count);
        return EAaConfigRet_InvalidParameter;
    }
    print.inf("%s: domain = %u, count = %u", __func__, domain, count);
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadSetDefault(u32 tag, const char* name, u32 defaultValue)
{
    RadTable* all = radTable();
    if (!all)
        return EAaConfigRet_InvalidParameter;
    const u32 domain = radDomainOf(tag);
    const u32 index = radIndexOf(tag);
    if (domain >= all->count) {
        radPrintOutOfRange(Wrn, __func__, domain, all->count);
        return EAaConfigRet_InvalidParameter;
    }
    u32 count = 0;
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex);
        SAaConfigRadDomainRecord& record = all->domains[domain];
        if (record.view && index < (count = record.view->count)) {
            if (record.view->names)
                __atomic_store_n(&record.view->names[index], name, __ATOMIC_RELEASE);
            record.defaults[index] = defaultValue;
            radStore(record.view->values[index], defaultValue);
            record.setFlags[index] = 0;
            return EAaConfigRet_Ok;
        }
    }
    print.wrn("%s: InvalidParameter: tag (%u) >= tagCount (%u)", __func__, index, count);
    return EAaConfigRet_InvalidParameter;
}

void AaConfigRadFreeDomain(u32 domain)
{
    SAaConfigRadDomainRecord* record = radDomain(domain);
    if (!record)
        return;
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex);
        if (!record->view)
            return;
        radPublish(domain, nullptr);
        record->retired.push_back(record->view);
        record->view = nullptr;
        record->name = nullptr;
        record->initFunction = nullptr;
        record->defaults = {};
        record->setFlags = {};
    }
    print.inf("%s: domain = %u", __func__, domain);
}

void AaConfigRadUnRegisterDomain(u32 domain)
{
    if (!radDomain(domain) || AaConfigRadGetTagCount(domain) == 0)
        return;
    aaConfigRadUnRegisterDomainFromMaster(domain);
    print.inf("%s: Domain '%u' unregistered", __func__, domain);
    AaConfigRadFreeDomain(domain);
}
