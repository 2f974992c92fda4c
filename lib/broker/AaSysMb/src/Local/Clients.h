// Functions of the local broker that concern this node's clients.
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

// Sends a publication to one subscriber, as a message from the publisher. Returns false on failure.
bool AaSysMbLocalPublicationCreateAndSendToSubscriber(TAaSysComMsgId msgId, const void* data, u16 size,
                                                      u32 rsv, TAaSysComSicad publisher,
                                                      TAaSysComSicad subscriber);

void aaMbPrintRemoved(const SAaSysMbLocalPublication& publication);
void aaMbPrintRemoved(const SAaSysMbLocalSubscription& subscription);
// Removes an item, prints that, and returns the next item.
template <class Store>
auto aaMbRemove(Store& store, typename Store::Iterator item)
{
    aaMbPrintRemoved(item->second);
    return store.erase(item);
}

// Whether this owner of the address has ended. Another one may have the address by now.
bool aaMbIsGone(const AaSysComOwner& former, TAaSysComSicad address);
// Whether the subscriber can receive. False at once after its end, when a killed process still has its
// address. This check takes longer than a delivery.
bool aaMbCanReceive(const SAaSysMbLocalSubscription& subscription);
// Whether the client ended before the broker read its subscription. Always false for peers that build their
// commands themselves: they may subscribe an address before any process has it.
bool aaMbHasLeft(const AaMbCommand& subscription);

// Finds a client's item. All are of this node, so the address may have its id or AASYSCOM_NODE_LOCAL.
template <class Store>
auto aaMbFindOwn(Store& store, TAaSysComSicad client, TAaSysComMsgId msgId)
{
    auto item = store.find(client, msgId);
    for (auto i = store.first(msgId); item == store.end() && store.has(i, msgId); ++i)
        if (AaSysComSicadGetCpid(i->second.client()) == AaSysComSicadGetCpid(client))
            item = i;
    return item;
}
