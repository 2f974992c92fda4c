// Changes current and default values. A change is written under the domain lock. Subscribers and callbacks
// are notified before the change lock is released, so they all see the changes in the same order.
#include "AaConfig.h"
#include "AaConfigRadFileText.h"
#include "AaConfigTagLock.h"
#include "AaPro.h"
#include "RadTable.h"
#include <cerrno>
#include <map>
#include <new>
#include <span>

namespace {

EAaConfigRet storeValueForLaterDomainRegistering(u32 tag, u32 value)
{
    print.dbg("%s: tag 0x%x, value 0x%x", __func__, tag, value);
    return radPendingValues().set(tag, value) ? EAaConfigRet_Ok : EAaConfigRet_NoMemory;
}

// Restores the defaults of the indices for which forEachIndex calls its argument.
template <class ForEachIndex>
EAaConfigRet restoreDefaults(const char* function, u32 domain, ForEachIndex&& forEachIndex)
{
    print.inf("%s: set default values for domain %u", function, domain);
    AaConfigTagLock order;
    AaConfigRadLock change(AaConfigRadGlobalChangeMutex, function);
    RadTable* all = radTable();
    if (!all)
        return EAaConfigRet_InvalidParameter;
    if (domain >= all->count) {
        radPrintOutOfRange(Err, function, domain, all->count);
        return EAaConfigRet_InvalidParameter;
    }
    std::vector<SAaConfigRadChange> changes;
    try {
        AaConfigRadLock lock(AaConfigRadDomainMutex, function);
        SAaConfigRadDomainRecord& record = all->domains[domain];
        if (!record.view)
            return EAaConfigRet_NotRegistered;
        forEachIndex(record, [&](u32 index) {
            if (radLoad(record.view->values[index]) != record.defaults[index])
                changes.push_back({radTag(domain, index), record.defaults[index]});
        });
        forEachIndex(record, [&](u32 index) { record.setFlags[index] = 0; });
        for (const SAaConfigRadChange& c : changes)
            radStore(record.view->values[radIndexOf(c.tag)], c.value);
    } catch (const std::bad_alloc&) {
        print.err("%s: No memory for allocate new radChangeList element", function);
        return EAaConfigRet_NoMemory;
    }
    AaConfigRadLock subscribers(AaConfigRadSubscriberMutex, function);
    AaConfigRadNotifSubscribers(changes);
    AaConfigRadNotifUpdateSubscribers(domain);
    return EAaConfigRet_Ok;
}

} // namespace

void AaConfigRadNotifSubscribers(std::span<const SAaConfigRadChange> changes)
{
    for (const SAaConfigRadChange& change : changes) {
        AaConfigRadNotifSubscribersTagValue(change.tag, change.value);
        aaConfigRad_NotifySubscribers(&change);
    }
}

EAaConfigRet AaConfigRadSetValue(u32 tag, u32 value)
{
    char euName[AAPRO_EU_NAME_LENGTH] = "";
    AaProEuGetNameCurrent(euName, sizeof euName);
    print.dbg("%s: tag = 0x%08x, value = 0x%08x, euName = %s", __func__, tag, value, euName);

    const u32 domain = radDomainOf(tag);
    const u32 index = radIndexOf(tag);
    AaConfigTagLock order;
    AaConfigRadLock change(AaConfigRadGlobalChangeMutex);
    RadTable* all = radTable();
    if (!all)
        return EAaConfigRet_InvalidParameter;
    if (domain >= all->count) {
        radPrintOutOfRange(Err, __func__, domain, all->count);
        return EAaConfigRet_InvalidParameter;
    }
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex);
        SAaConfigRadDomainRecord& record = all->domains[domain];
        if (!record.view) {
            lock.unlock();
            return storeValueForLaterDomainRegistering(tag, value);
        }
        if (index >= record.view->count)
            return EAaConfigRet_InvalidParameter;
        record.setFlags[index] = 1;
        if (radLoad(record.view->values[index]) == value)
            return EAaConfigRet_Ok;
        radStore(record.view->values[index], value);
    }
    const SAaConfigRadChange done{tag, value};
    AaConfigRadLock subscribers(AaConfigRadSubscriberMutex);
    AaConfigRadNotifSubscribers({&done, 1});
    return EAaConfigRet_Ok;
}

void aaConfigRadSetFileValue(u32 tag, u32 value, bool isFromGlobalFile)
{
    AaConfigRadSetValue(tag, value);
    print.dbg("%s: tag 0x%x, value 0x%x", "radSlaveStoreValue", tag, value);
    AaConfigRadLock change(AaConfigRadGlobalChangeMutex);
    radFileValues().set(tag, value, isFromGlobalFile);
}

bool aaConfigRadUpdateFileValues(u32 domain)
{
    AaConfigTagLock order;
    AaConfigRadLock change(AaConfigRadGlobalChangeMutex);
    std::vector<RadStoredValue> outdated = radFileValues().all();
    std::erase_if(outdated, [=](const RadStoredValue& known) {
        return !known.isFromGlobalFile || radDomainOf(known.tag) != domain ||
               AaConfigRadGetValue(known.tag) != known.value;
    });
    if (outdated.empty())
        return false;
    std::map<u32, u32> lines;
    RadFile file(confFilePath);
    while (file.next())
        if (file.isParameter())
            lines[file.key()] = file.value();
    const bool isComplete = file.isOpen() ? file.wasReadWhole() : file.error() == ENOENT;
    std::erase_if(outdated, [&](const RadStoredValue& known) {
        const auto line = lines.find(known.tag);
        return line != lines.end() && line->second == known.value;
    });
    if (!isComplete || outdated.empty())
        return false;
    std::vector<u16> removed;
    for (const RadStoredValue& known : outdated)
        if (const auto line = lines.find(known.tag); line != lines.end()) {
            radPendingValues().set(known.tag, line->second);
            aaConfigRadSetFileValue(known.tag, line->second, true);
        } else {
            removed.push_back(u16(radIndexOf(known.tag)));
            radFileValues().remove(known.tag); // otherwise, the master would not send the value that it has
            radPendingValues().remove(known.tag);
        }
    if (!removed.empty())
        AaConfigRadRestoreDefaultValues(domain, removed.data(), u32(removed.size()));
    return true;
}

EAaConfigRet AaConfigRadUpdateDefaultValue(u32 tag, u32 value)
{
    char euName[AAPRO_EU_NAME_LENGTH] = "";
    AaProEuGetNameCurrent(euName, sizeof euName);
    print.inf("%s: tag = 0x%08x, value = 0x%08x, euName = %s", __func__, tag, value, euName);
    RadTable* all = radTable();
    if (!all)
        return EAaConfigRet_InvalidParameter;
    if (radDomainOf(tag) >= all->count) {
        radPrintOutOfRange(Err, __func__, radDomainOf(tag), all->count);
        return EAaConfigRet_InvalidParameter;
    }
    bool sized;
    {
        AaConfigRadLock lock(AaConfigRadDomainMutex);
        SAaConfigRadDomainRecord& record = all->domains[radDomainOf(tag)];
        sized = record.view;
        if (sized && radIndexOf(tag) < record.view->count) {
            record.defaults[radIndexOf(tag)] = value;
            return EAaConfigRet_Ok;
        }
    }
    if (sized)
        print.err("%s: tag index out of range: tag = 0x%08x, value = 0x%08x, euName = %s", __func__, tag,
                  value, euName);
    else
        print.err("%s: domain not registered: tag = 0x%08x, value = 0x%08x, euName = %s", __func__, tag,
                  value, euName);
    return sized ? EAaConfigRet_InvalidParameter : EAaConfigRet_NotRegistered;
}

EAaConfigRet AaConfigRadSetDefaultValues(u32 domain)
{
    return restoreDefaults(__func__, domain, [](const SAaConfigRadDomainRecord& record, auto&& restore) {
        for (u32 i = 0; i < record.view->count; ++i)
            restore(i);
    });
}

EAaConfigRet AaConfigRadRestoreDefaultValues(u32 domain, const u16* indices, u32 count)
{
    if (!indices || count == 0) {
        print.inf("%s: set default values for domain %u", __func__, domain);
        return EAaConfigRet_InvalidParameter;
    }
    return restoreDefaults(__func__, domain, [=](const SAaConfigRadDomainRecord& record, auto&& restore) {
        for (u32 i = 0; i < count; ++i)
            if (indices[i] < record.view->count)
                restore(indices[i]);
    });
}
