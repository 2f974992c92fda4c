#include "AaMessage.h"
#include "AaReport.h"
#include "AaSysCom.h"
#include "AaSysMb.h"
#include "AaSysMbCommand.h"
#include "AaWire.h"
#include "Print.h"
#include <iterator>

namespace {

constexpr u32 oldHeaderSize = 24;

struct CommandKind {
    TAaSysComMsgId id;
    const char* name;     // as it appears in prints
    TAaSysComMsgId reply; // 0: never answered
    const char* replyName;
    const char* rawName; // NULL: refused from peers that build their commands themselves
};
constexpr CommandKind kinds[] = {
    {AASYSMB_PUBL_CMD_MSG, "AASYSMB_PUBL_CMD_MSG", AASYSMB_PUBL_REPLY_MSG, "AASYSMB_PUBL_REPLY_MSG",
     "Publish"},
    {AASYSMB_FWD_CMD_MSG, "AASYSMB_FWD_CMD_MSG", AASYSMB_PUBL_REPLY_MSG, "AASYSMB_PUBL_REPLY_MSG", nullptr},
    {AASYSMB_SUBS_CMD_MSG, "AASYSMB_SUBS_CMD_MSG (0x08A5)", AASYSMB_SUBS_REPLY_MSG, "AASYSMB_SUBS_REPLY_MSG",
     "Subscribe"},
    {AASYSMB_SND_CMD_MSG, "AASYSMB_SND_CMD_MSG (0x08A2)", AASYSMB_SUBS_REPLY_MSG, "AASYSMB_SUBS_REPLY_MSG",
     nullptr},
    {AASYSMB_UNSUBS_CMD_MSG, "AASYSMB_UNSUBS_CMD_MSG (0x08CB)", AASYSMB_UNSUBS_REPLY_MSG,
     "AASYSMB_UNSUBS_REPLY_MSG", "Unsubscribe"},
    {AASYSMB_UNPUBL_CMD_MSG, "AASYSMB_UNPUBL_CMD_MSG", AASYSMB_UNPUBL_REPLY_MSG, "AASYSMB_UNPUBL_REPLY_MSG",
     "Unpublish"},
    {AASYSMB_DEL_CMD_MSG, "AASYSMB_DEL_CMD_MSG", AASYSMB_UNPUBL_REPLY_MSG, "AASYSMB_UNPUBL_REPLY_MSG",
     nullptr},
    {AASYSMB_FLUSH_CMD_MSG, "AASYSMB_FLUSH_CMD_MSG", AASYSMB_FLUSH_REPLY_MSG, "AASYSMB_FLUSH_REPLY_MSG",
     "Flush"},
    {AASYSMB_SUBS_NOTIF_MSG, "AASYSMB_SUBS_NOTIF_MSG", 0, nullptr, nullptr},
    {AASYSMB_RESET_IND_CMD_MSG, "AASYSMB_RESET_IND_CMD_MSG", 0, nullptr, nullptr},
    {AASYSMB_RESET_ACK_MSG, "AASYSMB_RESET_ACK_MSG", 0, nullptr, nullptr},
    {AASYSMB_RESET_IND_MSG, "AASYSMB_RESET_IND_MSG", 0, nullptr, nullptr},
};

const CommandKind* kindOf(TAaSysComMsgId id)
{
    for (const CommandKind& kind : kinds)
        if (kind.id == id)
            return &kind;
    return nullptr;
}

bool carriesData(TAaSysComMsgId id)
{
    return id == AASYSMB_PUBL_CMD_MSG || id == AASYSMB_FWD_CMD_MSG;
}

// Changes the header to host order and returns true if it has the other byte order. All agents fit into 16
// bits, so a larger value shows the other order. If the payload was swapped in words of 32 bits, size and
// msgId have also changed places.
bool toHostOrder(SAaSysMbHeader& header, u32 format)
{
    if (header.agent <= 0xFFFF)
        return false;
    for (u32* field : {&header.agent, &header.oper, &header.ch, &header.zone, &header.sicad, &header.rsv})
        *field = aaSwap(*field);
    header.size = aaSwap(header.size);
    header.msgId = aaSwap(header.msgId);
    if (format & 1)
        std::swap(header.size, header.msgId);
    return true;
}

bool isReachable(TAaSysComSicad address)
{
    const TAaSysComNid node = AaSysComSicadGetNid(address);
    return AaSysComSicadGetCpid(address) != 0 && node != 0 && node != AASYSCOM_NODE_LOCAL &&
           node != AASYSCOM_NODE_MASTER && node < 0xFFFE;
}

} // namespace

bool aaMbIsCommand(TAaSysComMsgId id)
{
    return kindOf(id) != nullptr;
}

void BackwardCompatibilityCheck(void* message)
{
    if (AaSysComMsgGetId(message) != AASYSMB_UNPUBL_OLD_CMD_MSG)
        return;
    print.dbg("%s: Changing message ID BBBUS_LOOPBACK_REQ_MSG (0x09CE) to AASYSMB_UNPUBL_CMD_MSG (0x08CE).",
              __func__);
    AaSysComMsgSetId(message, AASYSMB_UNPUBL_CMD_MSG);
}

bool aaMbRead(void* message, AaMbCommand& command)
{
    const TAaSysComMsgId id = AaSysComMsgGetId(message);
    const auto* payload = static_cast<const u8*>(AaSysComMsgGetPayload(message));
    const u32 length = AaSysComMsgGetPayloadSize(message);
    const u32 format = AaSysComMsgGetApf(message);
    command = {message, id, {}, nullptr, false, false};
    SAaSysMbHeader& header = command.header;

    if (payload && length >= oldHeaderSize) {
        memcpy(&header, payload, std::min<size_t>(length, sizeof header));
        SAaSysMbHeader host = header;
        const bool isForeign = toHostOrder(host, format);
        const u32 extra = carriesData(id) ? host.size + aaMbPublicationTail : 0;
        if (length == sizeof header + extra) {
            if (format == 1) {
                print.err("%s: Invalid APF=%u in message 0x%04X sender=0x%08X receiver=0x%08X",
                          "AaSysMbHandleMsgEndianness", format, id, AaSysComMsgGetSender(message),
                          AaSysComMsgGetReceiver(message));
                aaReport(aaCodeBrokerMessage, "Invalid APF in received message");
                return false;
            }
            header = host;
            if (format == 0)
                header.rsv &= 0x00FFFFFF;
            if (isForeign)
                header.rsv = aaMbMarked(header.rsv, aaMbOtherOrder);
            // On a little-endian machine, a little-endian mark means host order and is removed. On a
            // big-endian one, a big-endian mark stays, because the publisher may have set it.
            if (aaMbFormat(header.rsv) == AaSysComApf_Little && !aaHostIsBigEndian)
                header.rsv &= 0x00FFFFFF;
            command.data = payload + sizeof header;
            command.whole = true;
        } else if (!carriesData(id) || length == oldHeaderSize + header.size + aaMbPublicationTail) {
            header.rsv = format << 24;
            command.data = payload + oldHeaderSize;
            command.whole = command.old = true;
        } else {
            header = host;
        }
    }
    if (command.whole || header.agent == aaMbAgentRaw)
        return true;
    print.err("%s: Invalid payload=%p in %s received from 0x%08X", __func__,
              static_cast<const void*>(payload), kindOf(id) ? kindOf(id)->name : "message",
              AaSysComMsgGetSender(message));
    return false;
}

AaMbStatus MessageApiParamsCheck(AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbMessageApiParamsCheck";
    SAaSysMbHeader& header = command.header;
    if (command.old || header.agent != aaMbAgentRaw)
        return AaMbStatus::Accepted;
    header.rsv |= aaMbMarks;
    const CommandKind* kind = kindOf(command.id);
    if (!kind || !kind->rawName) {
        print.err("%s: Unexpected message id 0x%x received via message API.", function, command.id);
        return AaMbStatus::Refused;
    }
    if (!isReachable(header.sicad)) {
        print.err("%s: %s message with invalid sicad 0x%08X sender=0x%08X", function, kind->rawName,
                  header.sicad, AaSysComMsgGetSender(command.message));
        return AaMbStatus::WrongAddress;
    }
    if (!command.whole) {
        print.err("%s: Could not get message payload.", function);
        return AaMbStatus::NoPayload;
    }
    if (header.zone != EAaSysMbZone_Global) {
        if (command.id == AASYSMB_UNPUBL_CMD_MSG)
            print.err("%s: Unpublish message on unsupported zone 0x%x, sender=0x%08X", function, header.zone,
                      AaSysComMsgGetSender(command.message));
        else
            print.err("%s: %s message on unsupported zone 0x%x.", function, kind->rawName, header.zone);
        return AaMbStatus::WrongZone;
    }
    u32 modes = ~0u;
    if (command.id == AASYSMB_PUBL_CMD_MSG || command.id == AASYSMB_SUBS_CMD_MSG)
        modes = 4;
    else if (command.id == AASYSMB_FLUSH_CMD_MSG)
        modes = 3;
    if (header.oper >= modes) {
        print.err("%s: %s message with unsupported mode 0x%x.", function, kind->rawName, header.oper);
        return AaMbStatus::WrongMode;
    }
    return AaMbStatus::Accepted;
}

void AaSysMbSendReplyMsg(const AaMbCommand& command, AaMbStatus status, TAaSysComCpid broker)
{
    const SAaSysMbHeader& header = command.header;
    const CommandKind* kind = kindOf(command.id);
    if (!kind || !kind->reply || (header.rsv & aaMbMarks) == 0)
        return;
    if (status == AaMbStatus::WrongAddress) {
        print.dbg("%s: Can not send reply to invalid sicad (0x%x) sender=0x%08X", __func__, header.sicad,
                  AaSysComMsgGetSender(command.message));
        return;
    }
    // The server answers failures only. The local broker of the client's node confirms accepted commands.
    const bool local = broker == AASYSMB_LOCAL_CPID;
    if (!local && status == AaMbStatus::Accepted)
        return;
    if (command.id == AASYSMB_FWD_CMD_MSG || command.id == AASYSMB_SND_CMD_MSG) {
        if (header.sicad == 0)
            print.err("%s: Invalid message publisher sicad.", __func__);
        if (!local || AaSysComSicadGetNid(header.sicad) != AaSysComGetOwnNid())
            return;
    }

    SAaSysMbReply reply = {header, u32(status)};
    reply.command.rsv = 0;
    if (header.rsv & aaMbRawMark)
        reply.command.agent = aaMbAgentRaw;
    void* message = AaSysComMsgCreate(kind->reply, sizeof reply, header.sicad);
    void* payload = message ? AaSysComMsgGetPayload(message) : nullptr;
    if (!payload) {
        print.err("%s: Reply message %s 0x%04X could not be created.", __func__, kind->replyName,
                  kind->reply);
        return;
    }
    memcpy(payload, &reply, sizeof reply);
    AaSysComMsgSendS(&message, AaSysComSicadGet(broker, AaSysComGetOwnNid()));
    print.dbg("%s: Reply message sent (0x%x 0x%x 0x%x 0x%x 0x%x).", __func__, header.msgId, header.sicad,
              header.oper, header.zone, u32(status));
}

void* aaMbCreate(TAaSysComMsgId id, const SAaSysMbHeader& header, TAaSysComSicad receiver, const void* data)
{
    const u32 size = carriesData(id) ? header.size + aaMbPublicationTail : 0;
    void* message = AaSysComMsgCreate(id, u32(sizeof header) + size, receiver);
    auto* payload = message ? static_cast<u8*>(AaSysComMsgGetPayload(message)) : nullptr;
    if (!payload)
        return nullptr;
    memcpy(payload, &header, sizeof header);
    if (size != 0) {
        if (header.size != 0)
            memcpy(payload + sizeof header, data, header.size);
        memset(payload + sizeof header + header.size, 0, aaMbPublicationTail);
    }
    return message;
}
