// Reads whole domains. The domain lock is held while the caller's array is filled.
#include "RadTable.h"

namespace {

// Calls f(record) for a domain that has a size, with the domain lock held.
template <class F>
void withDomain(const char* function, u32 domain, F&& f)
{
    RadTable* all = radTable();
    if (!all || domain >= all->count) {
        print.wrn("%s: domain %u out of range (>= %u)", function, domain, all ? all->count : 0);
        return;
    }
    AaConfigRadLock lock(AaConfigRadDomainMutex, function);
    if (all->domains[domain].view)
        f(all->domains[domain]);
}

void fillCurrent(const SAaConfigRadDomainRecord& record, u32 index, SAaConfigRadParamData& out)
{
    out.defaultValue = record.defaults[index];
    out.currentValue = radLoad(record.view->values[index]);
    out.setMask = record.setFlags[index] ? EAaConfigRadParamSetMask_Current : 0;
}

bool printsAreOn()
{
    return AaConfigRadGetValue(print.featureId);
}

} // namespace

i32 AaConfigRadGetNonDefaultTagCount(u32 domain)
{
    i32 count = 0;
    if (radDomain(domain))
        withDomain(__func__, domain, [&](const SAaConfigRadDomainRecord& record) {
            for (u32 i = 0; i < record.view->count; ++i)
                count += radLoad(record.view->values[i]) != record.defaults[i];
        });
    return count;
}

void AaConfigRadGetAllTags(SAaConfigRadParams* params, u32 domain)
{
    u32 count = 0;
    withDomain(__func__, domain, [&](const SAaConfigRadDomainRecord& record) {
        for (count = 0; count < record.view->count; ++count)
            params[count] = {count, 4, radLoad(record.view->values[count])};
    });
    for (u32 i = 0; i < count && printsAreOn(); ++i)
        print.dbg("%s: index = 0x%x, value = 0x%x", __func__, i, params[i].value);
}

void AaConfigRadGetAllDefTags(SAaConfigRadParams* params, u32 domain)
{
    u32 count = 0;
    withDomain(__func__, domain, [&](const SAaConfigRadDomainRecord& record) {
        for (count = 0; count < record.view->count; ++count)
            params[count] = {count, 4, record.defaults[count]};
    });
    for (u32 i = 0; i < count && printsAreOn(); ++i)
        print.dbg("%s: index = 0x%x, value = %u", __func__, i, params[i].value);
}

void AaConfigRadGetAllSyncTags(SAaConfigRadSyncParams* params, u32 domain)
{
    u32 count = 0;
    withDomain(__func__, domain, [&](const SAaConfigRadDomainRecord& record) {
        for (count = 0; count < record.view->count; ++count) {
            params[count].tag = count;
            params[count].size = 4;
            params[count].defaultValue = record.defaults[count];
            params[count].currentValue = radLoad(record.view->values[count]);
            params[count].flashSet = 0;
        }
    });
    for (u32 i = 0; i < count && printsAreOn(); ++i)
        print.dbg("%s: domain = %u, index = 0x%x, defValue = 0x%x, currValue = 0x%x", __func__, domain, i,
                  params[i].defaultValue, params[i].currentValue);
}

void AaConfigRadGetAllFlashTags(SAaConfigRadSyncParams* params, u32 domain, u32 count)
{
    const char* name = aaConfigRadGetDomainString(radTag(domain, 0));
    print.dbg("%s: '%s'", __func__, name ? name : "");
    AaConfigRadLock change(AaConfigRadGlobalChangeMutex);
    for (const SAaConfigRadChange& stored : radFileValues().all()) {
        const u32 index = radIndexOf(stored.tag);
        if (radDomainOf(stored.tag) != domain)
            continue;
        if (index >= count) {
            print.inf("%s: invalid parameter index 0x%04x for domain %u ignored, tagCount = 0x%04x !!!",
                      __func__, index, domain, count);
            continue;
        }
        params[index].flashSet = 1;
        params[index].flashValue = stored.value;
        print.dbg("%s: tag = 0x%x, value = 0x%x", __func__, stored.tag, stored.value);
    }
}

void AaConfigRadGetAllRadsData(u32 domain, SAaConfigRadParamData* params)
{
    withDomain(__func__, domain, [&](const SAaConfigRadDomainRecord& record) {
        for (u32 i = 0; i < record.view->count; ++i) {
            params[i].tag = i;
            fillCurrent(record, i, params[i]);
        }
    });
}

void AaConfigRadGetSelectedRadsData(u32 domain, SAaConfigRadParamData* params, u32 count)
{
    withDomain(__func__, domain, [&](const SAaConfigRadDomainRecord& record) {
        for (u32 i = 0; i < count; ++i)
            if (params[i].tag < record.view->count)
                fillCurrent(record, params[i].tag, params[i]);
    });
}

void AaConfigRadGetNonDefaultTagsData(u32 domain, SAaConfigRadParamData* params)
{
    withDomain(__func__, domain, [&](const SAaConfigRadDomainRecord& record) {
        for (u32 i = 0; i < record.view->count; ++i)
            if (radLoad(record.view->values[i]) != record.defaults[i]) {
                params->tag = i;
                fillCurrent(record, i, *params++);
            }
    });
}

std::vector<SAaConfigRadParamData> aaConfigRadSnapshot(u32 domain)
{
    if (!radDomain(domain))
        return {};
    AaConfigRadLock lock(AaConfigRadDomainMutex);
    std::vector<SAaConfigRadParamData> params(AaConfigRadGetTagCount(domain));
    AaConfigRadGetAllRadsData(domain, params.data());
    return params;
}
