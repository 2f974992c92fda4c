// A link can lose the server's commands to another node, and a node that is short of message pool refuses
// them. Its local broker notices by their count. It is then sent the kept publications again whose ids are
// concerned, in their present state.
//
// What is not kept cannot be sent again. Who keeps in step by such publications takes a node list that comes
// again, unchanged, as the sign that some were lost.
#include "AaSysComOwnNode.h"
#include "AaSysComPoolRoom.h"
#include "Server.h"

void AaMbServer::count(TAaSysComMsgId id, const SAaSysMbHeader& header, TAaSysComNid to)
{
    AaMbServerNode* node = aaSysComIsOwnNode(to) ? nullptr : find(to); // on this one nothing gets lost
    if (!node)
        return;
    const u32 number = ++node->commands;
    AaMbUnconfirmed& commands = node->unconfirmed.try_emplace(header.msgId, number).first->second;
    commands.last = number;
    const bool isOwn = AaSysComSicadGetNid(header.sicad) == to;
    commands.isFromOthers |=
        isOwn ? id == AASYSMB_SND_CMD_MSG && header.oper == EAaSysMbSubsMode_All : id == AASYSMB_FWD_CMD_MSG;
    commands.isForOthers |= id == AASYSMB_SND_CMD_MSG && header.oper == aaMbOperSendStored;
    if (id == AASYSMB_DEL_CMD_MSG)
        commands.deleted = header.sicad;
}

void AaMbServer::checkArrival(SAaSysMbInfoHead& head, TAaSysComSicad sender)
{
    const SAaSysMbInfoHead question = head;
    head.commands = head.arrival = 0;
    AaMbServerNode* node = find(AaSysComSicadGetNid(sender));
    if (!node || AaSysComSicadGetCpid(sender) != AASYSMB_LOCAL_CPID || question.arrival == 0)
        return;
    const bool isForeign = question.arrival > 0xFFFF;
    const u32 number = isForeign ? aaSwap(question.commands) : question.commands;
    head.arrival = question.arrival;
    if ((isForeign ? aaSwap(question.arrival) : question.arrival) != aaMbSomeMissed) {
        std::erase_if(node->unconfirmed,
                      [=](const auto& entry) { return i32(entry.second.last - number) <= 0; });
        node->nextToRepeat = 0;
    } else if (!makeGood(*node, number)) {
        head.arrival = aaMbAllArrived;
    }
    head.commands = node->commands;
}

bool AaMbServer::makeGood(AaMbServerNode& node, u32 lastMissed)
{
    constexpr u32 mostAtOnce = 1000; // thousands could use up this node's message pool
    u32 repeated = 0;
    for (const auto& [msgId, missed] : node.unconfirmed) {
        if (msgId < node.nextToRepeat || i32(missed.first - lastMissed) > 0)
            continue;
        if (repeated++ == mostAtOnce || !aaSysComPoolHasRoom()) {
            node.nextToRepeat = msgId;
            return false;
        }
        if (missed.deleted != 0 && node.publications.find(missed.deleted, msgId) == node.publications.end())
            sendDelete(node.id, missed.deleted, msgId);
        for (AaMbServerNode& other : nodes_) {
            if (missed.isFromOthers && &other != &node)
                resendStored(other, node, msgId);
            if (missed.isForOthers && &other != &node &&
                other.subscriptions.has(other.subscriptions.first(msgId), msgId))
                resendStored(node, other, msgId);
        }
    }
    print(inf(), "%s: Node 0x%04X has missed commands, what is kept has been sent again", __func__, node.id);
    node.nextToRepeat = 0;
    if (listTimer_ == 0)
        startListTimer();
    return true;
}

// To the other node's broker, which knows who reads there: one message, however many subscribe.
void AaMbServer::resendStored(AaMbServerNode& from, AaMbServerNode& to, TAaSysComMsgId msgId)
{
    const auto stored = from.publications.first(msgId);
    if (from.publications.has(stored, msgId) && stored->second.mode != EAaSysMbPublMode_KeptUntilTaken)
        send(AASYSMB_SND_CMD_MSG,
             {0, aaMbOperSendStored, aaMbChStays, EAaSysMbZone_Global,
              AaSysComSicadGet(AASYSMB_LOCAL_CPID, to.id), 0, msgId, 0},
             from.id);
}
