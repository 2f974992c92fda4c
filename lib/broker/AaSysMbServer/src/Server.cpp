#include "Server.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaSysCom.h"
#include "AaSysComServer.h"

namespace {

u32 nodeTimeout()
{
    constexpr auto* tag = "qox.service.aasysmb.node.timeout";
    u32 ms = 3000;
    if (const u32 result = AaConfigTagGetU32(tag, &ms); result != EAaConfigRet_Ok)
        print.dbg("%s: Unable to get tag '%s', ret=%u, default time set %u ms", "AaSysMbServerGetNodeTimeout",
                  tag, result, ms);
    return ms;
}

} // namespace

AaMbServer::AaMbServer()
    : address_(AaSysComSicadGet(AASYSMB_SERVER_CPID, AaSysComGetOwnNid())), nodeTimeoutMs_(nodeTimeout()),
      startTicks_(AaTicks64Get()), printsStorage_(AaConfigRadGetValue(aaMbStoragePrinterKey) != 0)
{
    print(inf(), "%s: AaSysMbServer started with sicad=0x%08X, nodeTimeout=%ums", "AaSysMbServer", address_,
          nodeTimeoutMs_);
    AaConfigRadSubscribeNotifs(aaMbStoragePrinterKey, address_);
}

void AaMbServer::run()
{
    AaServer([this](AaMessage& message) {
        message_ = message.get();
        u64 ticks = AaTicks64Get();
        ++stats_.received;
        handle(message_);
        if (printsStorage_)
            printNodes();
        const u64 took = AaSysTime64SinceGet(&ticks, EAaSysTimeScale_Microseconds);
        if (took > stats_.maxProcessingUs) {
            u32 unused = 0;
            stats_.maxProcessingUs = u32(took);
            note(stats_.maxProcessingMessage, unused);
        }
        ++stats_.destroyed;
    }).run();
}

void AaMbServer::handle(void* message)
{
    constexpr auto* function = "AaSysMbServer";
    BackwardCompatibilityCheck(message);
    const TAaSysComMsgId id = AaSysComMsgGetId(message);
    print(dbg(), "%s: Received a message (id 0x%04X) from 0x%08X (cnt=%u)", function, id,
          AaSysComMsgGetSender(message), stats_.received);
    switch (id) {
    case AASYSMB_NODE_LIST_TIMER_MSG:
        return publishNodeList();
    case AASYSMB_SYNC_NOTIF_MSG:
        return checkHandover(message);
    case AASYSMB_INFO_REQ_MSG:
        return sendInformation(message);
    case AASYSMB_NODE_DATA_GET_REQ_MSG:
        return sendNodeData(message);
    case AACONFIG_RAD_CHANGE_NOTIF_MSG:
        printsStorage_ = AaConfigRadGetValue(aaMbStoragePrinterKey) != 0;
        print(dbg(), "%s: Storage printer value set to %u", function, printsStorage_);
        return;
    default:
        break;
    }

    void (AaMbServer::*handler)(const AaMbCommand&) = nullptr;
    switch (id) {
    case AASYSMB_PUBL_CMD_MSG:
        handler = &AaMbServer::publish;
        break;
    case AASYSMB_SUBS_CMD_MSG:
    case AASYSMB_SUBS_NOTIF_MSG:
        handler = &AaMbServer::subscribe;
        break;
    case AASYSMB_UNSUBS_CMD_MSG:
        handler = &AaMbServer::unsubscribe;
        break;
    case AASYSMB_UNPUBL_CMD_MSG:
        handler = &AaMbServer::unpublish;
        break;
    case AASYSMB_FLUSH_CMD_MSG:
        handler = &AaMbServer::flush;
        break;
    case AASYSMB_DEL_CMD_MSG:
        handler = &AaMbServer::deleteRecord;
        break;
    case AASYSMB_FWD_CMD_MSG:
        handler = &AaMbServer::takeBack;
        break;
    case AASYSMB_RESET_IND_MSG:
        handler = &AaMbServer::connect;
        break;
    default:
        print(wrn(), "%s: Received a message with unknown messageId 0x%04x from 0x%08X", function, id,
              AaSysComMsgGetSender(message));
        return note(stats_.lastUnknown, stats_.unknown);
    }
    AaMbCommand command;
    if (!aaMbRead(message, command)) {
        ++stats_.logErr;
        return;
    }
    SAaSysMbServerNode* const sender = find(AaSysComSicadGetNid(AaSysComMsgGetSender(message)));
    if (sender && !command.old &&
        command.header.agent != aaMbAgentRaw) // those do not come through the node's broker
        ++sender->received;
    if (accept(command))
        (this->*handler)(command);
}

bool AaMbServer::accept(AaMbCommand& command)
{
    const SAaSysMbHeader& header = command.header;
    if (command.old || header.agent != aaMbAgentRaw)
        return true;
    note(stats_.lastApiMessage, stats_.apiMessages);
    AaMbStatus status = MessageApiParamsCheck(command);
    if (status != AaMbStatus::Accepted) {
        ++stats_.logErr;
    } else if (const TAaSysComNid node = AaSysComSicadGetNid(header.sicad); !find(node)) {
        print(
            wrn(),
            "%s: Node 0x%x not found for API msg 0x%04X sender=0x%08X (msgId=0x%04X sicad=0x%08X rsv=0x%08X "
            "size=%u agent=0x%X oper=0x%X zone=0x%X ch=0x%X)",
            "AaSysMbServerMessageApiParamsCheck", node, command.id, AaSysComMsgGetSender(command.message),
            header.msgId, header.sicad, header.rsv, header.size, header.agent, header.oper, header.zone,
            header.ch);
        note(stats_.lastInvalidNode, stats_.invalidNodes);
        status = AaMbStatus::UnknownNode;
    }
    if (status == AaMbStatus::Accepted)
        return true;
    note(stats_.lastApiError, stats_.apiErrors);
    AaSysMbSendReplyMsg(command, status, AASYSMB_SERVER_CPID);
    return false;
}

SAaSysMbServerNode* AaMbServer::find(TAaSysComNid id)
{
    for (SAaSysMbServerNode& node : nodes_)
        if (node.id == id)
            return &node;
    return nullptr;
}

SAaSysMbServerNode* AaMbServer::nodeOf(TAaSysComSicad address)
{
    SAaSysMbServerNode* node = find(AaSysComSicadGetNid(address));
    if (!node)
        note(stats_.lastInvalidNode, stats_.invalidNodes);
    return node;
}

void AaMbServer::note(SAaSysMbMessageRecord& record, u32& count) const
{
    SAaTimeOptimized now = {};
    AaUtcTimeGetWithMicroseconds(&now);
    record = {now.day,
              now.month,
              now.year,
              now.second,
              now.minute,
              now.hour,
              AaSysComMsgGetId(message_),
              u16(now.microsecond / 1000),
              AaSysComMsgGetSender(message_),
              AaSysComMsgGetReceiver(message_),
              AaSysComMsgGetPayloadSize(message_),
              AaSysComMsgGetApf(message_)};
    ++count;
}
