#include "Clients.h"
#include "AaGuards.h"
#include "AaSysComClient.h"
#include "AaSysComImpostor.h"
#include "Print.h"
#include <cstring>

// Whether the message would be an order to a service. A peer can write any id and any addresses into its
// commands, but must not give orders in this node's name: end an EU, or register the broker somewhere.
static bool isOrder(TAaSysComMsgId msgId, TAaSysComSicad publisher, TAaSysComSicad subscriber)
{
    const bool isFromBroker = AaSysComSicadGetCpid(publisher) == AASYSMB_LOCAL_CPID;
    return msgId == AASYSCOM_EU_SHUTDOWN_MSG || aaSysComTakesOrdersOnly(AaSysComSicadGetCpid(subscriber)) ||
           (isFromBroker && msgId != AASYSMB_GLOBAL_NODE_LIST_MSG); // the only id that it publishes itself
}

bool AaSysMbLocalPublicationCreateAndSendToSubscriber(TAaSysComMsgId msgId, const void* data, u16 size,
                                                      u32 rsv, TAaSysComSicad publisher,
                                                      TAaSysComSicad subscriber)
{
    if (isOrder(msgId, publisher, subscriber)) {
        print.wrn("%s: Publication ID=0x%04X from 0x%08X to 0x%08X refused", __func__, msgId, publisher,
                  subscriber);
        return true;
    }
    void* message = AaSysComMsgCreate(msgId, size, subscriber);
    void* payload = message ? AaSysComMsgGetPayload(message) : nullptr;
    if (!payload) {
        print.err(
            "%s: Unable to create publication message ID=0x%04X from 0x%08X to 0x%08X (msg=%p payload=%p)",
            __func__, msgId, publisher, subscriber, message, payload);
        return false;
    }
    if (size != 0)
        memcpy(payload, data, size);
    const u32 format = aaMbFormat(rsv);
    if (format <= 3)
        AaSysComMsgSetApf(message, format);
    else
        print.wrn("%s: Unexpected APF=%d, message APF will not be set.", "SetMessageApf", format);
    print.dbg("%s: Sending publication id=0x%04X from 0x%08X to subscriber=0x%08X rsv=0x%08X APF=%u",
              __func__, msgId, publisher, subscriber, rsv, format);
    AaSysComMsgSendS(&message, publisher);
    return true;
}

void aaMbPrintRemoved(const SAaSysMbLocalPublication& publication)
{
    print.dbg("%s: Removing publication: msgId=0x%04X publisher=0x%08X zone=0x%X mode=%u",
              "AaSysMbLocalPublicationDeleteDirect", publication.msgId, publication.publisher,
              publication.zone, publication.mode);
}

void aaMbPrintRemoved(const SAaSysMbLocalSubscription& subscription)
{
    print.dbg("%s: Removing subscription: msgId=0x%04X subscriber=0x%08X zone=0x%X mode=%u",
              "AaSysMbLocalSubscriptionDeleteDirect", subscription.msgId, subscription.subscriber,
              subscription.zone, subscription.mode);
}

bool aaMbIsGone(const AaSysComOwner& former, TAaSysComSicad address)
{
    const AaSysComOwner owner = aaSysComOwnerOf(address);
    return !former.mayBe(owner) ||
           (former.process != 0 && owner.process == 0 && !aaThreadAlive(former.process));
}

// Whether a living thread owns the address. A killed process keeps its addresses for a while.
static bool isOwned(TAaSysComSicad address)
{
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(address);
    // Another thread may take over the address at any time, and then the former one may end.
    for (u32 former = 0, eu; (eu = AaSysComUserQueryEuid(cpid)) != former; former = eu)
        if (aaThreadAlive(eu))
            return true;
    return false;
}

bool aaMbCanReceive(const SAaSysMbLocalSubscription& subscription)
{
    return subscription.owner.process == 0 || isOwned(subscription.subscriber);
}

bool aaMbHasLeft(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    return !command.old && header.agent != aaMbAgentRaw && (header.rsv & aaMbRawMark) == 0 &&
           !isOwned(header.sicad);
}
