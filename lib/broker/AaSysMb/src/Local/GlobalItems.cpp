// Sends this node's global items to the server: all of them after a connection, later each client command.
#include "AaMessage.h"
#include "AaSysCom.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include "AaSysMbInfo.h"
#include "Clients.h"
#include "Print.h"
#include "ServerConnection.h"
#include <cstring>
#include <unistd.h>

namespace {

TAaSysComSicad onNode(TAaSysComSicad address, TAaSysComNid node)
{
    return AaSysComSicadGet(AaSysComSicadGetCpid(address), node);
}

// A link limits what waits for a server on another node. A server on this node reads from an unlimited queue,
// and its unread messages must not fill the pool.
void awaitServerHere(u32 size)
{
    const TAaSysComSicad server = AaSysComSicadGet(AASYSMB_SERVER_CPID, AASYSCOM_NODE_LOCAL);
    while (!aaSysComPoolHasRoom(size) && !aaSysComKeepsUp(server, size))
        usleep(1000);
}

} // namespace

void AaMbServerConnection::handOver(bool listWanted)
{
    constexpr auto* function = "sendBufferedItemsToServer";
    const TAaSysComNid own = AaSysComSicadGetNid(localAddress_);
    std::vector<SAaSysMbLocalSubscription*> subscriptions = subscriptions_.all();
    std::vector<SAaSysMbLocalPublication*> publications = publications_.all();
    std::erase_if(subscriptions, [](const auto* item) {
        return item->zone != EAaSysMbZone_Global || aaMbIsGone(item->owner, item->subscriber);
    });
    std::erase_if(publications, [](const auto* item) { return item->zone != EAaSysMbZone_Global; });

    print.dbg("%s: Subs=%u pubs=%u tracked=%u trackLimit=%u serverSyncSupport=%u", function,
              u32(subscriptions.size()), u32(publications.size()),
              u32(std::min<size_t>(subscriptions.size() + publications.size(), aaMbMaxTraced)), aaMbMaxTraced,
              listWanted);

    SAaSysMbSyncList list = {own, 0, 0, 0, 0, 0};
    std::vector<u32> tracedSubs, tracedPubs;
    const auto send = [&](TAaSysComMsgId id, TAaSysComSicad& client, SAaSysMbHeader header,
                          const void* data) {
        const bool isPublication = id == AASYSMB_PUBL_CMD_MSG;
        // An item made before the node knew its id has the local alias, which other nodes can't use.
        if (AaSysComSicadGetNid(client) == AASYSCOM_NODE_LOCAL)
            client = onNode(client, own);
        header.agent = aaMbAgentLocal;
        header.sicad = client;
        if (list.sent++ < aaMbMaxTraced)
            (isPublication ? tracedPubs : tracedSubs).push_back(AaSysMbMakeTraceId(header.msgId, client));
        awaitServerHere(header.size);
        if (void* message = aaMbCreate(id, header, serverAddress_, data)) {
            if (aaMbFormat(header.rsv) <= 3)
                AaSysComMsgSetApf(message, aaMbFormat(header.rsv));
            AaSysComMsgSendS(&message, localAddress_);
            watch_.noteSent();
            print.dbg(isPublication
                          ? "%s: Buffered publication id 0x%04X (publisher 0x%08X) is published globally."
                          : "%s: Buffered subscription id 0x%04X (subscriber 0x%08X) is subscribed globally",
                      function, header.msgId, client);
        } else {
            ++list.notSent;
            watch_.noteLoss();
            if (isPublication)
                print.err("%s: Failed to create AASYSMB_PUBL_CMD_MSG (publisher=0x%08X msgId=0x%04X "
                          "msgPayloadSize=%u)",
                          function, client, header.msgId, header.size);
            else
                print.err("%s: Failed to create AASYSMB_SUBS_NOTIF_MSG (subscriber=0x%08X msgId=0x%04X)",
                          function, client, header.msgId);
        }
    };
    // Publications go first. If one of them replaces a publication of another node, the subscribers of this
    // node must not get the replaced one.
    for (SAaSysMbLocalPublication* item : publications)
        send(AASYSMB_PUBL_CMD_MSG, item->publisher,
             {0, item->mode, toServerTime(item->published), item->zone, 0, u16(item->data.size()),
              item->msgId, item->rsv},
             item->data.data());
    for (SAaSysMbLocalSubscription* item : subscriptions)
        send(AASYSMB_SUBS_NOTIF_MSG, item->subscriber, {0, item->mode, 0, item->zone, 0, 0, item->msgId, 0},
             nullptr);
    list.tracedSubs = u32(tracedSubs.size());
    list.tracedPubs = u32(tracedPubs.size());
    std::vector<u32> traces = std::move(tracedSubs);
    traces.insert(traces.end(), tracedPubs.begin(), tracedPubs.end());

    print(list.notSent == 0 ? Inf : Err,
          "%s: %s. Send=%u traced=%u tracedSubs=%u/%u tracedPubs=%u/%u notSend=%u", function,
          list.notSent == 0 ? "Completed" : "Synchronization failure", list.sent, u32(traces.size()),
          list.tracedSubs, u32(subscriptions.size()), list.tracedPubs, u32(publications.size()),
          list.notSent);
    if (!listWanted) {
        print.dbg("%s: Discarding AASYSMB_SYNC_NOTIF_MSG. Server does not support verification", function);
        return;
    }
    const size_t traceBytes = traces.size() * sizeof(u32);
    void* message = AaSysComMsgCreate(AASYSMB_SYNC_NOTIF_MSG, u32(sizeof list + traceBytes), serverAddress_);
    auto* payload = message ? static_cast<u8*>(AaSysComMsgGetPayload(message)) : nullptr;
    if (!payload) {
        print.err("%s: Failed to create AASYSMB_SYNC_NOTIF_MSG", function);
        return;
    }
    memcpy(payload, &list, sizeof list);
    if (traceBytes != 0)
        memcpy(payload + sizeof list, traces.data(), traceBytes);
    AaSysComMsgSendS(&message, localAddress_);
    if (!isOnThisNode())
        watch_.ask(serverAddress_, localAddress_); // to learn whether everything has arrived
}

bool AaMbServerConnection::sendCommand(TAaSysComMsgId command, SAaSysMbHeader header, const void* data)
{
    header.agent = aaMbAgentLocal;
    header.rsv &= ~aaMbMarks;
    awaitServerHere(header.size);
    AaMessage message(aaMbCreate(command, header, serverAddress_, data));
    if (message && aaMbFormat(header.rsv) >= 2)
        AaSysComMsgSetApf(message.get(), 2);
    watch_.noteSent();
    return message.send(localAddress_);
}

bool AaMbServerConnection::redirect(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbLocalBufferedItemRedirect";
    const SAaSysMbHeader& header = command.header;
    switch (command.id) {
    case AASYSMB_SUBS_CMD_MSG:
    case AASYSMB_PUBL_CMD_MSG:
    case AASYSMB_FLUSH_CMD_MSG:
    case AASYSMB_UNPUBL_CMD_MSG:
    case AASYSMB_UNSUBS_CMD_MSG:
        break;
    default:
        return false;
    }
    if (command.old || header.agent != aaMbAgentClient ||
        (header.zone != EAaSysMbZone_Global && header.zone != EAaSysMbZone_Any) || !isOnline())
        return false;
    const TAaSysComNid own = AaSysComSicadGetNid(localAddress_), node = AaSysComSicadGetNid(header.sicad);
    const bool isOwn = node == AASYSCOM_NODE_LOCAL || node == own;
    if (!isOwn && command.id != AASYSMB_FLUSH_CMD_MSG) { // a flush may remove a node that is gone
        print.err("%s: Node mismatch in message 0x%04X from 0x%08X, payloadNode=0x%04X, ownNode=0x%04X",
                  function, command.id, AaSysComMsgGetSender(command.message), node, own);
        return false;
    }
    void* message = command.message;
    const TAaSysComSicad client = isOwn ? onNode(header.sicad, own) : header.sicad;
    if (isOwn && !isOnThisNode())
        sentOn_.add(command, client);
    static_cast<SAaSysMbHeader*>(AaSysComMsgGetPayload(message))->sicad = client;
    print.dbg("%s: Redirecting buffered API msg 0x%04X to 0x%08X (msgId=0x%04X sicad=0x%08X zone=0x%X)",
              function, command.id, serverAddress_, header.msgId, client, header.zone);
    AaSysComMsgSetReceiver(&message, serverAddress_);
    AaSysComMsgSendS(&message, isOwn ? client : localAddress_);
    watch_.noteSent();
    constexpr size_t most = 4 << 20; // don't collect more while the server is silent
    if (sentOn_.bytes() > most && watch_.isSilent())
        missServer();
    return true;
}
