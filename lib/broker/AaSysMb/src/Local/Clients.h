// The clients of this node, as the local broker sees them.
#pragma once
#include "AaSysCom.h"
#include "AaSysComOwnNode.h"
#include "AaSysMbCommand.h"
#include "Storage.h"
#include "Subscribers.h"

inline bool aaMbIsOwnNode(TAaSysComSicad address)
{
    return aaSysComIsOwnNode(AaSysComSicadGetNid(address));
}

// One publication to one subscriber, as an ordinary message from the publisher.
bool aaMbDeliver(TAaSysComMsgId msgId, const void* data, u16 size, u32 rsv, TAaSysComSicad publisher,
                 TAaSysComSicad subscriber);

void aaMbTellRemoved(const AaMbPublication& publication);
void aaMbTellRemoved(const AaMbSubscription& subscription);
// Removes an item that the broker has done with, and gives the next one.
template <class Store>
auto aaMbRemove(Store& store, typename Store::Iterator item)
{
    aaMbTellRemoved(item->second);
    return store.erase(item);
}

// A process that ended takes its subscriptions along; another one may have its address by now.
bool aaMbIsGone(const AaMbSubscription& subscription);
// True when the client ended before its subscription was read. Peers that build their commands themselves may
// subscribe an address that comes later.
bool aaMbHasLeft(const AaMbCommand& subscription);

// The item of a client. All items are of this node, so its address fits with either node id.
template <class Store>
auto aaMbFindOwn(Store& store, TAaSysComSicad client, TAaSysComMsgId msgId)
{
    auto item = store.find(client, msgId);
    for (auto i = store.first(msgId); item == store.end() && store.has(i, msgId); ++i)
        if (AaSysComSicadGetCpid(i->second.client()) == AaSysComSicadGetCpid(client))
            item = i;
    return item;
}
