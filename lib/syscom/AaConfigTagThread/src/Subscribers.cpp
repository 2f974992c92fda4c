#include "Subscribers.h"
#include "AaMessage.h"
#include "Print.h"
#include "PublicMessages.h"
#include <algorithm>
#include <vector>

namespace {

struct Subscriber {
    TAaSysComSicad address;
    u32 owner;           // EU that subscribed; 0 on another node
    bool isTold = false; // all tags there were
};

std::vector<Subscriber>& subscribers = *new std::vector<Subscriber>;

bool isOnThisNode(TAaSysComSicad address)
{
    const TAaSysComNid node = AaSysComSicadGetNid(address);
    return node == AASYSCOM_NODE_LOCAL || node == AaSysComGetOwnNid();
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

// The copies keep the first sender. A set does not go back to it, a delete does.
void forward(const char* function, void* message, const char* tagName, bool isDelete)
{
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    removeDeadSubscribers();
    for (const Subscriber& subscriber : subscribers) {
        if (subscriber.address == sender && !isDelete)
            continue;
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

bool aaTagSubscribe(TAaSysComSicad address)
{
    const u32 owner = ownerOf(address);
    if (!owner && isOnThisNode(address))
        return false; // it has ended meanwhile
    Subscriber& subscriber = addSubscriber(address, owner);
    // Who is told twice would lose what it has set in between.
    if (!subscriber.isTold)
        subscriber.isTold = aaSendAllPublicSets(address, aaTagThreadSicad());
    return subscriber.isTold;
}

void aaTagUnsubscribe(TAaSysComSicad address)
{
    removeSubscribers([=](const Subscriber& s) { return s.address == address; });
}

void aaTagForwardSet(void* message, const char* tagName)
{
    forward("AaConfigTagForwardPublicSetNotifToSubscribers", message, tagName, false);
}

void aaTagForwardDelete(void* message, const char* tagName)
{
    forward("AaConfigTagForwardPublicDelNotifToSubscribers", message, tagName, true);
}
