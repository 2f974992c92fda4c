// The debug shell's command "mb": what the brokers keep, asked for by message.
#include "AaForeignWords.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaSysCom.h"
#include "AaSysComAsk.h"
#include "AaSysMbServer.h"
#include "AaWire.h"
#include "Server.h"
#include <atomic>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <optional>
#include <vector>

namespace {

constexpr u32 answerUs = 1000000;
constexpr u32 informationUs = 1250000;
constexpr auto* unreadable = "Unable to read data from Message Broker server, please try again";

AaShellLines say{print}; // the option "-t" changes where the lines go

void printEmptyLine()
{
    say("%s", "");
}

void printHelp(const char* name)
{
    printEmptyLine();
    say("NAME");
    say("    QOX Message Broker Service Command");
    printEmptyLine();
    say("USAGE");
    say("    %s [operation] [type] [name]", name);
    printEmptyLine();
    say("    operations:");
    say("      -t    Toggle between print to shell or SysLog");
    say("      -nl   Print AaSysMbServer global list of nodes");
    say("      -nlx  Print AaSysMbServer global list of nodes extended");
    say("      -sl   Print AaSysMbServer list of publications and subscriptions");
    say("      -ll   Print AaSysMbLocal list of publications and subscriptions");
    say("      -si   Print AaSysMbServer info & diagnostics data");
    printEmptyLine();
    say("Examples:");
    say("    %s -nl", name);
    printEmptyLine();
}

using Payload = std::vector<u8>;

std::optional<Payload> payloadOf(const AaMessage& message)
{
    if (!message)
        return {};
    const auto bytes = message.bytes();
    return Payload(bytes.begin(), bytes.end());
}

struct Question {
    TAaSysComMsgId id; // of the request; the answer has the next id
    const char *name, *function;
};
constexpr Question nodeData = {AASYSMB_NODE_DATA_GET_REQ_MSG, "AASYSMB_NODE_DATA_GET",
                               "GetSysMbServerNodeDataOverSic"};
constexpr Question localData = {AASYSMB_LOCAL_DATA_GET_REQ_MSG, "AASYSMB_LOCAL_DATA_GET",
                                "GetSysMbLocalDataOverSic"};
constexpr Question information = {AASYSMB_INFO_REQ_MSG, "AASYSMB_INFO", "AaSysMbUtilsGetServerInfo"};

std::optional<Payload> ask(const Question& question, const void* data, u32 size, TAaSysComSicad broker,
                           u32 timeoutUs)
{
    const auto& [id, name, function] = question;
    const AaAsker asker;
    if (!asker) {
        print.err("%s: Abort. Failed to register new user to AaSysCom", function);
        return {};
    }
    AaMessage message = AaMessage::create(id, size, broker);
    if (!message) {
        print.err("%s: Failed to create %s_REQ_MSG message", function, name);
        return {};
    }
    if (size != 0)
        memcpy(message.payload(), data, size);
    auto answer = payloadOf(asker.ask(std::move(message), timeoutUs));
    if (!answer)
        print.err("%s: Message %s_RESP_MSG not received in time", function, name);
    return answer;
}

TAaSysComSicad server()
{
    return AaSysComSicadGet(AASYSMB_SERVER_CPID, AASYSCOM_NODE_MASTER);
}

// Returns the server's answer to an information request, if the answer is at least headSize long.
std::optional<Payload> askInformation(u32 infoId, size_t headSize)
{
    static std::atomic<u32> lastSeqId;
    const SAaSysMbInfoHead request = {++lastSeqId, infoId, {}};
    auto answer = ask(information, &request, sizeof request, server(), informationUs);
    if (!answer)
        return {};
    if (answer->size() < headSize) {
        print.err("%s: Invalid payloadSize=%u in received AASYSMB_INFO_RESP_MSG", information.function,
                  u32(answer->size()));
        return {};
    }
    const auto head = aaLoad<SAaSysMbInfoHead>(answer->data());
    if (head.seqId != request.seqId || head.infoId != infoId) {
        print.err(
            "%s: Invalid AASYSMB_INFO_RESP_MSG received seqId=%u infoId=0x%X, expected seqId=%u, infoId=0x%X",
            information.function, head.seqId, head.infoId, request.seqId, infoId);
        return {};
    }
    return answer;
}

struct NodeList {
    std::vector<u32> nodes;
    bool isForeign; // the server has the other byte order
};

// Returns the connected nodes from the published node list. Prints errors.
std::optional<NodeList> nodeList()
{
    const AaAsker asker;
    if (!asker) {
        say("Failed to register new user");
        return {};
    }
    if (const u32 result = AaSysMbSubscribe(AASYSMB_GLOBAL_NODE_LIST_MSG, asker.address(),
                                            EAaSysMbSubsMode_OneShot, EAaSysMbZone_Global)) {
        say("Subscribe failed with error %u.", result);
        return {};
    }
    const AaMessage list = asker.await({AASYSMB_GLOBAL_NODE_LIST_MSG}, answerUs);
    const bool isForeign = aaIsForeignNumber(list, list.as<u32>());
    if (isForeign)
        aaTurnWords(list);
    const auto payload = payloadOf(list);
    if (!payload) {
        AaSysMbUnsubscribe(AASYSMB_GLOBAL_NODE_LIST_MSG, asker.address(), EAaSysMbZone_Global);
        say("Message not received in time.");
        return {};
    }
    const u32 count = payload->size() >= 8 ? aaLoad<u32>(payload->data()) : ~0u;
    if (!aaFits(payload->size(), sizeof(u32), sizeof(u32), count)) {
        say("Invalid payload in AASYSMB_GLOBAL_NODE_LIST_MSG size=%zu", payload->size());
        return {};
    }
    std::vector<u32> nodes(count);
    if (count != 0)
        memcpy(nodes.data(), payload->data() + sizeof(u32), count * sizeof(u32));
    return NodeList{std::move(nodes), isForeign};
}

void printNodeList()
{
    if (const auto list = nodeList()) {
        say.timestamp();
        printEmptyLine();
        say("Node list");
        say("---------");
        for (const u32 node : list->nodes)
            say("0x%04x", node);
    }
    printEmptyLine();
}

void printServerRecords()
{
    const auto list = nodeList();
    if (!list)
        return;
    say.timestamp();
    for (const u32 node : list->nodes) {
        const u16 id = u16(node), request[] = {list->isForeign ? aaSwap(id) : id, 0};
        const auto answer = ask(nodeData, request, sizeof request, server(), answerUs);
        SAaSysMbNodeDataHead head = {};
        if (answer && answer->size() >= sizeof head)
            head = aaLoad<SAaSysMbNodeDataHead>(answer->data());
        if (list->isForeign)
            aaTurn(head.nodeId, head.publications, head.subscriptions);
        const u64 records = u64(head.publications) + head.subscriptions;
        if (!answer || !aaFits(answer->size(), sizeof head, sizeof(SAaSysMbNodeRecord), records)) {
            say("Failed to get SysMb server data for node 0x%04X", node);
            continue;
        }
        printEmptyLine();
        say("Node 0x%04x", head.nodeId);
        say("-----------");
        for (u64 i = 0; i < records; ++i) {
            auto record =
                aaLoad<SAaSysMbNodeRecord>(answer->data() + sizeof head + i * sizeof(SAaSysMbNodeRecord));
            if (list->isForeign)
                aaTurn(record.sicad, record.msgId, record.mode);
            say("  %s: customer=0x%08x, msgId=0x%04x, mode=0x%04x", i < head.publications ? "pub" : "sub",
                record.sicad, record.msgId, record.mode);
        }
    }
}

void printLocalRecords()
{
    say.timestamp();
    const auto answer =
        ask(localData, nullptr, 0, AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL), answerUs);
    constexpr u32 headWords = 6, pubWords = 6, subWords = 4;
    std::vector<u32> words(answer ? answer->size() / sizeof(u32) : 0);
    if (!words.empty())
        memcpy(words.data(), answer->data(), words.size() * sizeof(u32));
    if (words.size() < headWords ||
        headWords + u64(words[4]) * pubWords + u64(words[5]) * subWords > words.size()) {
        say("Failed to get SysMb local data");
        return;
    }
    printEmptyLine();
    say("Server Node ID 0x%04x online=%u", words[0], words[2]);
    say("Local  Node ID 0x%04x online=%u", words[1], words[3]);
    say("-----------");
    const u32* record = words.data() + headWords;
    for (u32 i = 0; i < words[4]; ++i, record += pubWords)
        say("  pub: customer=0x%08x, msgId=0x%04x, mode=0x%04x, zone=0x%04x, size=%u", record[0], record[1],
            record[2], record[3], record[4]);
    for (u32 i = 0; i < words[5]; ++i, record += subWords)
        say("  sub: customer=0x%08x, msgId=0x%04x, mode=0x%04x, zone=0x%04x", record[0], record[1], record[2],
            record[3]);
}

template <class... Record>
void turnRecords(Record&... records)
{
    (aaTurn(records.year, records.second, records.msgId, records.millisecond, records.sender,
            records.receiver, records.size, records.format),
     ...);
}

// The server records the time of each message, also of this request. In the wrong byte order, the year of
// that time is impossible.
void toHostOrder(SAaSysMbServerStats& s)
{
    const auto isYear = [](u16 year) { return year >= 1970 && year <= 2106; };
    if (const u16 year = s.maxProcessingMessage.year; isYear(year) || !isYear(aaSwap(year)))
        return;
    aaTurn(s.upTimeLow, s.upTimeHigh, s.received, s.unknown, s.logDbg, s.logInf, s.logWrn, s.logErr, s.logVip,
           s.apiMessages, s.apiErrors, s.maxProcessingUs, s.destroyed, s.invalidSubs, s.invalidPubs,
           s.nodesRemoved, s.invalidNodes, s.invalidModes);
    turnRecords(s.lastApiMessage, s.lastApiError, s.lastUnknown, s.maxProcessingMessage, s.lastInvalidSubs,
                s.lastInvalidPubs, s.lastNodeRemoved, s.lastInvalidNode, s.lastInvalidMode);
}

void printRecord(const char* what, const SAaSysMbMessageRecord& r)
{
    say("%s id=0x%04X snd=0x%08X rcv=0x%08X size=%5.5u apf=0x%X time=%04u-%02u-%02u %02u:%02u:%02u.%03u",
        what, r.msgId, r.sender, r.receiver, r.size, r.format, r.year, r.month, r.day, r.hour, r.minute,
        r.second, r.millisecond);
}

void printCounted(const char* name, u32 count, const SAaSysMbMessageRecord& last)
{
    char text[64];
    snprintf(text, sizeof text, "%s%5.5u last", name, count);
    printRecord(text, last);
}

void printStatistics()
{
    say.timestamp();
    const auto answer = askInformation(aaMbInfoStatistics, sizeof(SAaSysMbInfoHead) + 1);
    if (!answer) {
        say("%s", unreadable);
        return;
    }
    SAaSysMbServerStats stats = {};
    memcpy(&stats, answer->data() + sizeof(SAaSysMbInfoHead),
           std::min(sizeof stats, answer->size() - sizeof(SAaSysMbInfoHead)));
    toHostOrder(stats);
    const u64 seconds = (u64(stats.upTimeHigh) << 32 | stats.upTimeLow) / 1000000;
    constexpr auto* line = "---------------------------------";
    say("%s", line);
    say("Message Broker server diagnostics");
    say("Time since start: %" PRIu64 "d %2.2u:%2.2u:%2.2u", seconds / 86400, u32(seconds / 3600 % 24),
        u32(seconds / 60 % 60), u32(seconds % 60));
    say("Messages received/destroyed: %u/%u", stats.received, stats.destroyed);
    say("Logs DBG: %u", stats.logDbg);
    say("     INF: %u", stats.logInf);
    say("     WRN: %u", stats.logWrn);
    say("     ERR: %u", stats.logErr);
    say("     VIP: %u", stats.logVip);
    printCounted("Unknown msgs: ", stats.unknown, stats.lastUnknown);
    printCounted("API messages: ", stats.apiMessages, stats.lastApiMessage);
    printCounted("API ERR msgs: ", stats.apiErrors, stats.lastApiError);
    printCounted("Invalid subs: ", stats.invalidSubs, stats.lastInvalidSubs);
    printCounted("Invalid pubs: ", stats.invalidPubs, stats.lastInvalidPubs);
    printCounted("Invalid node: ", stats.invalidNodes, stats.lastInvalidNode);
    printCounted("Invalid mode: ", stats.invalidModes, stats.lastInvalidMode);
    printCounted("Node removed: ", stats.nodesRemoved, stats.lastNodeRemoved);
    char text[64];
    snprintf(text, sizeof text, "Max processing=%7.7uus", stats.maxProcessingUs);
    printRecord(text, stats.maxProcessingMessage);
    say("%s", line);
    printEmptyLine();
}

const char* statusOf(const SAaSysMbNodeInfo& node, bool announced, bool checked, bool passed)
{
    const u32 handedOver = node.bufferedSubsBeforeCheck + node.bufferedPubsBeforeCheck +
                           node.bufferedSubsAfterCheck + node.bufferedPubsAfterCheck;
    if (handedOver == 0 && node.indicationCount >= 2)
        return "node not responding";
    if (handedOver == 0 && node.subscriptions + node.publications == 0)
        return "storage is empty";
    if (checked && !passed)
        return "sync verification NOK";
    if (announced && !checked)
        return "sync msg not received";
    return "OK";
}

void printNodesExtended()
{
    say.timestamp();
    u64 ticks = AaTicks64Get();
    const auto answer = askInformation(aaMbInfoNodes, sizeof(SAaSysMbNodesHead));
    const u64 took = AaSysTime64SinceGet(&ticks, EAaSysTimeScale_Microseconds);
    SAaSysMbNodesHead head = {};
    if (answer)
        head = aaLoad<SAaSysMbNodesHead>(answer->data());
    const bool isForeign = u16(head.nodeSize) == 0; // nodeSize is small, so only a swapped one has 0 here
    if (isForeign)
        aaTurn(head.nodes, head.nodeSize);
    if (!answer || head.nodeSize < sizeof(SAaSysMbNodeInfo) ||
        !aaFits(answer->size(), sizeof head, head.nodeSize, head.nodes)) {
        say("%s", unreadable);
        printEmptyLine();
        return;
    }
    const std::string line(103, '-');
    say("Message Broker server global list of nodes - extended information. Nodes=%u Size=%u "
        "Response=%" PRIu64 "us",
        head.nodes, head.nodeSize, took);
    say("%s", line.c_str());
    say("  No.   NODE CONNECTING       CONNECTED_AT_TIME SV VR VS  RST   SS/PS   SB/PB SBA/PBA RCV:EXP  NS "
        "EV_ID");
    for (u32 i = 0; i < head.nodes; ++i) {
        auto n = aaLoad<SAaSysMbNodeInfo>(answer->data() + sizeof head + size_t(i) * head.nodeSize);
        if (isForeign)
            aaTurn(n.flags, n.nodeId, n.connectingMs, n.year, n.second, n.indicationCount, n.millisecond,
                   n.subscriptions, n.publications, n.bufferedSubsBeforeCheck, n.bufferedPubsBeforeCheck,
                   n.bufferedSubsAfterCheck, n.bufferedPubsAfterCheck, n.reportedSent, n.reportedNotSent,
                   n.eventId);
        const bool announced = n.flags & 1, checked = n.flags & 2, passed = n.flags & 4;
        char time[48];
        snprintf(time, sizeof time, "%04u-%02u-%02u %02u:%02u:%02u.%03u", n.year, n.month, n.day, n.hour,
                 n.minute, n.second, n.millisecond);
        say("%4u. 0x%04X  %4u.%03us %s  %c  %c  %c  %03u %03u/%03u %03u/%03u %03u/%03u %03u:%03u %03u %05u "
            "%s",
            i + 1, n.nodeId, n.connectingMs / 1000, n.connectingMs % 1000, time, announced ? 'Y' : 'N',
            checked ? 'Y' : 'N', passed ? 'Y' : 'N', n.indicationCount, n.subscriptions, n.publications,
            n.bufferedSubsBeforeCheck, n.bufferedPubsBeforeCheck, n.bufferedSubsAfterCheck,
            n.bufferedPubsAfterCheck, n.bufferedSubsBeforeCheck + n.bufferedPubsBeforeCheck, n.reportedSent,
            n.reportedNotSent, n.eventId, statusOf(n, announced, checked, passed));
    }
    say("%s", line.c_str());
    printEmptyLine();
}

void toggleOutput()
{
    say.toggle();
    say("Printouts will be redirected to %s.", say.toLog() ? "SysLog" : "console");
}

i32 command(i32 argc, char** argv)
{
    constexpr struct {
        const char* name;
        void (*run)();
    } options[] = {{"-nl", printNodeList},     {"-nlx", printNodesExtended}, {"-sl", printServerRecords},
                   {"-ll", printLocalRecords}, {"-si", printStatistics},     {"-t", toggleOutput}};
    for (const auto& option : options)
        if (argc > 1 && strcmp(argv[1], option.name) == 0) {
            option.run();
            return 0;
        }
    printHelp(argv[0]);
    return argc < 2 || strcmp(argv[1], "-h") == 0 ? 0 : -1;
}

} // namespace

void AaSysMbAddShellCommands(void)
{
    AaShellAddCommand("mb", "QOX Message Broker info", command);
}
