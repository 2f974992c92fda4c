#include "LocalBroker.h"
#include "AaConfigRad.h"
#include "AaPro.h"
#include "AaSysComServer.h"
#include "Clients.h"
#include "Print.h"

void AaMbLocalBroker::run()
{
    AaConfigRadSubscribeNotifs(aaMbStoragePrinterKey, server_.localAddress());
    printsStorage_ = AaConfigRadGetValue(aaMbStoragePrinterKey) != 0;
    AaServer loop([this](AaMessage& message) {
        handleLost(server_.takeLost());
        published_ = aaNow();
        handle(*message.handle());
        if (printsStorage_)
            printStorage();
    });
    while (loop.serve(std::min(sendMissed(), server_.watch()))) {
    }
}

// Executes lost commands of clients on this node: the server did not get them, or its answer was lost. The
// next connection hands over the result to the server.
void AaMbLocalBroker::handleLost(const AaMbSentOn::Items& commands)
{
    for (const AaMbSentOn::Item& item : commands) {
        published_ = item.sent;
        const AaMessage message = item.message(server_.localAddress());
        AaMbCommand command;
        // A publication that this node refuses is not lost: the server does not answer it.
        if (!message || !aaMbRead(message.get(), command) || execute(command) != AaMbStatus::Refused)
            server_.noteLoss();
    }
}

void AaMbLocalBroker::handle(void*& message)
{
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    BackwardCompatibilityCheck(message);
    const TAaSysComMsgId id = AaSysComMsgGetId(message);
    print.dbg("%s: Received a message with ID 0x%04X from 0x%08X", "AaSysMbLocal", id, sender);
    if (id == AASYSMB_RESET_ACK_MSG)
        return server_.acknowledged(message);
    if (id == AASYSMB_INFO_RESP_MSG)
        return server_.answered(message);
    if (id == AASYSCOM_COMM_ERROR_NOTIF_MSG && aaMbIsOwnNode(sender) &&
        AaSysComMsgGetPayloadSize(message) >= sizeof(SAaSysComCommErrorNotif))
        return server_.undelivered(aaLoad<SAaSysComCommErrorNotif>(AaSysComMsgGetPayload(message)));
    if (id == AASYSMB_LOCAL_DATA_GET_REQ_MSG)
        return sendStorage(sender);
    if (id == AACONFIG_RAD_CHANGE_NOTIF_MSG) {
        printsStorage_ = AaConfigRadGetValue(aaMbStoragePrinterKey) != 0;
        return;
    }
    if (!aaMbIsCommand(id)) {
        print.wrn("%s: Received unknown message 0x%04X from 0x%08X. Discarding.", "AaSysMbLocal", id, sender);
        return;
    }

    AaMbCommand command;
    if (!aaMbRead(message, command))
        return;
    if (server_.redirect(command)) {
        message = nullptr;
        return;
    }
    if (!command.old && command.header.agent == aaMbAgentRaw) {
        const AaMbStatus status = MessageApiParamsCheck(command);
        AaSysMbSendReplyMsg(command, status, AASYSMB_LOCAL_CPID);
        if (status != AaMbStatus::Accepted)
            return;
        command.header.rsv &= ~aaMbMarks; // already answered
    }
    if (command.header.agent == aaMbAgentServer) {
        server_.arrived();
        if (aaMbIsOwnNode(command.header.sicad) && !(command.header.rsv & aaMbRawMark)) {
            if (!server_.isOnline() && !server_.isOnThisNode())
                return; // the client's command was already handled here
            if (AaMbSentOn::Items sent = server_.takeUpTo(command); !sent.empty()) {
                const u64 published = sent.back().sent;
                sent.pop_back();
                handleLost(sent);
                published_ = published;
            }
        }
    }
    AaSysMbSendReplyMsg(command, execute(command), AASYSMB_LOCAL_CPID);
}

AaMbStatus AaMbLocalBroker::execute(const AaMbCommand& command)
{
    switch (command.id) {
    case AASYSMB_PUBL_CMD_MSG:
        return publish(command);
    case AASYSMB_FWD_CMD_MSG:
        return forward(command);
    case AASYSMB_SUBS_CMD_MSG:
        subscribe(command);
        break;
    case AASYSMB_SND_CMD_MSG:
        subscribeGlobally(command);
        break;
    case AASYSMB_UNSUBS_CMD_MSG:
        unsubscribe(command);
        break;
    case AASYSMB_UNPUBL_CMD_MSG:
    case AASYSMB_DEL_CMD_MSG:
        unpublish(command);
        break;
    case AASYSMB_FLUSH_CMD_MSG:
        flush(command);
        break;
    case AASYSMB_RESET_IND_CMD_MSG:
        while (const auto master = aaMbNextMaster())
            server_.masterChanged(*master);
        break;
    default:
        print.wrn("%s: Received unknown message 0x%04X from 0x%08X. Discarding.", "AaSysMbLocal", command.id,
                  AaSysComMsgGetSender(command.message));
    }
    return AaMbStatus::Accepted;
}

namespace {

struct FlushTexts {
    const char *function, *nothing, *node, *client;
};
constexpr FlushTexts publicationTexts = {
    "AaSysMbLocalFlushPublications",
    "%s: List of publications is empty, nothing to flush (zone=0x%X publisher=0x%08X)",
    "%s: Flushing publications for node 0x%04X (zone=0x%X publisher=0x%08X)",
    "%s: Flushing publications for publisher 0x%08X zone=0x%X",
};
constexpr FlushTexts subscriptionTexts = {
    "AaSysMbLocalFlushSubscriptions",
    "%s: List of subscriptions is empty. Flush aborted (zone=0x%X subscriber=0x%08X)",
    "%s: Flushing subscriptions for node 0x%04X (zone=0x%X subscriber=0x%08X)",
    "%s: Flushing subscriptions for subscriber 0x%08X (zone=0x%X)",
};

template <class Store>
void flushFrom(Store& store, u32 zone, TAaSysComSicad address, const FlushTexts& texts)
{
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(address);
    if (store.size() == 0)
        return print.dbg(texts.nothing, texts.function, zone, address);
    if (cpid == 0xFFFF)
        print.dbg(texts.node, texts.function, AaSysComSicadGetNid(address), zone, address);
    else
        print.dbg(texts.client, texts.function, address, zone);
    store.eraseIf([&](const auto& item) {
        const bool fits = (zone == EAaSysMbZone_Any || item.zone == zone) &&
                          (cpid == 0xFFFF || AaSysComSicadGetCpid(item.client()) == cpid);
        if (fits)
            aaMbPrintRemoved(item);
        return fits;
    });
}

} // namespace

void AaMbLocalBroker::flush(const AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    print.dbg("%s: Flush message received, mode 0x%X, sicad 0x%08X.", "AaSysMbLocalHandleFlushMsg",
              header.oper, header.sicad);
    if (header.oper > EAaSysMbFlushMode_Both) {
        print.err("%s: Unknown flush mode 0x%X, sicad=0x%08X, sender=0x%08X, discarding message!",
                  "AaSysMbLocalHandleFlushMsg", header.oper, header.sicad,
                  AaSysComMsgGetSender(command.message));
        return;
    }
    if (!aaMbIsOwnNode(header.sicad)) { // this broker has items of its own node only
        print.wrn("%s: Flush of 0x%08X has no effect without the server", "AaSysMbLocalHandleFlushMsg",
                  header.sicad);
        return;
    }
    if (header.oper != EAaSysMbFlushMode_Subscriptions)
        flushFrom(publications_, header.zone, header.sicad, publicationTexts);
    if (header.oper != EAaSysMbFlushMode_Publications)
        flushFrom(subscriptions_, header.zone, header.sicad, subscriptionTexts);
}

void AaMbLocalBroker::sendDeleteToServer(SAaSysMbHeader header)
{
    if (!server_.sendCommand(AASYSMB_DEL_CMD_MSG, header))
        print.err("%s: Unable to create AASYSMB_DEL_CMD_MSG to server",
                  "AaSysMbLocalRemoveSubscriptionInServer");
}
