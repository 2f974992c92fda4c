// The server's records, and its commands to the local brokers.
#include "AaReport.h"
#include "AaSysCom.h"
#include "Server.h"

namespace {

// The number in these texts is the node id for the server's own commands, and the message id for those that
// it passes on.
const char* failureText(TAaSysComMsgId command)
{
    switch (command) {
    case AASYSMB_SND_CMD_MSG:
        return "%s: Unable to create message AASYSMB_SND_CMD_MSG to 0x%04X node proxy";
    case AASYSMB_DEL_CMD_MSG:
        return "%s: Unable to create message AASYSMB_DEL_CMD_MSG for 0x%04X node proxy";
    case AASYSMB_UNSUBS_CMD_MSG:
        return "%s: Unable to create AASYSMB_UNSUBS_CMD_MSG (0x%04X)";
    default:
        return "%s: Could not create copy of AASYSMB_FLUSH_CMD_MSG (0x%04X)";
    }
}

} // namespace

bool AaMbServer::send(TAaSysComMsgId id, SAaSysMbHeader header, TAaSysComNid node, TAaSysComSicad sender)
{
    constexpr auto* function = "AaSysMbServerSendToProxy";
    header.agent = aaMbAgentServer;
    if (SAaSysMbServerNode* const known = find(node))
        ++known->sent;
    const TAaSysComSicad broker = AaSysComSicadGet(AASYSMB_LOCAL_CPID, node);
    void* message = aaMbCreate(id, header, broker);
    if (!message) {
        const bool isOwn = id == AASYSMB_SND_CMD_MSG || id == AASYSMB_DEL_CMD_MSG;
        print(err(), failureText(id), function, isOwn ? node : id);
        return false;
    }
    if (aaMbFormat(header.rsv) >= 2) // the receiver ignores other formats
        AaSysComMsgSetApf(message, 2);
    AaSysComMsgSendS(&message, sender ? sender : address_);
    if (id == AASYSMB_DEL_CMD_MSG)
        print(dbg(), "%s: Send AASYSMB_DEL_CMD_MSG to 0x%04X proxy node, msgId=0x%04X customer=0x%08X",
              function, node, header.msgId, header.sicad);
    else if (id == AASYSMB_FLUSH_CMD_MSG)
        print(dbg(), "%s: Sent AASYSMB_FLUSH_CMD_MSG ID=0x%04X 0x%08X 0x%X to 0x%08X.", function, id,
              header.sicad, header.oper, broker);
    else
        print(dbg(), "%s: Sent %s (0x%04X) msgId=0x%04X sicad=0x%08X zone=0x%X to 0x%08X", function,
              id == AASYSMB_SND_CMD_MSG ? "AASYSMB_SND_CMD_MSG" : "AASYSMB_UNSUBS_CMD_MSG", id, header.msgId,
              header.sicad, header.zone, broker);
    return true;
}

void AaMbServer::add(Records& records, const SAaSysMbHeader& item)
{
    print(dbg(), "%s: Adding element with id 0x%x, customer 0x%x, mode 0x%x to the server storage.",
          "AaSysMbServerAdd", item.msgId, item.sicad, item.oper);
    records.add({item.sicad, item.msgId, item.oper, ++records_});
}

AaMbServer::Records::Iterator AaMbServer::remove(Records& records, Records::Iterator record)
{
    printRemoved(record->second);
    return records.erase(record);
}

void AaMbServer::removeOf(Records& records, const SAaSysMbHeader& item)
{
    if (const auto record = records.find(item.sicad, item.msgId); record != records.end())
        remove(records, record);
    else
        print(dbg(), "%s: Element with msgId 0x%x, sicad 0x%x not found. Nothing deleted.",
              "AaSysMbServerFindAndRemoveOne", item.msgId, item.sicad);
}

void AaMbServer::printRemoved(const SAaSysMbServerRecord& record)
{
    print(dbg(), "%s: Removing element with msgId 0x%04X, sicad 0x%08X, mode 0x%X",
          "AaSysMbServerRemoveElement", record.msgId, record.sicad, record.mode);
}

void AaMbServer::sendDelete(TAaSysComNid node, TAaSysComSicad publisher, TAaSysComMsgId msgId)
{
    send(AASYSMB_DEL_CMD_MSG, {0, 0, 0, 0, publisher, 0, msgId, 0}, node);
}

void AaMbServer::flush(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleFlushMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    print(dbg(), "%s: Flush message received with flush mode 0x%x, sicad 0x%x.", function, header.oper,
          header.sicad);
    SAaSysMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        print(wrn(),
              "%s: Flush aborted. Could not find node 0x%04X in server storage, sicad=0x%08X, sender=0x%08X",
              function, AaSysComSicadGetNid(header.sicad), header.sicad, sender);
        return;
    }
    if (header.oper > EAaSysMbFlushMode_Both) {
        print(wrn(), "%s: Received flush message with unknown flush mode 0x%x! sicad=0x%08X sender=0x%08X",
              function, header.oper, header.sicad, sender);
        return note(stats_.lastInvalidMode, stats_.invalidModes);
    }
    const TAaSysComNid id = node->id;
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(header.sicad);
    const auto fits = [&](const SAaSysMbServerRecord& record) {
        const bool flushed = cpid == 0xFFFF || record.sicad == header.sicad;
        if (flushed)
            printRemoved(record);
        return flushed;
    };
    const bool isRemoval = header.oper == EAaSysMbFlushMode_Both && (cpid == 0 || cpid == 0xFFFF);
    const bool isByOther = isRemoval && AaSysComSicadGetNid(sender) != id;
    const bool isMaster = id == AaSysComSicadGetNid(address_);
    if (isByOther && isMaster)
        return print(wrn(), "%s: Master node 0x%04X is not removed (sicad=0x%08X sender=0x%08X)", function,
                     id, header.sicad, sender);
    if (isRemoval && !isMaster) {
        print(inf(), "%s: Node 0x%04X has been removed (sicad=0x%08X sender=0x%08X)", function, id,
              header.sicad, sender);
        note(stats_.lastNodeRemoved, stats_.nodesRemoved);
        removeNode(*node);
    } else {
        if (header.oper != EAaSysMbFlushMode_Subscriptions) {
            node->publications.eraseIf(fits);
            std::erase_if(offers_, [&](const auto& entry) {
                const TAaSysComSicad publisher = entry.second.publisher;
                return cpid == 0xFFFF ? AaSysComSicadGetNid(publisher) == id : publisher == header.sicad;
            });
        }
        if (header.oper != EAaSysMbFlushMode_Publications)
            node->subscriptions.eraseIf(fits);
    }
    // Another node may take a living one for dead. The living one must not delete its items: its broker
    // notices that the server no longer knows it, connects again and hands them over.
    if (!isByOther)
        send(AASYSMB_FLUSH_CMD_MSG, header, id, sender);
}

void AaMbServer::deleteRecord(const AaMbCommand& command)
{
    constexpr auto* function = "AaSysMbServerHandleDelCmdMsg";
    const SAaSysMbHeader& header = command.header;
    const TAaSysComSicad sender = AaSysComMsgGetSender(command.message);
    SAaSysMbServerNode* node = nodeOf(header.sicad);
    if (!node) {
        print(err(), "%s: Could not find node 0x%04X in server storage, msgId=0x%04X, sender=0x%08X",
              function, AaSysComSicadGetNid(header.sicad), header.msgId, sender);
        return;
    }
    const bool refused = header.oper == aaMbOperRefused;
    removeOf(refused ? node->publications : node->subscriptions, header);
    if (!refused)
        return;
    print(wrn(),
          "%s: Sync failure: msgId=0x%x, sicad=0x%x, zone=0x%x, size=0x%x, oper=0x%x, agent=0x%x, "
          "channel=0x%x, "
          "reserved=0x%x, sender=0x%x",
          function, header.msgId, header.sicad, header.zone, header.size, header.oper, header.agent,
          header.ch, header.rsv, sender);
    aaReport(aaCodeBrokerSync, "Sync failure in AaSysMb!");
}
