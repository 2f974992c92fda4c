#include "AaSysComGwLinkStatus.h"
#include "AaMessage.h"
#include "AaSysComInternal.h"
#include "AaSysComPacing.h"
#include "Print.h"
#include <map>
#include <mutex>
#include <tuple>
#include <unistd.h>

namespace AaSysComGw::Common {

namespace {

struct Kept {
    LinkStatus link;
    TAaSysComSicad sender;
};
using Key = std::tuple<TAaSysComSicad, TAaSysComMsgId, u32>; // subscriber, indication, subject

// This lock is also held while sending, so that an old status never arrives after a newer one.
std::mutex mutex;
bool isDelivering = false;
std::map<Key, Kept>& newest()
{
    static auto& all = *new std::map<Key, Kept>;
    return all;
}

// True if the subscriber has ended. It may start again, so its subscription stays.
bool isGone(TAaSysComSicad subscriber)
{
    return aaSysComOwnerHere(subscriber) == 0u;
}

bool send(const LinkStatus& link, TAaSysComSicad subscriber, TAaSysComSicad sender)
{
    AaMessage message = AaMessage::create(link.id, link.size, subscriber);
    if (message)
        aaStore(message.payload(), AaSysComGwRouteStatusInd{link.subject, link.status});
    return message.send(sender);
}

// Runs in an EU of its own until nothing is left to send.
u32 deliver(void*)
{
    constexpr u32 pauseUs = 100'000;
    for (;;) {
        usleep(pauseUs);
        const std::lock_guard lock(mutex);
        std::erase_if(newest(), [](const auto& each) {
            const TAaSysComSicad subscriber = std::get<0>(each.first);
            return isGone(subscriber) ||
                   (aaSysComKeepsUp(subscriber) && send(each.second.link, subscriber, each.second.sender));
        });
        if (newest().empty()) {
            isDelivering = false;
            return 0;
        }
    }
}

bool startDelivering()
{
    constexpr u32 stackSize = 4096, priority = 12;
    TAaProEuId euId;
    return AaSysComEuCreateAndStart(&euId, "gw_linkstatus", deliver, stackSize, priority, nullptr, 0) == 0;
}

} // namespace

bool sendLinkStatus(const LinkStatus& link, TAaSysComSicad subscriber, TAaSysComSicad sender)
{
    if (isGone(subscriber))
        return true;
    const std::lock_guard lock(mutex);
    const Key key{subscriber, link.id, link.subject};
    if (!newest().contains(key)) {
        if (aaSysComKeepsUp(subscriber))
            return send(link, subscriber, sender);
        print.in(__func__).wrn(
            "Subscriber 0x%08x leaves its messages unread, or the pool is short: of link %u it gets "
            "only the newest status.",
            subscriber, link.subject);
    }
    newest().insert_or_assign(key, Kept{link, sender});
    return isDelivering = isDelivering || startDelivering();
}

} // namespace AaSysComGw::Common
