// The clients of this process. Their names identify them.
#include "Client.h"
#include "AaFormat.h"
#include "AaSysComServer.h"

using namespace testPort;

namespace {
using ClientPtr = std::shared_ptr<Client>;
constexpr char step[] = "aaTPC_CreateClient";

std::mutex& mutex = *new std::mutex;
auto& rows = *new std::array<ClientPtr, mostClients>;

ClientPtr find(const char* name)
{
    const AaMutexLock lock(mutex);
    for (const ClientPtr& client : rows)
        if (client && name && !strcmp(client->identity.instance.name, name))
            return client;
    return nullptr;
}

ClientPtr findFor(const char* action, const char* name, const char* caller)
{
    const ClientPtr client = find(name);
    if (!name)
        clientPrint.err("%s(): Cannot %s AaTestPort client, clientName = NULL", caller, action);
    else if (!client)
        clientPrint.err("%s(): Cannot %s AaTestPort client %s, client not found", caller, action, name);
    return client;
}

u32 flagOf(const char* name, std::atomic<bool> Client::*flag, const char* caller)
{
    if (const ClientPtr client = find(name))
        return (*client).*flag;
    clientPrint.err("%s(): AaTestPort client %s not found", caller, name ? name : "");
    return 0;
}

bool enter(const ClientPtr& client)
{
    const AaMutexLock lock(mutex);
    const auto row = std::ranges::find(rows, nullptr);
    return row != rows.end() && (*row = client);
}

void destroy(const ClientPtr& client)
{
    const char* name = client->identity.instance.name;
    if (!aaTestPortSendInstIndMsg(client->identity.instance))
        clientPrint.err("%s(): ClientDeamon: AaTPC : %s, 0x%X: Sending indication msg to controller for "
                        "deletion failed, result = %d",
                        "ClientDaemon", name, client->cpid.load(), EAaTestPortRet_Error);
    clientPrint.dbg("%s(): called for AaTPC : %s, 0x%X", "destroyClient", name, client->cpid.load());
    client->gone = true;
    if (const TAaSysComCpid cpid = client->cpid; cpid && AaSysComUserQueryEuid(cpid) == client->phantom)
        AaSysComUserDeregister(cpid);
    const AaMutexLock lock(mutex);
    std::ranges::replace(rows, client, nullptr);
}

// The phantom EU owns the CPID from the start, so that no messages pile up while the server can't be reached.
bool bringUp(const ClientPtr& client)
{
    const u32 port = client->identity.localPort;
    const auto swallow = [client] {
        constexpr u32 lookUs = 1'000'000;
        for (AaServer server([](AaMessage&) {}); !client->gone && server.serve(lookUs);) {
        }
        clientPrint.inf("%s(): ClientPhantom with Euid %d stopped working", "ClientPhantom",
                        i32(AaProEuCurrent()));
        clientPrint.dbg("%s(): ClientPhantom exiting", "ClientPhantom");
    };
    const auto serve = [client] {
        client->serve();
        destroy(client);
    };
    if (!(client->phantom =
              startEu(aaFormat("AaTPCPhantom_%u", port), phantomPriority, {.withQueue = true}, swallow)))
        clientPrint.err("%s(): AaTPC : %s, 0x%X : TestPort client phantom creation failed, ret = %d!", step,
                        client->identity.instance.name, 0, EAaProEuRetVal_Error);
    else if (!(client->cpid = AaSysComUserRegister(0, client->phantom)))
        clientPrint.err("%s(): Dynamic CPID registration failed for AaTestPort Client!", step);
    else if (!client->changed ||
             !(client->daemon = startEu(aaFormat("AaTPC_%u", port), daemonPriority, {}, serve)))
        clientPrint.err("%s(): TcpClientDaemon process create failed!, ret = %d", step, EAaProEuRetVal_Error);
    else
        return true;
    return false;
}

// Returns an empty string when the arguments are valid.
std::string complaint(const char* name, const u16* cpid, u32 ipVersion, u32 localPort, const char* localIp,
                      u32 remotePort, const char* remoteIp, u32 maxSegmentSize)
{
    constexpr int longestName = 31, longestIp = 48, leastSegment = 88;
    if (!name)
        return "Null pointer instance for parameter namePtr!";
    if (strlen(name) > longestName)
        return aaFormat("Requested client name length %zu is greater than max name length %d", strlen(name),
                        longestName);
    if (!cpid)
        return "cpid = GLO_NULL ";
    if (ipVersion != EAaTestPortIpVersion_4 && ipVersion != EAaTestPortIpVersion_6)
        return "Invalid ipVersion";
    for (const u32 port : {localPort, remotePort})
        if (!isPort(port))
            return aaFormat("Port value (%d) out of range (TCP)!", i32(port));
    if (!localIp || !remoteIp)
        return localIp ? "remoteIp = GLO_NULL" : "localIp = GLO_NULL";
    for (const auto& [which, ip] : {std::pair{"local", localIp}, {"remote", remoteIp}})
        if (strlen(ip) > longestIp)
            return aaFormat("%sIp string length %zu greater than max length %d", which, strlen(ip),
                            longestIp);
    if (maxSegmentSize && maxSegmentSize < leastSegment)
        return aaFormat("Input [%d] maxSegmentSize less than DEFAULT MIN [%d]", i32(maxSegmentSize),
                        leastSegment);
    return {};
}
} // namespace

std::vector<InstanceView> testPort::viewClients()
{
    std::vector<InstanceView> views;
    const AaMutexLock lock(mutex);
    for (u32 i = 0; i < rows.size(); ++i)
        if (const ClientPtr& client = rows[i])
            views.push_back({i, client->identity, client->cpid, client->daemon, client->started,
                             client->connection.figures()});
    return views;
}

void AaTestPortClientSockOptsInit(SAaTestPortClientSockOpts* options)
{
    if (options)
        *options = {};
    else
        clientPrint.err("%s(): Input parameter options = NULL", __func__);
}

EAaTestPortRet AaTestPortClientCreate(const char* name, u16* cpid, u32 ipVersion, u32 localPort,
                                      const char* localIp, u32 remotePort, const char* remoteIp,
                                      u32 statusReceiver, SAaTestPortClientSockOpts options)
{
    const std::string wrong =
        complaint(name, cpid, ipVersion, localPort, localIp, remotePort, remoteIp, options.tcpMaxSegSize);
    if (!wrong.empty()) {
        clientPrint.err("%s(): %s", __func__, wrong.c_str());
        return EAaTestPortRet_InvalidParameter;
    }
    clientPrint.inf("%s(): AaTestPort input params: namePtr = %s, ipVersion(v4=1, v6=2) = %d, localPort = "
                    "%d, localIp = <QOXMCU_65>%s</QOXMCU_65>, remotePort = %d, remoteIp = "
                    "<QOXMCU_65>%s</QOXMCU_65>, tcpMaxSegSize (0 means option not set by user) = %d",
                    __func__, name, i32(ipVersion), i32(localPort), localIp, i32(remotePort), remoteIp,
                    i32(options.tcpMaxSegSize));
    const auto client = std::make_shared<Client>();
    client->identity = {{{}, EAaTestPortInstanceType_Client}, localPort, {}, remotePort, {}};
    aaCopyText(client->identity.instance.name, name);
    aaCopyText(client->identity.localIp, localIp);
    aaCopyText(client->identity.remoteIp, remoteIp);
    client->ipVersion = ipVersion;
    client->maxSegmentSize = options.tcpMaxSegSize;
    client->statusReceiver = statusReceiver;
    if (!aaTestPortValidateInstanceRequest(client->identity))
        return EAaTestPortRet_Rejected;
    if (!enter(client)) {
        clientPrint.err("%s(): Maximal number (%d) of AaTestPort clients reached", step, i32(mostClients));
        destroy(client);
        return EAaTestPortRet_Rejected;
    }
    if (!bringUp(client)) {
        destroy(client);
        return EAaTestPortRet_Error;
    }
    *cpid = client->cpid;
    clientPrint.inf("%s(): TCP client created successfully, located at memory address %p. ", step,
                    static_cast<void*>(client.get()));
    return EAaTestPortRet_Ok;
}

EAaTestPortRet AaTestPortCreateTraceTcpClientExt(const char* name, u16* cpid, u32 ipVersion, u32 localPort,
                                                 const char* localIp, u32 remotePort, const char* remoteIp,
                                                 u32 statusReceiver)
{
    return AaTestPortClientCreate(name, cpid, ipVersion, localPort, localIp, remotePort, remoteIp,
                                  statusReceiver, {});
}

EAaTestPortRet AaTestPortStartTraceTcpClientExt(const char* name)
{
    const ClientPtr client = findFor("start", name, __func__);
    if (!client)
        return EAaTestPortRet_Error;
    client->reportPending = true; // first: otherwise a daemon that connects now would report twice
    client->started = true;
    client->changed.set();
    clientPrint.inf("%s(): Started AaTestPort client %s", __func__, name);
    return EAaTestPortRet_Ok;
}

EAaTestPortRet AaTestPortHaltTraceTcpClientExt(const char* name)
{
    const ClientPtr client = findFor("halt", name, __func__);
    if (!client)
        return EAaTestPortRet_Error;
    client->started = false;
    clientPrint.inf("%s(): Test port client(%p) halted", __func__, static_cast<void*>(client.get()));
    return EAaTestPortRet_Ok;
}

EAaTestPortRet AaTestPortDeleteTraceTcpClientExt(const char* name)
{
    const ClientPtr client = findFor("delete", name, __func__);
    if (!client)
        return EAaTestPortRet_Error;
    clientPrint.inf("%s(): Deleting AaTestport client %s", __func__, name);
    client->deleted = true;
    client->changed.set();
    clientPrint.dbg("%s(): Test port client(%p) destroyed!", __func__, static_cast<void*>(client.get()));
    return EAaTestPortRet_Ok;
}

u32 aaTestPortIsClientUsedExt(const char* name)
{
    return find(name) != nullptr;
}

u32 aaTestPortIsClientActiveExt(const char* name)
{
    return flagOf(name, &Client::started, __func__);
}

u32 aaTestPortIsClientDeletedExt(const char* name)
{
    return flagOf(name, &Client::deleted, __func__);
}
