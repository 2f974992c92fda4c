// Reports what the local broker keeps, to the debug shell and as a line in the log.
#include "AaSysCom.h"
#include "AaSysMbInfo.h"
#include "LocalBroker.h"
#include "Print.h"
#include <cstring>

// The reply is a flat array of u32: six words of state, then six for each publication and four for
// each subscription. The counts in words 4 and 5 tell the receiver where the lists end. With 2
// publications and 1 subscription, the subscription starts at word 18 and the message has 22
// words.
void AaMbLocalBroker::sendStorage(TAaSysComSicad requester)
{
    constexpr auto* function = "AaSysMbLocalSendStorageData";
    const SAaSysMbLocalInfo info = aaMbInfo();
    std::vector<u32> words = {info.masterNid,
                              info.ownNid,
                              info.serverOnline,
                              info.localOnline,
                              u32(publications_.size()),
                              u32(subscriptions_.size())};
    // Of the data only the size goes out, which keeps the records at a fixed length.
    for (const SAaSysMbLocalPublication* p : publications_.all())
        words.insert(words.end(), {p->publisher, p->msgId, p->mode, p->zone, u32(p->data.size()), p->rsv});
    for (const SAaSysMbLocalSubscription* s : subscriptions_.all())
        words.insert(words.end(), {s->subscriber, s->msgId, s->mode, s->zone});

    const size_t size = words.size() * sizeof(u32);
    // A report above the payload limit is not split. The message stays null, an error is logged,
    // and the requester gets no reply.
    void* message = size <= AaSysComMsgGetMaxPayload()
                        ? AaSysComMsgCreate(AASYSMB_LOCAL_DATA_GET_RESP_MSG, u32(size), requester)
                        : nullptr;
    void* payload = message ? AaSysComMsgGetPayload(message) : nullptr;
    if (!payload) {
        print.err("%s: Could not create AASYSMB_LOCAL_DATA_GET_RESP_MSG message for sicad 0x%08X", function,
                  requester);
        return;
    }
    memcpy(payload, words.data(), size);
    print.dbg("%s: Sending message to sicAd=0x%08X id=0x%04x nPubs=%u nSubs=%u", function, requester,
              AASYSMB_LOCAL_DATA_GET_RESP_MSG, words[4], words[5]);
    AaSysComMsgSendS(&message, server_.localAddress());
}

void AaMbLocalBroker::printStorage()
{
    // Counts publications and subscriptions alike. The same index has another meaning in each:
    // mode[1] is printed as KO for publications and as NO for subscriptions.
    struct Counts {
        u32 mode[4] = {}, local = 0, global = 0, other = 0;
        void add(u32 itsMode, u32 zone)
        {
            // The mask keeps the index within the four counters; a mode of 5 would count as 1.
            ++mode[itsMode & 3];
            // The conditional selects the counter itself, not a copy, so the increment reaches the
            // member.
            ++(zone == EAaSysMbZone_Local ? local : zone == EAaSysMbZone_Global ? global : other);
        }
    } pubs, subs;
    // Payload bytes only, without the storage that the records themselves take.
    size_t bytes = 0;
    for (const SAaSysMbLocalPublication* p : publications_.all()) {
        pubs.add(p->mode, p->zone);
        bytes += p->data.size();
    }
    for (const SAaSysMbLocalSubscription* s : subscriptions_.all())
        subs.add(s->mode, s->zone);
    print.inf(
        "%s: PUBS=%u (N=%u KO=%u KM=%u OS=%u ZL=%u ZG=%u ZO=%u P=%ub) SUBS=%u (A=%u NO=%u EO=%u OS=%u ZL=%u "
        "ZG=%u ZO=%u )",
        "AaSysMbLocalStoragePrint", u32(publications_.size()), pubs.mode[0], pubs.mode[1], pubs.mode[2],
        pubs.mode[3], pubs.local, pubs.global, pubs.other, u32(bytes), u32(subscriptions_.size()),
        subs.mode[0], subs.mode[1], subs.mode[2], subs.mode[3], subs.local, subs.global, subs.other);
}
