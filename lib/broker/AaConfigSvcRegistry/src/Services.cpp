// The services that this process knows, and their subscribers. An entry exists while it has an offer or a
// subscriber. Subscribers to all minor versions are in the entry with the wildcard version.
//
// If several processes offer a service, the first offer counts. The order is the same everywhere, so all
// nodes find the same process.
#include "Registry.h"
#include <map>
#include <ranges>

namespace AaConfig::Svc {
namespace {

// The offers are sorted by scope, then node, then eeId, and serviceOf takes the first that fits.
// New subscribers are added at the end.
struct Entry {
    u64 age; // higher: made later
    std::map<Owner, Offer> offers;
    std::vector<Subscriber> subscribers;
};
using List = std::map<Key, Entry>;

// Guards serviceList and the counter in entryFor. The functions in the unnamed namespace that
// touch the list expect it to be held, and those declared in Registry.h take it. It isn't
// recursive, so a callback that runs under it must not call one of those. Code that also needs the
// mutex "changing" takes that one first, as handleSvcRegPublicUnReg does.
constinit std::mutex AaConfigSvcRegMutex;
// Never deleted, so no destructor at process exit can take the list from a thread that is still
// running.
List& serviceList = *new List;

Entry& entryFor(const Key& key)
{
    // The counter also rises if the entry exists already, so ages have gaps, but no two entries
    // share one, and a later entry has the higher age.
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
    // Keys sort by name, major and then minor version, so all minor versions of a service are
    // neighbours. The upper bound lies behind the wildcard version, so the range includes the
    // entry of subscribers to all versions. Without anyMinor, the range has one entry, or none if
    // the key is unknown.
    return std::ranges::subrange(
        serviceList.lower_bound(anyMinor ? withMinor(key, 0) : key),
        serviceList.upper_bound(anyMinor ? withMinor(key, AACONFIG_SVC_ANY_MINOR_SUBSCRIBED) : key));
}

// Looks at all minor versions of the key, because a wildcard unsubscription can empty several
// entries at once. The default argument puts the caller's name in the print. References into an
// entry may be invalid after this call.
void dropUnusedEntries(const Key& key, const char* function = __builtin_FUNCTION())
{
    const auto all = entriesOf(key, true);
    for (auto next = all.begin(); next != all.end();) {
        // Steps on before the erase, which invalidates only the iterator of the erased entry.
        const auto entry = next++;
        if (!entry->second.offers.empty() || !entry->second.subscribers.empty())
            continue;
        printEntry(function, "delete empty service entry", entry->first);
        serviceList.erase(entry);
    }
}

bool scopeMatch(u32 scope, const Offer& offer)
{
    print.dbg("%s: scope '%u', regScope '%u', regNid '0x%04X', eeId '%u', regEeId '%u'", __func__, scope,
              offer.scope, nodeOf(offer), AaProEeCurrent(), offer.eeId);
    // The global scope finds every offer known here, and the CE scope those of this node. Any
    // other scope finds only offers that this process made with an address on this node. The
    // offer's own scope isn't compared, so a lookup with CE scope also finds a global offer of
    // this node.
    return scope == EAaConfigSvcScope_GLOBAL ||
           (aaSysComIsOwnNode(nodeOf(offer)) &&
            (scope == EAaConfigSvcScope_CE || offer.origin == Origin::ThisProcess));
}

std::optional<Record> serviceOf(const std::map<Owner, Offer>& offers, u32 scope)
{
    // The first match in the order of Owner wins. If nodes 2 and 5 both offer a service globally,
    // a global lookup gives that of node 2 on each node that knows both, whichever came first.
    for (const auto& [owner, offer] : offers)
        if (scopeMatch(scope, offer))
            return offer;
    return std::nullopt;
}

// Returns the services that a lookup with this scope finds, the newest first.
Records servicesOf(auto&& entries, u32 scope)
{
    // Each entry adds at most one service, and the ages differ, so none overwrites another. Ages
    // 3, 7 and 5 come out as 7, 5, 3.
    std::map<u64, Record, std::greater<>> byAge;
    for (const auto& [key, entry] : entries)
        if (const auto service = serviceOf(entry.offers, scope))
            byAge[entry.age] = *service;
    const auto services = std::views::values(byAge);
    return {services.begin(), services.end()};
}

bool holds(const std::vector<Subscriber>& subscribers, TAaSysComSicad address)
{
    return std::ranges::find(subscribers, address, &Subscriber::sicad) != subscribers.end();
}

// Returns the subscribers of this version and of all versions, each address once.
std::vector<Subscriber> subscribersOf(const Key& key)
{
    std::vector<Subscriber> all;
    // The exact version comes first, so an address that is in both entries counts with the scope
    // of its exact subscription. A subscriber whose address has been given to a new owner is
    // skipped, but stays in its entry. Within an entry, the latest subscriber comes first.
    for (const Key& wanted : {key, withMinor(key, AACONFIG_SVC_ANY_MINOR_SUBSCRIBED)})
        if (const auto known = serviceList.find(wanted); known != serviceList.end())
            for (const Subscriber& subscriber : std::views::reverse(known->second.subscribers))
                if (!holds(all, subscriber.sicad) &&
                    subscriber.timesGiven == aaSysComOwnerOf(subscriber.sicad).timesGiven)
                    all.push_back(subscriber);
    return all;
}

void sendSvcRegNotification(Record record, bool isThere, TAaSysComSicad subscriber)
{
    // These two fields serve only the exchange between registries, so subscribers get zeros. The
    // record is a copy, and the list keeps its values.
    record.eeId = record.resend = 0;
    // A withdrawal differs from a registration in its zero scope and address.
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

// Notifies a subscriber that finds another service than before.
void notifSvcRegSubscribers(const std::optional<Record>& former, const std::optional<Record>& found,
                            TAaSysComSicad subscriber)
{
    // Sends nothing if the subscriber finds the same offer as before, or still none. If another
    // offer takes over, the withdrawal goes first, so the last message describes the service that
    // now counts.
    if (former && found && isSame(*former, *found))
        return;
    if (former)
        sendSvcRegNotification(*former, false, subscriber);
    if (found)
        sendSvcRegNotification(*found, true, subscriber);
}

// Adds or removes the offer.
void change(const Offer& offer, bool isOffered, bool isCall)
{
    // Needs the lock. What each subscriber finds is determined before and after the change, and
    // only differences are sent. If nodes 2 and 5 offer a service globally, removing the offer of
    // node 2 sends global subscribers a withdrawal and then the offer of node 5. Removing that of
    // node 5 instead sends them nothing.
    const Key key = keyOf(offer);
    const u32 severity = isCall ? u32(Inf) : svcRegLogSeverity();
    if (isOffered)
        print(severity,
              "%s: service registered (name '%s', major version '%u', minor version '0x%X', scope '%u', "
              "sicad '0x%08X', eeId '%u')",
              "registerService", offer.name, offer.majorVersion, offer.minorVersion, offer.scope, offer.sicad,
              offer.eeId);
    else
        print(severity,
              "%s: service unregistered (name '%s', major version '%u', minor version '0x%X', scope '%u')",
              "unRegisterService", offer.name, offer.majorVersion, offer.minorVersion, offer.scope);
    auto& offers = entryFor(key).offers;
    const std::vector<Subscriber> subscribers = subscribersOf(key);
    // Has to be filled before the offers change. Subscribers with the same scope find the same
    // service, so one result for each scope is enough.
    std::map<u32, std::optional<Record>> former; // by scope
    for (const Subscriber& subscriber : subscribers)
        former[subscriber.scope] = serviceOf(offers, subscriber.scope);
    if (isOffered)
        offers.insert_or_assign(ownerOf(offer), offer);
    else
        offers.erase(ownerOf(offer));
    for (const Subscriber& subscriber : subscribers)
        notifSvcRegSubscribers(former[subscriber.scope], serviceOf(offers, subscriber.scope),
                               subscriber.sicad);
    // Comes last, because it may delete the entry that "offers" refers to.
    dropUnusedEntries(key);
}

} // namespace

EAaConfigRet registerService(Offer offer)
try {
    const bool isCall = offer.origin == Origin::ThisProcess;
    const Key key = keyOf(offer);
    const AaMutexLock lock(AaConfigSvcRegMutex);
    if (serviceList.contains(key))
        printEntry(__func__, "found in list", key);
    else
        print.dbg("%s: create new element (name '%s', major version '%u', minor version '0x%X', scope '%u', "
                  "sicad '0x%08X')",
                  __func__, offer.name, offer.majorVersion, offer.minorVersion, offer.scope, offer.sicad);
    const auto& offers = entryFor(key).offers;
    const auto known = offers.find(ownerOf(offer));
    // A call is refused if there is any offer, even another process's. A message is refused only
    // if the same owner's offer is known and nothing new is to be learned. With a known offer at
    // CPID 5, a message with CPID 6 replaces it, but a copy marked toAsker does not, as it may be
    // outdated. After a refusal, handleSvcRegPublicReg doesn't pass the record on.
    if (isCall ? !offers.empty()
               : known != offers.end() && (offer.resend == toAsker || isSame(known->second, offer))) {
        print(isCall ? Wrn : Dbg,
              "%s: %salready registered (name '%s', major version '%u', minor version '0x%X', scope '%u', "
              "sicad '0x%08X')",
              __func__, offer.resend ? "resent " : "", offer.name, offer.majorVersion, offer.minorVersion,
              offer.scope, offer.sicad);
        return EAaConfigRet_InvalidParameter;
    }
    // The mark belongs to the message, not to the offer. Stored offers are published again as they
    // are, and with the mark, one from a collector would be taken for a copy.
    offer.resend = 0;
    change(offer, true, isCall);
    return EAaConfigRet_Ok;
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}

std::optional<Offer> unRegisterService(const Record& withdrawal, bool isCall)
{
    const Key key = keyOf(withdrawal);
    const AaMutexLock lock(AaConfigSvcRegMutex);
    const auto entry = serviceList.find(key);
    if (entry == serviceList.end()) {
        print(isCall ? Wrn : Dbg,
              "%s: service not registered (name '%s', major version '%u', minor version '0x%X')", __func__,
              key.name.c_str(), key.majorVersion, key.minorVersion);
        return std::nullopt;
    }
    const auto& offers = entry->second.offers;
    const auto isOthers = [](const auto& each) { return each.second.origin != Origin::ThisProcess; };
    // False sorts before true, so min_element picks this process's offer, or the first one if it
    // has none. A message means exactly the offer of its owner.
    const auto meant =
        isCall ? std::ranges::min_element(offers, {}, isOthers) : offers.find(ownerOf(withdrawal));
    // The entry may have only subscribers, and then there is nothing to remove. A withdrawal with
    // a CPID must also match the address: one for CPID 5 leaves an offer that has since been
    // replaced by CPID 6. Without a CPID, the address isn't compared.
    if (meant == offers.end() ||
        (AaSysComSicadGetCpid(withdrawal.sicad) && !isSame(withdrawal, meant->second)))
        return std::nullopt;
    printEntry(__func__, "found in list", key);
    // A copy, because change erases the element that "meant" points to, and perhaps its entry.
    const Offer offer = meant->second;
    change(offer, false, isCall);
    return offer;
}

Offers unRegisterServicesIf(const std::function<bool(const Offer&)>& isGone, const Key* key)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    // The offers are collected first, because change erases offers and entries, which would break
    // the loop over them. The condition runs with the lock held and must not call back into the
    // list.
    Offers gone;
    for (const auto& [version, entry] : key ? entriesOf(*key, false) : std::ranges::subrange(serviceList))
        std::ranges::copy_if(std::views::values(entry.offers), std::back_inserter(gone), isGone);
    for (const Offer& offer : gone)
        change(offer, false, false);
    return gone;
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
    auto& subscribers = entryFor(key).subscribers;
    // Can only find a subscription by a former owner of this address, since a current one was
    // refused above.
    std::erase_if(subscribers, [&](const Subscriber& former) { return former.sicad == subscriber.sicad; });
    subscribers.push_back(subscriber);
    print.inf("%s: add new subscriber (name '%s', major version '%u', minor version '0x%X', scope '%u', "
              "sicad '0x%08X', eeId '%u')",
              __func__, key.name.c_str(), key.majorVersion, key.minorVersion, subscriber.scope,
              subscriber.sicad, AaProEeCurrent());
    // Tells the new subscriber what exists already. This happens under the same lock as the
    // adding, so no change is missed or reported twice in between. For the wildcard, it covers all
    // minor versions.
    for (const Record& service :
         servicesOf(entriesOf(key, key.minorVersion == AACONFIG_SVC_ANY_MINOR_SUBSCRIBED), subscriber.scope))
        notifSvcRegSubscribers(std::nullopt, service, subscriber.sicad);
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
    // The key's own entry must exist, for the wildcard version as well. If it does, the result is
    // Ok even if the address had no subscription.
    if (!serviceList.contains(key)) {
        print.dbg("%s: service not registered", __func__);
        return EAaConfigRet_NotRegistered;
    }
    printEntry(__func__, "service found", key);
    // The wildcard also removes the address's subscriptions to single minor versions. Only the
    // subscriber lists shrink in the loop. Empty entries go afterwards, so the range stays valid.
    for (auto& [version, entry] : entriesOf(key, key.minorVersion == AACONFIG_SVC_ANY_MINOR_SUBSCRIBED))
        if (std::erase_if(entry.subscribers, [=](const Subscriber& s) { return s.sicad == subscriber; }))
            print.inf("%s: remove subscriber entry (name '%s', major version '%u', minor version '0x%X', "
                      "sicad '0x%08X')",
                      __func__, key.name.c_str(), key.majorVersion, version.minorVersion, subscriber);
    dropUnusedEntries(key);
    return EAaConfigRet_Ok;
}

Records findServices(u32 scope, const Key* key)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    // Lookups have their own wildcard value, separate from that of subscriptions. The result holds
    // copies, so it stays usable after the lock is released.
    return servicesOf(key ? entriesOf(*key, key->minorVersion == AACONFIG_SVC_ANY_MINOR_LOOKUP)
                          : std::ranges::subrange(serviceList),
                      scope);
}

void forEachOffer(const std::function<void(const Offer&)>& visit)
{
    // The visitor may read offers or copy them, but must not call a function that takes this lock,
    // or the thread would block itself.
    const AaMutexLock lock(AaConfigSvcRegMutex);
    for (const auto& [key, entry] : serviceList)
        std::ranges::for_each(std::views::values(entry.offers), visit);
}

void visitOffer(const Record& record, const std::function<void(const Offer&)>& visit)
{
    const AaMutexLock lock(AaConfigSvcRegMutex);
    // The record's CPID isn't compared, so visitors that care about the address check it
    // themselves, as correct does with isSame. If the offer is unknown, visit isn't called, and
    // callers notice that by a flag which only visit sets. The reference is valid only during the
    // visit.
    if (const auto entry = serviceList.find(keyOf(record)); entry != serviceList.end())
        if (const auto known = entry->second.offers.find(ownerOf(record));
            known != entry->second.offers.end())
            visit(known->second);
}

} // namespace AaConfig::Svc
