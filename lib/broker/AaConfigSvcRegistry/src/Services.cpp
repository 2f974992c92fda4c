// The services that this process knows, and their subscribers. An entry exists while it has a service or a
// subscriber. Subscribers to all minor versions are in the entry with the wildcard version.
#include "Registry.h"
#include <map>
#include <ranges>

namespace AaConfig::Svc {
namespace {

struct Entry {
    u64 age;                       // higher: made later
    std::optional<Record> service; // nothing: subscribers only
    std::vector<Subscriber> subscribers;
};
using List = std::map<Key, Entry>;

constinit std::mutex AaConfigSvcRegMutex;
List& serviceList = *new List;

Entry& entryFor(const Key& key)
{
    static u64 made = 0;
    return serviceList.try_emplace(key, ++made).first->second;
}

void printEntry(const char* function, const char* step, const Key& key)
{
    print.dbg("%s: %s (name '%s', major version '%u', minor version '0x%X')", function, step,
              key.name.c_str(), key.majorVersion, key.minorVersion);
}

Key withMinor(Key key, u32 minorVersion)
{
    key.minorVersion = minorVersion;
    return key;
}

// Returns the entries of all minor versions, or only the key's.
auto entriesOf(const Key& key, bool anyMinor)
{
    return std::ranges::subrange(
        serviceList.lower_bound(anyMinor ? withMinor(key, 0) : key),
        serviceList.upper_bound(anyMinor ? withMinor(key, AACONFIG_SVC_ANY_MINOR_SUBSCRIBED) : key));
}

void dropUnusedEntries(const Key& key, const char* function = __builtin_FUNCTION())
{
    const auto all = entriesOf(key, true);
    for (auto next = all.begin(); next != all.end();) {
        const auto entry = next++;
        if (entry->second.service || !entry->second.subscribers.empty())
            continue;
        printEntry(function, "delete empty service entry", entry->first);
        serviceList.erase(entry);
    }
}

bool scopeMatch(u32 scope, const Record& service)
{
    print.dbg("%s: scope '%u', regScope '%u', regNid '0x%04X', eeId '%u', regEeId '%u'", __func__, scope,
              service.scope, nodeOf(service), AaProEeCurrent(), service.eeId);
    return scope == EAaConfigSvcScope_GLOBAL ||
           (scope == EAaConfigSvcScope_CE ? aaSysComIsOwnNode(nodeOf(service)) : isOfThisProcess(service));
}

Records newestFirst(auto&& entries, u32 scope)
{
    std::map<u64, Record, std::greater<>> byAge;
    for (const auto& [key, entry] : entries)
        if (entry.service && scopeMatch(scope, *entry.service))
            byAge[entry.age] = *entry.service;
    const auto records = std::views::values(byAge);
    return {records.begin(), records.end()};
}

bool holds(const std::vector<Subscriber>& subscribers, TAaSysComSicad address)
{
    return std::ranges::find(subscribers, address, &Subscriber::sicad) != subscribers.end();
}

// Returns the subscribers of this version and of all versions, each address once.
std::vector<Subscriber> subscribersOf(const Key& key)
{
    std::vector<Subscriber> all;
    for (const Key& wanted : {key, withMinor(key, AACONFIG_SVC_ANY_MINOR_SUBSCRIBED)})
        if (const auto known = serviceList.find(wanted); known != serviceList.end())
            for (const Subscriber& subscriber : std::views::reverse(known->second.subscribers))
                if (!holds(all, subscriber.sicad))
                    all.push_back(subscriber);
    return all;
}

void sendSvcRegNotification(Record record, bool isThere, TAaSysComSicad subscriber)
{
    record.eeId = record.resend = 0;
    if (!isThere)
        record.scope = record.sicad = 0;
    if (sendRecord(AACONFIG_SVC_REG_NOTIF_MSG, record, subscriber))
        print.inf("%s: AACONFIG_SVC_REG_NOTIF_MSG for service %s, major version %u, minor version 0x%X, "
                  "scope %u, SICAD 0x%08X to SICAD 0x%08X",
                  __func__, record.name, record.majorVersion, record.minorVersion, record.scope, record.sicad,
                  subscriber);
    else
        print.err("%s: Could not create AACONFIG_SVC_REG_NOTIF_MSG for service %s, major version %u, minor "
                  "version 0x%X, SICAD 0x%08X to SICAD 0x%08X",
                  __func__, record.name, record.majorVersion, record.minorVersion, record.sicad, subscriber);
}

void notifSvcRegSubscribers(const Record& service, bool isThere)
{
    for (const Subscriber& subscriber : subscribersOf(keyOf(service)))
        if (scopeMatch(subscriber.scope, service))
            sendSvcRegNotification(service, isThere, subscriber.sicad);
}

u32 severityOf(Origin origin)
{
    return origin == Origin::Call ? u32(Inf) : svcRegLogSeverity();
}

Record withdraw(Entry& entry, Origin origin)
{
    const Record service = *std::exchange(entry.service, std::nullopt);
    print(severityOf(origin),
          "%s: service unregistered (name '%s', major version '%u', minor version '0x%X', scope '%u')",
          "unRegisterService", service.name, service.majorVersion, service.minorVersion, service.scope);
    notifSvcRegSubscribers(service, false);
    return service;
}

bool isSame(const Record& known, const Record& next)
{
    return known.eeId == next.eeId && known.sicad == next.sicad;
}

// Whether a new registration replaces the known one without a withdrawal. It does if the process that offered
// the service has ended, so a successor need not wait for the collector. But if the successor of a global
// service is on another node, all nodes wait for the withdrawal. For a process on another node, its own node
// has already checked this. The new registration also replaces one of the same process with another address,
// because the withdrawal in between may have been lost.
bool givesWay(const Record& known, const Record& next, Origin origin)
{
    if (isSame(known, next))
        return false;
    const bool isOwn = aaSysComIsOwnNode(nodeOf(known)), isOfOneNode = nodeOf(known) == nodeOf(next);
    if (isOwn && !aaThreadAlive(known.eeId))
        return isOfOneNode || known.scope != EAaConfigSvcScope_GLOBAL;
    return origin == Origin::Message && !next.resend && isOfOneNode && (!isOwn || known.eeId == next.eeId);
}

} // namespace

EAaConfigRet registerService(const Record& record, Origin origin)
try {
    const AaMutexLock lock(AaConfigSvcRegMutex);
    if (serviceList.contains(keyOf(record)))
        printEntry(__func__, "found in list", keyOf(record));
    else
        print.dbg("%s: create new element (name '%s', major version '%u', minor version '0x%X', scope '%u', "
                  "sicad '0x%08X')",
                  __func__, record.name, record.majorVersion, record.minorVersion, record.scope,
                  record.sicad);
    Entry& entry = entryFor(keyOf(record));
    if (entry.service && givesWay(*entry.service, record, origin))
        withdraw(entry, origin);
    if (entry.service) {
        const bool isRepeated =
            record.resend || (origin == Origin::Message && isSame(*entry.service, record));
        print(isRepeated ? Dbg : Wrn,
              "%s: %salready registered (name '%s', major version '%u', minor version '0x%X', scope '%u', "
              "sicad '0x%08X')",
              __func__, record.resend ? "resent " : "", record.name, record.majorVersion, record.minorVersion,
              record.scope, record.sicad);
        return EAaConfigRet_InvalidParameter;
    }
    entry.service = record;
    entry.service->resend = 0;
    print(severityOf(origin),
          "%s: service registered (name '%s', major version '%u', minor version '0x%X', scope '%u', sicad "
          "'0x%08X', eeId '%u')",
          __func__, record.name, record.majorVersion, record.minorVersion, record.scope, record.sicad,
          record.eeId);
    notifSvcRegSubscribers(record, true);
    return EAaConfigRet_Ok;
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}

std::optional<Record> unRegisterService(const Record& withdrawal, Origin origin)
{
    const Key key = keyOf(withdrawal);
    const AaMutexLock lock(AaConfigSvcRegMutex);
    const auto known = serviceList.find(key);
    if (known == serviceList.end()) {
        print.wrn("%s: service not registered (name '%s', major version '%u', minor version '0x%X')",
                  __func__, key.name.c_str(), key.majorVersion, key.minorVersion);
        return std::nullopt;
    }
    // A late withdrawal of another process's service must not remove the service that this process offers
    // now. Services with scope EE are never withdrawn by a message, because a process of another node may
    // have the same id.
    Entry& entry = known->second;
    if (!entry.service ||
        (origin == Origin::Message && isOfThisProcess(*entry.service) &&
         (entry.service->scope == EAaConfigSvcScope_EE || entry.service->eeId != withdrawal.eeId)))
        return std::nullopt;
    printEntry(__func__, "found in list", key);
    const Record service = withdraw(entry, origin);
    dropUnusedEntries(key);
    return service;
}

void unRegisterServicesIf(const std::function<bool(const Record&)>& isGone)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    Records gone = newestFirst(serviceList, EAaConfigSvcScope_GLOBAL);
    std::erase_if(gone, std::not_fn(isGone));
    for (const Record& service : gone) {
        withdraw(serviceList.at(keyOf(service)), Origin::Message);
        dropUnusedEntries(keyOf(service));
    }
}

EAaConfigRet subscribeService(const Key& key, const Subscriber& subscriber)
try {
    const AaMutexLock lock(AaConfigSvcRegMutex);
    if (!serviceList.contains(key)) {
        printEntry(__func__, "create and add not registered service to local registry list", key);
        printEntry(__func__, "add new service request", key);
    } else if (holds(subscribersOf(key), subscriber.sicad)) {
        print.dbg("%s: already subscribeded (name '%s', major version '%u', minor version '0x%X', scope "
                  "'%u', sicad '0x%08X')",
                  __func__, key.name.c_str(), key.majorVersion, key.minorVersion, subscriber.scope,
                  subscriber.sicad);
        return EAaConfigRet_InvalidParameter;
    }
    entryFor(key).subscribers.push_back(subscriber);
    print.inf("%s: add new subscriber (name '%s', major version '%u', minor version '0x%X', scope '%u', "
              "sicad '0x%08X', eeId '%u')",
              __func__, key.name.c_str(), key.majorVersion, key.minorVersion, subscriber.scope,
              subscriber.sicad, AaProEeCurrent());
    for (const Record& service :
         newestFirst(entriesOf(key, key.minorVersion == AACONFIG_SVC_ANY_MINOR_SUBSCRIBED), subscriber.scope))
        sendSvcRegNotification(service, true, subscriber.sicad);
    return EAaConfigRet_Ok;
} catch (const std::bad_alloc&) {
    print.err("%s: no memory to allocate subscriber element (name '%s', major version '%u', minor version "
              "'0x%X', scope '%u', sicad '0x%08X')",
              __func__, key.name.c_str(), key.majorVersion, key.minorVersion, subscriber.scope,
              subscriber.sicad);
    return EAaConfigRet_NoMemory;
}

EAaConfigRet unSubscribeService(const Key& key, TAaSysComSicad subscriber)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    if (!serviceList.contains(key)) {
        print.dbg("%s: service not registered", __func__);
        return EAaConfigRet_NotRegistered;
    }
    printEntry(__func__, "service found", key);
    for (auto& [version, entry] : entriesOf(key, key.minorVersion == AACONFIG_SVC_ANY_MINOR_SUBSCRIBED))
        if (std::erase_if(entry.subscribers, [=](const Subscriber& s) { return s.sicad == subscriber; }))
            print.inf("%s: remove subscriber entry (name '%s', major version '%u', minor version '0x%X', "
                      "sicad '0x%08X')",
                      __func__, key.name.c_str(), key.majorVersion, version.minorVersion, subscriber);
    dropUnusedEntries(key);
    return EAaConfigRet_Ok;
}

Records findServices(const Key& key, u32 scope)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    return newestFirst(entriesOf(key, key.minorVersion == AACONFIG_SVC_ANY_MINOR_LOOKUP), scope);
}

void forEachService(const std::function<void(const Record&)>& visit)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    std::ranges::for_each(newestFirst(serviceList, EAaConfigSvcScope_GLOBAL), visit);
}

void visitService(const Key& key, const std::function<void(const Record&)>& visit)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    if (const auto known = serviceList.find(key); known != serviceList.end() && known->second.service)
        visit(*known->second.service);
}

} // namespace AaConfig::Svc
