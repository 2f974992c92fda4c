// Forwards "command#node" to that node's daemon. A node's output is printed as one block when it is complete.
// Until then it is kept outside the message pool, so that a slow operator doesn't fill the pool.
#include "AaConfigRad.h"
#include "AaShellAsker.h"
#include "AaSysComAsk.h"
#include "AaSysComMsg.h"
#include "AaSysMb.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Chunks.h"
#include "Nodes.h"
#include <array>
#include <atomic>
#include <map>
#include <vector>

namespace {
constexpr char awaiting[] = "AaShellServerSicWaitForCmdExecResp";
constexpr TAaSysComMsgId answerIds[] = {AASHELL_CMD_EXEC_IND_MSG, AASHELL_CMD_EXEC_RESP_MSG};

// The address that receives the answers to one line. Answers don't name their request. So the CPIDs of the
// last lines that were given up are not used again soon: a late answer would be printed for the wrong line.
class Requester {
public:
    Requester()
    {
        if (!AaSysComMsgQueueExists())
            AaSysComMsgQueueCreate();
        std::vector<TAaSysComCpid> avoided;
        while ((cpid_ = AaSysComEuUserRegister(0)) && std::count(givenUp.begin(), givenUp.end(), cpid_))
            avoided.push_back(cpid_);
        std::ranges::for_each(avoided, AaSysComUserDeregister);
    }
    ~Requester()
    {
        if (cpid_ && AaSysComUserQueryEuid(cpid_) == AaProEuCurrent())
            AaSysComUserDeregister(cpid_);
    }
    Requester(const Requester&) = delete;
    Requester& operator=(const Requester&) = delete;

    explicit operator bool() const { return cpid_ != 0; }
    TAaSysComSicad address() const
    {
        const TAaSysComNid own = AaSysComGetOwnNid();
        return aaSysComAddress(cpid_, own ? own : AASYSCOM_NODE_LOCAL);
    }
    AaMessage await(u32 microseconds) const
    {
        for (;;) {
            AaMessage message(aaSysComReceiveOnly(microseconds, answerIds));
            if (!message || aaSysComCpid(message.receiver()) == cpid_)
                return message;
        }
    }
    void giveUp()
    {
        givenUp[nextGivenUp++ % givenUp.size()] = cpid_;
        AaSysComUserDeregister(std::exchange(cpid_, 0));
        while (AaMessage(aaSysComReceiveOnly(0, answerIds))) {
        }
    }

private:
    static inline std::array<std::atomic<TAaSysComCpid>, 16> givenUp{};
    static inline std::atomic<u32> nextGivenUp{0};
    TAaSysComCpid cpid_ = 0;
};

u32 patienceUs()
{
    constexpr u32 leastMs = 200, usualMs = 2000;
    const u32 ms = AaConfigRadGetValue(aaRadKey("AaShellSicTimeout"));
    return (ms < leastMs || ms > shellLongestPatienceMs ? usualMs : ms) * 1000;
}

i32 refuse(const char* step, const char* what)
{
    print.wrn("%s: %s", step, what);
    AaShellPrint("%s, aborting...\r\n", what);
    return shellNoAnswer;
}

i32 send(const SAaShellCmdExecReq& request, TAaSysComSicad sender, u16 node)
{
    static constexpr char step[] = "AaShellServerSicSendCmdExecReq";
    const TAaSysComSicad server = aaSysComAddress(AASHELL_SIC_CPID, node);
    print.dbg("%s: forwarding '%s' from 0x%08X to 0x%08X", step, request.command, sender, server);
    AaMessage message = AaMessage::with(AASHELL_CMD_EXEC_REQ_MSG, request, server);
    if (!message)
        return refuse(step, "AaSysComMsgGetPayload failed");
    AaSysComMsgSetApf(message.get(), AaSysComApf_Big);
    message.send(sender);
    return 0;
}

i32 publish(const SAaShellCmdExecReq& request, TAaSysComSicad sender)
{
    static constexpr char step[] = "AaShellServerSicPublishCmdExecReq";
    if (!aaTagU32(aaTagBrokerServerOnline).value_or(0)) {
        print.wrn("%s: SysMbServer is not online, cannot publish command request", step);
        AaShellPrint("SysMbServer is not online, aborting...\r\n");
        return shellNoAnswer;
    }
    void* publication = AaSysMbPrepare(sizeof request, AASHELL_CMD_EXEC_REQ_MSG, sender,
                                       EAaSysMbPublMode_NotKept, EAaSysMbZone_Global);
    if (!publication)
        return refuse(step, "AaSysMbPrepare failed");
    aaStore(publication, request);
    print.dbg("%s: publishing '%s' from 0x%08X", step, request.command, sender);
    const char* failure = AaSysMbSetApf(&publication, AaSysComApf_Big) ? "AaSysMbSetApf failed"
                          : AaSysMbPublish(&publication)               ? "AaSysMbPublish failed"
                                                                       : nullptr;
    if (!failure)
        return 0;
    AaSysMbRecall(&publication);
    return refuse(step, failure);
}

// Answers an empty chunk, which asks whether the operator still waits.
bool tellWhetherAskerWaits(AaMessage question, const Requester& requester)
{
    const bool waits = aaShellAskerWaits();
    aaStore(question.payload(), aaBig(u32(waits ? 0 : shellNoAnswer)));
    AaSysComMsgSetReceiver(question.handle(), question.sender());
    question.send(requester.address());
    return waits;
}

// Returns the result of the last chunk.
i32 printChunks(const std::vector<ReceivedChunk>& chunks, u16 node)
{
    for (const ReceivedChunk& chunk : std::span(chunks).first(chunks.size() - 1)) {
        print.dbg("%s: Handle queued AASHELL_CMD_EXEC_IND_MSG from 0x%04X", awaiting, node);
        chunk.printToShell();
    }
    return chunks.back().printToShell();
}

// Prints answers until the one node has answered, or, for all nodes, until no more answers arrive.
i32 printAnswers(Requester& requester, bool allNodes)
{
    constexpr size_t mostBytes = 64 << 20; // limits the memory for a node whose answer never ends
    std::map<u16, std::vector<ReceivedChunk>> waiting;
    size_t bytes = 0;
    const u32 patience = patienceUs();
    while (AaMessage message = requester.await(patience)) {
        const u16 node = aaSysComNid(message.sender());
        if ((bytes += message.size() + sizeof(ReceivedChunk)) > mostBytes) {
            requester.giveUp();
            refuse(awaiting, "Answer is too long");
            return shellBadAnswer;
        }
        if (message.size() < sizeof(SAaShellCmdExecChunk)) {
            print.wrn("%s: Endianess error in message from 0x%04X", awaiting, node);
            continue;
        }
        if (message.id() == AASHELL_CMD_EXEC_IND_MSG && message.size() == sizeof(SAaShellCmdExecChunk)) {
            if (tellWhetherAskerWaits(std::move(message), requester))
                continue;
            requester.giveUp();
            return -1;
        }
        waiting[node].emplace_back(message);
        if (message.id() == AASHELL_CMD_EXEC_IND_MSG) {
            print.dbg("%s: Received AASHELL_CMD_EXEC_IND_MSG from 0x%04X queued", awaiting, node);
            continue;
        }
        message.reset();
        print.dbg("%s: Received AASHELL_CMD_EXEC_RESP_MSG from 0x%04X", awaiting, node);
        if (allNodes)
            AaShellPrint("--------------- node: 0x%04X ----------------\r\n", node);
        const i32 result = printChunks(std::exchange(waiting[node], {}), node);
        if (!allNodes)
            return result;
    }
    requester.giveUp();
    return allNodes ? 0 : shellNoAnswer;
}

i32 ask(const SAaShellCmdExecReq& request, u16 node)
{
    Requester requester;
    if (!requester)
        return refuse("AaShellServerSicRouteToTarget", "AaSysComEuUserRegister failed");
    const bool allNodes = node == shellAllNodes;
    const i32 failure =
        allNodes ? publish(request, requester.address()) : send(request, requester.address(), node);
    return failure ? failure : printAnswers(requester, allNodes);
}
} // namespace

i32 AaShellServerSicRouteToTarget(const char* command, u16 node)
{
    SAaShellCmdExecReq request{{}, aaBig(u32(aaShellMayCompress()))};
    if (!command || strlen(command) >= sizeof request.command) { // a cut command may do something else
        AaShellPrint("A command for another node has at most %zu characters\r\n", sizeof request.command - 1);
        return -1;
    }
    aaCopyText(request.command, command);
    const i32 result = ask(request, node);
    if (result == shellNoAnswer)
        AaShellPrint("Internal communication error\r\n");
    return result;
}

i32 AaShellServerSicRouteCmd(char* command, char* target)
{
    const char* text = target ? aaShellUtilsTrimWhitespaces(target) : "";
    char* end;
    const unsigned long node = strtoul(text, &end, 0);
    if (node && node <= shellAllNodes && !*end)
        return aaShellServerSicRouteToTarget(command, u16(node));
    AaShellPrint("Given node '%s' is invalid\r\n", text);
    return -1;
}
