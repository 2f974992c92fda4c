// The shell commands that show SysCom's node-wide tables.
#include "AaOptions.h"
#include "AaFormat.h"
#include "AaShell.h"
#include "AaShm.h"
#include "AaSysComInternal.h"
#include "AaSysComRoutes.h"
#include "AaSysComStart.h"
#include "Print.h"
#include "ShellOutput.h"
#include <algorithm>
#include <string_view>
#include <vector>

namespace {
constexpr AaFeaturePrint linkPrint{aaRadKey("AaSysComLink")};

// A command that prints a table to the shell or to the system log.
struct TableCommand {
    AaFeaturePrint log;
    const char* title;
    const char* action; // the help text of the options that print
    void (*print)(const AaShellLines& output);
};

i32 help(const TableCommand& table, const char* command, i32 result)
{
    aaShellUsage(
        command, aaFormat("QOX AaSysCom %s shell command", table.title).c_str(),
        {"    %s [operation]", "", "    operations:", "      -t    Toggle between print to shell or SysLog"});
    aaShellLine("      -r    %s", table.action);
    aaShellLine("      -c    %s to the shell", table.action);
    aaShellLine("      -s    %s to the system log", table.action);
    aaShellPage(command, {"", "Examples:", "    %s -t", "    %s -r", "    %s -c", "    %s -s", ""});
    return result;
}

void printTable(const TableCommand& table, bool toLog)
{
    const AaShellLines output(table.log, toLog);
    if (toLog)
        aaShellLine("Printed to the system log.");
    output.timestamp();
    table.print(output);
}

template <const TableCommand& table>
i32 run(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "-h";
    if (option == "-h")
        return help(table, argv[0], 0);
    if (option == "-t")
        aaShellToggle(shellPrintsToLog);
    else if (option == "-r" || option == "-c" || option == "-s")
        printTable(table, option == "-r" ? shellPrintsToLog.load() : option == "-s");
    else
        return help(table, argv[0], -1);
    return 0;
}

u32 countOf(auto SAaSysComInfo::*count)
{
    const SAaSysComInfo* info = aaSysComInfo();
    return info ? u32(info->*count) : 0;
}

void printLinks(const AaShellLines& output)
{
    std::vector<SAaSysComLinkRecord> links;
    AaSysComApplyToAllLinks(
        [](const SAaSysComLinkRecord* link, void* all) {
            static_cast<decltype(links)*>(all)->push_back(*link);
            return 0u;
        },
        &links);
    std::sort(links.begin(), links.end(), [](auto& a, auto& b) { return a.linkId < b.linkId; });
    if (output.toLog())
        output("Printing SysCom Links:");
    output("Number of Links: %d", i32(countOf(&SAaSysComInfo::links)));
    if (!output.toLog()) {
        output("LinkId   CpId    HeaderArea   TrailerArea   MaxPduSize");
        output("------   ----    ----------   -----------   ----------");
    }
    for (const SAaSysComLinkRecord& link : links)
        if (output.toLog())
            output("LinkId:0x%x cpId:0x%x headerArea:0x%x trailerArea:0x%x maxPduSize:0x%x", link.linkId,
                   link.cpid, link.headerArea, link.trailerArea, link.maxPduSize);
        else
            output("0x%x    0x%x   0x%x          0x%x           0x%x", link.linkId, link.cpid,
                   link.headerArea, link.trailerArea, link.maxPduSize);
}

// Prints a record with SysCom's function for its text.
template <auto format, class Record>
auto printRecord(const Record* record, void* context)
{
    const AaShellLines& output = *static_cast<const AaShellLines*>(context);
    char text[256] = "";
    format(text, sizeof text, record, output.toLog());
    output("%s", text);
    return decltype(AaSysComApplyToAllHops(nullptr, nullptr))(0);
}

void printHops(const AaShellLines& output)
{
    if (output.toLog())
        output("Printing SysCom Hops:");
    output("Number of Hops: %d", i32(countOf(&SAaSysComInfo::hops)));
    if (!output.toLog()) {
        output("HopId   Destination   Metric   LinkId");
        output("-----   -----------   ------   ------");
    }
    AaSysComApplyToAllHops(printRecord<printHop, SAaSysComHop>, const_cast<AaShellLines*>(&output));
}

void printBinds(const AaShellLines& output)
{
    if (output.toLog())
        output("Printing SysCom Binds:");
    output("Number of Binds: %d", i32(countOf(&SAaSysComInfo::binds)));
    if (!output.toLog()) {
        output("BindId  Destination  LinkId");
        output("------  -----------  ------");
    }
    AaSysComApplyToAllBinds(printRecord<printBind, SAaSysComBindRecord>, const_cast<AaShellLines*>(&output));
}

// clang-format off
constexpr auto dropCodes = {
    "",
    "MajorErrorCode of Appl and System:",
    "    0 unread when its thread ended, 1 taken as the order to end (0x0c0a is that order: no loss),",
    "    2 looping, 3 invalid node, 4 invalid CPID, 5 SysCom not started, 6 no sender, 7 malformed,",
    "    8 no hop, 9 no link, 10 nobody has the CPID, 16 not sent by its link (minor: errno),",
    "    17 message pool down to its reserve",
    "of Gateway: 14 not sent in time, 15 not routed (minor: EAaSysComGwStatus)",
    "of Udpcp: 11 not delivered",
    "of Large Gw: 4 or 6 wrong sender, 7 malformed, 11 peer or receiver takes no large messages,",
    "    12 refused by the peer, 13 no answer in time"};
// clang-format on

void printDrops(const AaShellLines& output)
{
    const i32 count = i32(AaSysComMsgDropHistoryGetSize());
    if (output.toLog()) {
        output("Printing SysCom Drop History:");
        output("Number of Drops: %d", count);
    } else {
        output("Number of history elements: %d", count);
        output("        Timestamp            MsgId     Sender      Target    Size    CpId   ErrorType "
               "MajorErrorCode MinorErrorCode");
        output("---------------------------  ------  ----------  ----------  -----  ------  --------- "
               "-------------- --------------");
    }
    AaSysComMsgDropHistoryPrintAll(
        [](const SAaSysComMsgDropHistoryElement* record, void* context) {
            return i32(printRecord<AaSysComMsgDropHistoryHistoryElementAsString>(record, context));
        },
        const_cast<AaShellLines*>(&output));
    if (count && !output.toLog())
        aaShellPage(nullptr, dropCodes);
}

void printReroutings(const AaShellLines& output)
{
    auto* reroutings = static_cast<SAaSysComLargeMsgReroutingInfo*>(
        OpenAndMapShmObj(aaSysComReroutingObject, aaSysComReroutingObjectSize));
    if (!reroutings) {
        print.err("%s(): %s shared memory open failed.", "PrintLargeMessageRerouting",
                  aaSysComReroutingObject);
        return;
    }
    if (!output.toLog()) {
        output("DESTINATION SICAD   TARGET NID");
        output("-----------------   ----------");
    }
    if (reroutings->receiver)
        print.inf("Printing Large Message rerouting:");
    for (u32 i = 0; i < aaSysComMaxReroutings && reroutings[i].receiver; ++i)
        output(output.toLog() ? "Destination:0x%X   TargetNid:0x%X" : "0x%-15X   0x%04X",
               reroutings[i].receiver, reroutings[i].nid);
    UnmapShmObj(reroutings, aaSysComReroutingObjectSize);
}

constexpr TableCommand linkTable{linkPrint, "Link", "Print SysCom Link list", printLinks};
constexpr TableCommand hopTable{hopPrint, "Hop", "PrintSysCom Hop list", printHops};
constexpr TableCommand bindTable{print, "Bind", "PrintSysCom Bind list", printBinds};
constexpr TableCommand dropTable{print, "Drop History", "PrintSysCom Drop History list", printDrops};
constexpr TableCommand reroutingTable{print, "LargeMsgGW", "Print LargeMsgGW re-routing", printReroutings};

void printCpids(bool toLog)
{
    const AaShellLines output(print, toLog);
    if (toLog) {
        aaShellLine("Printed QOX used Cpids to the to system log.");
    } else {
        output("CPID    euID     eeName          euName");
        output("------  -------  --------------  ------");
    }
    const u32 end = countOf(&SAaSysComInfo::maxCpids);
    u32 used = 0;
    for (u32 cpid = 0; cpid < end; ++cpid) {
        const u32 euId = aaSysComCpidOwner(cpid);
        if (!euId)
            continue;
        char euName[AAPRO_EU_NAME_LENGTH] = "", eeName[AAPRO_EE_NAME_LENGTH] = "";
        AaProEuGetName(euId, euName, sizeof euName);
        AaProEeGetName(euId, eeName, sizeof eeName);
        output(toLog ? "CPID = 0x%04X, euID = 0x%X, eeName = %s, euName = %s"
                     : "0x%04X  0x%-5X  %-14s  %-20s",
               cpid, euId, eeName, euName);
        ++used;
    }
    if (!toLog)
        output("------  -------  --------------  ------");
    output("Total CPIDs used = %u", used);
}

i32 cpidCommand(i32 argc, char** argv)
{
    AaOptions options(argc, argv, "cs");
    if (argc < 2 || options.wantHelp()) {
        aaShellUsage(argv[0], "QOX AaSysCom Shell Cpid Command",
                     {"    %s [option]... ", "", "    -c    Prints QOX used Cpids to the shell",
                      "    -s    Prints QOX used Cpids to the system log", ""});
        return -1;
    }
    for (int option; (option = options.next()) != -1;)
        printCpids(option == 's');
    return 0;
}

i32 statisticsHelp(const char* command)
{
    aaShellUsage(command, "QOX message send statistics Info Command",
                 {"    %s [option]...", " ", "    -c    Prints output to the shell.",
                  "    -j    Prints JSON output to the shell.", "    -s    Prints output to the system log.",
                  "    -r    Resets message statistics.", ""});
    return -1;
}

i32 statisticsCommand(i32 argc, char** argv)
{
    static constexpr std::string_view letters = "cjsr"; // each letter's place is its bit
    constexpr u32 prints = 7;
    u32 flags = 0;
    AaOptions options(argc, argv, letters.data());
    if (argc < 2 || options.wantHelp())
        return statisticsHelp(argv[0]);
    for (int option; (option = options.next()) != -1;)
        flags |= 1u << letters.find(char(option));
    if (__builtin_popcount(flags & prints) > 1)
        return statisticsHelp(argv[0]);
    aaSysComMsgStatsPrint(flags);
    return 0;
}
} // namespace

u32 AaSysComAddShellCommands(u32 isCe)
{
    AaShellAddCommand("cpid", "QOX Cpid info", cpidCommand);
    AaShellAddCommand("largemsggw", "QOX AaSysCom LargeMsgGW info", run<reroutingTable>);
    AaShellAddCommand("link", "QOX AaSysCom Link info", run<linkTable>);
    AaShellAddCommand("hop", "QOX AaSysCom Hop info", run<hopTable>);
    AaShellAddCommand("syscom", "QOX AaSysCom performance tests", AaSysComPerfShellCommand);
    AaShellAddCommand("dropped", "QOX AaSysCom Drop History", run<dropTable>);
    const i32 result =
        AaShellAddCommand("msgstats", "QOX AaSysCom Message Send Statistics", statisticsCommand);
    return u32(isCe ? AaShellAddCommand("bind", "QOX AaSysCom Bind info", run<bindTable>) : result);
}
