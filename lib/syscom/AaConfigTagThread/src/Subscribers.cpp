#include "Subscribers.h"
#include "AaConfigTagInternal.h"
#include "AaConfigTagMessages.h"
#include "AaMessage.h"
#include "AaRarely.h"
#include "AaSysComOwnNode.h"
#include "AaSysComPacing.h"
#include "Print.h"
#include "PublicMessages.h"
#include <algorithm>
#include <vector>

namespace {

struct Subscriber {
    TAaSysComSicad address;
    u32 owner; // EU that subscribed; 0 on another node
    bool hasAllTags = false;
    std::set<std::string> missed{}; // tags still to be sent, when it reads its messages
    std::set<std::string> later{};  // tags that changed before it had all; sent afterwards
};

std::vector<Subscriber>& subscribers = *new std::vector<Subscriber>;

bool isOnThisNode(TAaSysComSicad address)
{
    return aaSysComIsOwnNode(AaSysComSicadGetNid(address));
}

u32 ownerOf(TAaSysComSicad address)
{
    return isOnThisNode(address) ? AaSysComUserQueryEuid(AaSysComSicadGetCpid(address)) : 0;
}

Subscriber& addSubscriber(TAaSysComSicad address, u32 owner)
{
    auto known = std::find_if(subscribers.begin(), subscribers.end(),
                              [=](const Subscriber& s) { return s.address == address; });
    if (known == subscribers.end()) {
        print.dbg("%s: add 0x%08x", "AaConfigTagPublicTagsSubscriberAdd", address);
        known = subscribers.insert(known, {address, owner});
    } else if (owner == 0 || owner != known->owner) {
        *known = {address, owner}; // a new process may have the address of an old one
    }
    return *known;
}

template <class Condition>
void removeSubscribers(Condition&& isMeant)
{
    std::erase_if(subscribers, [&](const Subscriber& s) {
        if (!isMeant(s))
            return false;
        print.dbg("%s: sicad 0x%08x removed from list", "AaCofnigTagPublicTagsSubscriberRemove", s.address);
        return true;
    });
}

// A process that was killed could not unsubscribe.
void removeDeadSubscribers()
{
    removeSubscribers([](const Subscriber& s) { return s.owner && ownerOf(s.address) != s.owner; });
}

// True if the subscriber gets this tag later: messages that it does not read must not fill the pool.
bool isBehind(Subscriber& subscriber, const char* tagName)
{
    // A new subscriber ignores changes of tags that it has set itself, so it gets them afterwards.
    if (!subscriber.hasAllTags) {
        subscriber.later.insert(tagName);
        return true;
    }
    if (subscriber.missed.empty()) {
        if (aaSysComKeepsUp(subscriber.address))
            return false;
        static AaRarely warnings; // a slow subscriber falls behind repeatedly
        if (warnings.count())
            print.wrn("%s: 0x%08x leaves its messages unread, tags are kept back", __func__,
                      subscriber.address);
    }
    subscriber.missed.insert(tagName);
    return true;
}

bool sendTag(const char* name, TAaSysComSicad receiver)
{
    const TAaSysComSicad own = aaTagThreadSicad();
    if (SAaConfigTagData tag; aaTagPublicTag(name, tag))
        return aaSendPublicSet(tag.name, tag.value, tag.length, tag.type, receiver, own);
    return AaConfigTagIsSet(name) || aaSendPublicDelete(name, receiver, own);
}

bool sendEnd(TAaSysComSicad receiver)
{
    constexpr const char* function = "AaConfigTagSendSubscribePublicSetRespMsg";
    if (!AaMessage::create(AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG, 0, receiver)
             .send(aaTagThreadSicad())) {
        print.err("%s: AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG could not be created !", function);
        return false;
    }
    print.dbg("%s: send AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG to 0x%08x", function, receiver);
    return true;
}

// Stops when the subscriber has too many unread messages: a node may have more tags than messages.
void sendMissed(Subscriber& subscriber)
{
    auto& missed = subscriber.missed;
    for (; !missed.empty(); missed.erase(missed.begin()))
        if (!aaSysComKeepsUp(subscriber.address) || !sendTag(missed.begin()->c_str(), subscriber.address))
            return;
    if (!subscriber.hasAllTags && (subscriber.hasAllTags = sendEnd(subscriber.address)))
        missed.swap(subscriber.later);
}

// Sends a copy to each subscriber, also to the sender. The copies keep their original sender.
void forward(const char* function, void* message, const char* tagName, bool isDelete)
{
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    removeDeadSubscribers();
    for (Subscriber& subscriber : subscribers) {
        if (subscriber.address == sender) {
            subscriber.missed.erase(tagName); // its own change is newer
            subscriber.later.erase(tagName);
        } else if (isBehind(subscriber, tagName)) {
            continue;
        }
        AaMessage copy(AaSysComMsgCreateCopyTo(message, subscriber.address));
        if (!copy) {
            print.err("%s: AACONFIG_TAG_PUBLIC_%s_NOTIF_MSG could not be created !", function,
                      isDelete ? "DELETE" : "SET");
            return;
        }
        print.dbg("%s: send %s to 0x%08x", function, tagName, subscriber.address);
        copy.send();
    }
}

} // namespace

void aaTagSubscribe(TAaSysComSicad address)
{
    // Refuse a master and an echo service, because they would send every change back as a new one.
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(address);
    if (cpid == AACONFIG_TAG_CPID || cpid == AASYSCOM_CONTROL_ECHO_CPID)
        return;
    const u32 owner = ownerOf(address);
    if (!owner && isOnThisNode(address))
        return; // it has ended meanwhile
    Subscriber& subscriber = addSubscriber(address, owner);
    if (subscriber.hasAllTags) { // old values could replace what it has set since
        sendEnd(address);
        return;
    }
    if (subscriber.missed.empty())
        for (const SAaConfigTagData& tag : aaTagPublicTags())
            subscriber.missed.insert(tag.name);
    sendMissed(subscriber);
}

void aaTagUnsubscribe(TAaSysComSicad address)
{
    removeSubscribers([=](const Subscriber& s) { return s.address == address; });
}

u32 aaTagSendMissed()
{
    constexpr u32 pauseUs = 10'000;
    if (std::ranges::all_of(subscribers, [](const Subscriber& s) { return s.missed.empty(); }))
        return AASYSCOM_WAIT_FOREVER;
    removeDeadSubscribers();
    for (Subscriber& subscriber : subscribers)
        if (!subscriber.missed.empty())
            sendMissed(subscriber);
    return pauseUs;
}

void aaTagForwardSet(void* message, const char* tagName)
{
    forward("AaConfigTagForwardPublicSetNotifToSubscribers", message, tagName, false);
}

void aaTagForwardDelete(void* message, const char* tagName)
{
    forward("AaConfigTagForwardPublicDelNotifToSubscribers", message, tagName, true);
}
