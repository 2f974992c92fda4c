// The commands "tpserver" and "tpclient".
#include "AaFormat.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "Instances.h"

using namespace testPort;

namespace {
constexpr char note[] = "NOTE: Min value > Max value represents dummy values- indicates no data transfer";

std::string columns(const Extremes& extremes)
{
    using Long = unsigned long long;
    return aaFormat("%-11u|%-11u|%-16llu|%-16llu", extremes.leastBytes, extremes.mostBytes,
                    Long(extremes.leastTime), Long(extremes.mostTime));
}

void serverStatus(const AaShellLines& line)
{
    const auto servers = viewServers();
    line("TESTPORT SERVERS");
    line("|index|CPID  |EUID  |used|active|port no |OutBuf(B) |lostmsgs|name                            |");
    for (const InstanceView& s : servers)
        line("|%-5d|%-6x|%-6x|%-4s|%-6s|%-8d|%-10d|%-8d|%-32s|", i32(s.row), s.cpid, s.daemon, "YES",
             s.started ? "YES" : "NO", i32(s.identity.localPort), i32(s.figures.bufferSize),
             i32(s.figures.lostMessages), s.identity.instance.name);
    line("Total TestPort server instances running = %d\n", int(servers.size()));
}

void serverStatistics(const AaShellLines& line)
{
    const auto servers = viewServers();
    line("TESTPORT SERVER STATS");
    line("|Name                            |CPID  |Min sent(B)|Max sent(B)|Min sendTime(ns)|Max "
         "sendTime(ns)|Min recd(B)|Max recd(B)|Min recvTime(ns)|Max recvTime(ns)|");
    for (const InstanceView& s : servers)
        line("|%-32s|%-6x|%s|%s|", s.identity.instance.name, s.cpid, columns(s.figures.sent).c_str(),
             columns(s.figures.received).c_str());
    line("Total TestPort server instances running = %d", int(servers.size()));
    line(note);
}

void clientStatus(const AaShellLines& line)
{
    const auto clients = viewClients();
    line("TESTPORT CLIENTS");
    line("|index|CPID  |EUID  |Used|lport  |local IP                                      |rport  |remote IP "
         "                                    |lostmsgs|name                            |");
    for (const InstanceView& c : clients)
        line("|%-5d|%-6x|%-6x|YES "
             "|%-7d|<QOXMCU_65>%-46s</QOXMCU_65>|%-7d|<QOXMCU_65>%-46s</QOXMCU_65>|%-8d|%-32s|",
             i32(c.row), c.cpid, c.daemon, i32(c.identity.localPort), c.identity.localIp,
             i32(c.identity.remotePort), c.identity.remoteIp, i32(c.figures.lostMessages),
             c.identity.instance.name);
    line("Total TestPort client instances running = %d\n", int(clients.size()));
}

void clientStatistics(const AaShellLines& line)
{
    const auto clients = viewClients();
    line("TESTPORT CLIENTS STATS");
    line("|Name                            |CPID  |Min sent(B)|Max sent(B)|Min sendTime(ns)|Max "
         "sendTime(ns)|");
    for (const InstanceView& c : clients)
        line("|%-32s|%-6x|%s|", c.identity.instance.name, c.cpid, columns(c.figures.sent).c_str());
    line("Total TestPort client instances running = %d", int(clients.size()));
    line(note);
}

struct Kind {
    const char *word, *title;
    AaFeaturePrint print;
    void (*status)(const AaShellLines&);
    void (*statistics)(const AaShellLines&);
};
constexpr Kind servers{"server", "QOX TestPort Server Shell Commands", serverPrint, serverStatus,
                       serverStatistics};
constexpr Kind clients{"client", "QOX TestPort Client Shell Commands", clientPrint, clientStatus,
                       clientStatistics};

void printHelp(const Kind& kind, const char* command)
{
    aaShellUsage(command, kind.title, {"    %s [option]... ", ""});
    aaShellPage(kind.word, {"    -c           Print detailed info for TestPort %ss to shell",
                            "    -l           Print detailed info for TestPort %ss to syslog",
                            "    -d           Print statistics for TestPort %ss", ""});
}

i32 run(const Kind& kind, i32 argc, char** argv)
{
    AaOptions options(argc, argv, ":cld");
    if (argc < 2 || options.wantHelp()) {
        if (const int option = options.next(); option == '?')
            AaShellLines(kind.print)("Unknown option (%d)", option);
        printHelp(kind, argv[0]);
        return -1;
    }
    for (int option; (option = options.next()) != -1;) {
        const AaShellLines line(kind.print, option == 'l');
        if (option == 'c' || option == 'l') {
            kind.status(line);
        } else if (statisticsAreOn()) {
            kind.statistics(line);
        } else {
            line("AaTestPort Statistics not enabled, cannot print %s statistics", kind.word);
        }
    }
    return 0;
}
} // namespace

void AaTestPortServerAddShellCommands(void)
{
    AaShellAddCommand("tpserver", "QOX TestPort server status",
                      [](i32 argc, char** argv) { return run(servers, argc, argv); });
}

void AaTestPortClientAddShellCommands(void)
{
    AaShellAddCommand("tpclient", "QOX TestPorst client status",
                      [](i32 argc, char** argv) { return run(clients, argc, argv); });
}
