// The addresses that get messages about changed values and updated domains, the first subscriber first.
#include "AaConfigRadSubscriptions.h"
#include "Slave.h"
#include <algorithm>
#include <new>
#include <vector>

using namespace AaConfig::Rad;

namespace {

// Keeps one entry for each subscribed address, with its tags and its domains, and sends a message
// to each entry that holds a changed tag or an updated domain. Both kinds of subscription share
// the entry, so it is removed only when both lists are empty. aaConfigRadSubscriptionsStart must
// run first: until then, subscribing returns EAaConfigRet_NoMemory, and unsubscribing and
// notifying have no effect.
struct Subscriber {
    TAaSysComSicad address;
    std::vector<u32> tags;
    std::vector<u32> domains;
};

// Protected by the subscriber lock. NULL until the R&D service starts.
std::vector<Subscriber>* subscribers = nullptr;

bool holds(const std::vector<u32>& keys, u32 key)
{
    return std::find(keys.begin(), keys.end(), key) != keys.end();
}

// The list must exist, so callers check subscribers first. The iterator is valid only until an
// entry is added or erased.
auto find(TAaSysComSicad address)
{
    return std::find_if(subscribers->begin(), subscribers->end(),
                        [=](const Subscriber& s) { return s.address == address; });
}

// Adds a subscription. If it throws bad_alloc, nothing has changed.
void add(std::vector<u32> Subscriber::*list, u32 key, TAaSysComSicad address)
{
    if (auto known = find(address); known != subscribers->end()) {
        // Keeps each key once per list. An address that subscribes to tag 0x10 twice gets one
        // message per change, and one removal ends the subscription.
        if (!holds((*known).*list, key))
            ((*known).*list).push_back(key);
        return;
    }
    // The entry is completed outside the shared list. If storing the key throws, no entry without
    // keys is left behind.
    Subscriber subscriber{address, {}, {}};
    (subscriber.*list).push_back(key);
    subscribers->push_back(std::move(subscriber));
}

void remove(std::vector<u32> Subscriber::*list, u32 key, TAaSysComSicad address)
{
    AaConfigRadLock lock(AaConfigRadSubscriberMutex);
    if (!subscribers)
        return;
    auto known = find(address);
    if (known == subscribers->end())
        return;
    // Does nothing if the key is not in the list.
    std::erase((*known).*list, key);
    // An address with tag 0x10 and domain 5 keeps its entry, and its place in the order, when the
    // tag is removed; removing the domain then erases it. If it subscribes again later, it goes to
    // the end.
    if (known->tags.empty() && known->domains.empty())
        subscribers->erase(known);
}

// Until the slave has an address, messages are sent from the static slave CPID on the local node.
TAaSysComSicad sender()
{
    const TAaSysComSicad own = slaveSicad;
    return own ? own : AaSysComSicadGet(AACONFIG_RAD_SLAVE_CPID, AASYSCOM_NODE_LOCAL);
}

// A failed send is only printed. It is not repeated, and the subscription stays.
void sendNotif(u32 tag, u32 value, TAaSysComSicad address)
{
    if (AaMessage::with(AACONFIG_RAD_CHANGE_NOTIF_MSG, SAaConfigRadChange{tag, value}, address)
            .send(sender()))
        print.inf("%s: AACONFIG_RAD_CHANGE_NOTIF_MSG for tag 0x%x, value 0x%x to SICAD 0x%08X", __func__, tag,
                  value, address);
    else
        print.err("%s: Could not send AACONFIG_RAD_CHANGE_NOTIF_MSG for tag %u to SICAD 0x%08X", __func__,
                  tag, address);
}

// The payload is the bare domain number, with no structure around it.
void sendUpdateNotif(u32 domain, TAaSysComSicad address)
{
    if (AaMessage::with(AACONFIG_RAD_UPDATE_NOTIF_MSG, domain, address).send(sender()))
        print.inf("%s: AACONFIG_RAD_UPDATE_NOTIF_MSG for domain %u to SICAD 0x%08X", __func__, domain,
                  address);
    else
        print.err("%s: notifHandle is NULL, could not send AACONFIG_RAD_UPDATE_NOTIF_MSG for domain %u to "
                  "SICAD 0x%08X",
                  __func__, domain, address);
}

} // namespace

void aaConfigRadSubscriptionsStart()
{
    AaConfigRadLock lock(AaConfigRadSubscriberMutex);
    // A second start keeps the list and its subscriptions.
    if (!subscribers)
        subscribers = new std::vector<Subscriber>;
}

EAaConfigRet AaConfigRadSubscribeNotifs(u32 tag, u32 address)
{
    // Starts empty, so that the print below has a terminated text even if no name is written.
    char euName[AAPRO_EU_NAME_LENGTH] = "";
    AaProEuGetNameCurrent(euName, sizeof euName);
    callPrint.dbg("%s: subscribe tag = 0x%08x, address = 0x%08x, euName = %s", __func__, tag, address,
                  euName);
    AaConfigRadLock lock(AaConfigRadSubscriberMutex);
    if (!subscribers) {
        callPrint.err("%s: subscription failed (no subscriber list) for tag 0x%08x, sic 0x%08x", __func__,
                      tag, address);
        return EAaConfigRet_NoMemory;
    }
    // Turns the exception into a return value, so that it does not reach the caller. The lock is
    // released on each way out.
    try {
        add(&Subscriber::tags, tag, address);
    } catch (const std::bad_alloc&) {
        callPrint.err("%s: subscription failed (No Memory) for tag 0x%08x, sic 0x%08x", __func__, tag,
                      address);
        return EAaConfigRet_NoMemory;
    }
    return EAaConfigRet_Ok;
}

// Has no result: a tag or an address that is not subscribed is ignored.
void AaConfigRadUnSubscribeNotifs(u32 tag, u32 address)
{
    callPrint.dbg("%s: unsubscribe tag 0x%x, address 0x%x", __func__, tag, address);
    remove(&Subscriber::tags, tag, address);
}

EAaConfigRet AaConfigRadSubscribeDomainUpdate(u32 domain, u32 address)
{
    callPrint.inf("%s: subscribe domain %u, address 0x%x", __func__, domain, address);
    AaConfigRadLock lock(AaConfigRadSubscriberMutex);
    if (!subscribers) {
        callPrint.err("%s: subscription failed (no subscriber list) for domain %u, sic 0x%08x", __func__,
                      domain, address);
        return EAaConfigRet_NoMemory;
    }
    try {
        // If the address already has tags, the domain joins the same entry.
        add(&Subscriber::domains, domain, address);
    } catch (const std::bad_alloc&) {
        callPrint.err("%s: subscription failed (No Memory) for domain %u, sic 0x%08x", __func__, domain,
                      address);
        return EAaConfigRet_NoMemory;
    }
    return EAaConfigRet_Ok;
}

void AaConfigRadUnSubscribeDomainUpdate(u32 domain, u32 address)
{
    callPrint.inf("%s: unsubscribe domain %u, address 0x%x", __func__, domain, address);
    remove(&Subscriber::domains, domain, address);
}

void AaConfigRadNotifSubscribersTagValue(u32 tag, u32 value)
{
    if (!subscribers)
        return;
    // Each matching address gets one message, in the order of the entries.
    for (const Subscriber& subscriber : *subscribers)
        if (holds(subscriber.tags, tag))
            sendNotif(tag, value, subscriber.address);
}

void AaConfigRadNotifUpdateSubscribers(u32 domain)
{
    // Held while the messages are sent, so that no entry is added or erased during the loop. Other
    // threads that subscribe wait until then.
    AaConfigRadLock lock(AaConfigRadSubscriberMutex);
    print.dbg("%s: domain %u", __func__, domain);
    if (!subscribers)
        return;
    for (const Subscriber& subscriber : *subscribers)
        if (holds(subscriber.domains, domain))
            sendUpdateNotif(domain, subscriber.address);
}
