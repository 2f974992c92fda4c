#include "LocalBroker.h"
#include "AaConfigRad.h"
#include "AaSysComServer.h"
#include "Clients.h"
#include "Print.h"

void AaMbLocalBroker::run()
{
    AaConfigRadSubscribeNotifs(aaMbStoragePrinterKey, server_.localAddress());
    printsStorage_ = AaConfigRadGetValue(aaMbStoragePrinterKey) != 0;
    AaServer loop([this](AaMessage& message) {
        handle(*message.handle());
        if (printsStorage_)
            printStorage();
    });
    while (loop.serve(server_.watch())) {
    }
}

void AaMbLocalBroker::handle(void*& message)
{
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    aaMbModernId(message);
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
    if (!aaMbRead(message, command, print.featureId))
        return;
    if (server_.redirect(command)) {
        message = nullptr;
        return;
    }
    if (!command.old && command.header.agent == aaMbAgentRaw) {
        const AaMbStatus status = aaMbCheckRaw(command, print.featureId);
        aaMbReply(command, status, AASYSMB_LOCAL_CPID);
        if (status != AaMbStatus::Accepted)
            return;
        command.header.rsv &= ~aaMbMarks; // answered
    }
    AaMbStatus status = AaMbStatus::Accepted;
    switch (id) {
    case AASYSMB_PUBL_CMD_MSG:
        status = publish(command);
        break;
    case AASYSMB_FWD_CMD_MSG:
        status = forward(command);
        break;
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
        if (aaMbIsOwnNode(sender)) // nobody else tells this node who its master is
            return server_.masterChanged(command.header.sicad);
        [[fallthrough]];
    default:
        print.wrn("%s: Received unknown message 0x%04X from 0x%08X. Discarding.", "AaSysMbLocal", id, sender);
        return;
    }
    aaMbReply(command, status, AASYSMB_LOCAL_CPID);
}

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
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(header.sicad);
    const auto isFlushed = [&](const auto& item) {
        const bool fits = (header.zone == EAaSysMbZone_Any || item.zone == header.zone) &&
                          (cpid == 0xFFFF || AaSysComSicadGetCpid(item.client()) == cpid);
        if (fits)
            aaMbTellRemoved(item);
        return fits;
    };
    if (header.oper != EAaSysMbFlushMode_Subscriptions) {
        print.dbg("%s: Flushing publications for publisher 0x%08X zone=0x%X", "AaSysMbLocalFlushPublications",
                  header.sicad, header.zone);
        publications_.eraseIf(isFlushed);
    }
    if (header.oper != EAaSysMbFlushMode_Publications) {
        print.dbg("%s: Flushing subscriptions for subscriber 0x%08X (zone=0x%X)",
                  "AaSysMbLocalFlushSubscriptions", header.sicad, header.zone);
        subscriptions_.eraseIf(isFlushed);
    }
}

void AaMbLocalBroker::tellServerToDelete(SAaSysMbHeader header)
{
    header.agent = aaMbAgentLocal;
    void* message = aaMbCreate(AASYSMB_DEL_CMD_MSG, header, server_.serverAddress());
    if (message)
        AaSysComMsgSendS(&message, server_.localAddress());
    else
        print.err("%s: Unable to create AASYSMB_DEL_CMD_MSG to server, message=%p payload=%p",
                  "AaSysMbLocalRemoveSubscriptionInServer", message, message);
}
