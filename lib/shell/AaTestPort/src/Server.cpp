// The servers of this process. A server's handle is the address of its row.
#include "Server.h"
#include "AaFormat.h"
#include "AaSysComServer.h"

using namespace testPort;

namespace {
using ServerPtr = std::shared_ptr<Server>;
constexpr char step[] = "aaTestPortCreateTcpCommon";

std::mutex& mutex = *new std::mutex;
auto& rows = *new std::array<ServerPtr, mostServers>;

ServerPtr* rowOf(TAaTestPortInstance instance)
{
    const auto row = std::ranges::find_if(rows, [=](const ServerPtr& r) { return &r == instance; });
    return row == rows.end() ? nullptr : &*row;
}

// Returns NULL, and prints that, when the handle is invalid.
ServerPtr find(TAaTestPortInstance instance, const char* caller, std::string_view action)
{
    if (const ServerPtr* row = rowOf(instance)) {
        const AaMutexLock lock(mutex);
        if (*row)
            return *row;
    }
    if (!instance)
        serverPrint.err("%s(): Cannot %s AaTestPort, instance is null", caller, action.data());
    else if (rowOf(instance))
        serverPrint.err("%s(): Specified TestPort server instance (%p) not in use.", caller, instance);
    else if (action == "start")
        serverPrint.err("%s(): AaTestPort not started. Instance (%p) not found!", caller, instance);
    else if (action == "halt")
        serverPrint.err("%s(): Cannot halt AaTestPort, instance (%p) not found", caller, instance);
    else
        serverPrint.err("%s(): Cannot %s AaTestPort, instance(%p) not found", caller, action.data(),
                        instance);
    return nullptr;
}

ServerPtr* enter(const ServerPtr& server)
{
    const AaMutexLock lock(mutex);
    const auto row = std::ranges::find(rows, nullptr);
    return row == rows.end() ? nullptr : &(*row = server);
}

void leave(const Server& server, ServerPtr* row)
{
    if (server.nameIsReserved && !aaTestPortSendInstIndMsg(server.identity.instance))
        serverPrint.err("%s(): AaTPS :%s, 0x%X: Sending indication message to AaTestPort controller for "
                        "server deletion failed, result =%d",
                        "ServerDeamon", server.identity.instance.name, server.cpid, EAaTestPortRet_Error);
    const AaMutexLock lock(mutex);
    if (row)
        row->reset();
}

// Returns the phantom EU, one for the whole process, or 0 when it can't be created.
TAaProEuId phantom()
{
    static std::mutex& starting = *new std::mutex;
    static TAaProEuId euId = 0;
    const AaMutexLock lock(starting);
    if (!euId)
        euId = startEu("AaTP_ServerPhantom", phantomPriority, {.withQueue = true},
                       [] { AaServer([](AaMessage&) {}).run(); });
    return euId;
}

bool giveToPhantom(const Server& server, u32 cpid)
{
    const TAaSysComCpid registered =
        cpid && cpid == server.cpid ? AaSysComUserRegister(server.cpid, server.phantom) : 0;
    if (registered && registered == cpid)
        return true;
    serverPrint.wrn("%s(): Server Phantom registration failed for '%s' 0x%X!", step,
                    server.identity.instance.name, cpid);
    serverPrint.dbg("%s(): Creating TCP - ABORTED! (User requested cpid = 0x%X, registered cpid = 0x%X)",
                    step, cpid, registered);
    return false;
}

// Opens the port before AaTestPortCreateTcp returns, so that a failure is reported there.
bool bringUp(const ServerPtr& server, ServerPtr* row, u32 cpid)
{
    const char* name = server->identity.instance.name;
    serverPrint.dbg("%s(): Creating Testport server '%s' port=%d cpid=0x%X", step, name,
                    i32(server->identity.localPort), cpid);
    if (!AaSysComGetOwnNid())
        serverPrint.wrn("%s(): Trying to initialize too early, syscom own nid needs to be set!, aborting "
                        "AaTestPort server creation",
                        step);
    else if (!(server->phantom = phantom()))
        serverPrint.err("%s(): ServerPhantom creation failed!", step);
    else if (!server->changed || !server->listen())
        serverPrint.err("%s(): Opening the socket listener for AaTestPort server %s failed", step, name);
    else if (!giveToPhantom(*server, cpid))
        return false;
    else if (!(server->daemon =
                   startEu(aaFormat("AaTPS_%u", server->identity.localPort), daemonPriority, {}, [=] {
                       server->serve();
                       leave(*server, row);
                   })))
        serverPrint.err("%s(): AaTPS :%s, 0x%X: ServerDeamon process creation failed!", step, name, cpid);
    else
        return true;
    return false;
}

TAaTestPortInstance create(const char* name, u32 cpid, u32 port, u32 priorityRx, u32 priorityTx,
                           u32 bufferSize)
{
    serverPrint.dbg("%s(): cpid = %u, port = %u, priorityRx = %u, priorityTx = %u", step, cpid, port,
                    priorityRx, priorityTx);
    if (!name) {
        serverPrint.err("%s(): Null pointer instance for parameter namePtr!", step);
        return nullptr;
    }
    if (!isPort(port)) {
        serverPrint.err("%s(): Port value (%d) out of range (TCP)!", step, i32(port));
        return nullptr;
    }
    const auto server = std::make_shared<Server>();
    aaCopyText(server->identity.instance.name, name);
    server->nameIsReserved = !AaConfigRadGetValue(aaRadKey("AaTestPortServerLimitDisable"));
    if (server->nameIsReserved && !aaTestPortValidateInstanceRequest(server->identity)) {
        serverPrint.err("%s(): Instance request for AaTestPortServer %s cannot be completed", step, name);
        return nullptr;
    }
    server->identity.localPort = port;
    server->cpid = TAaSysComCpid(cpid);
    server->rxPriority = priorityRx;
    server->txPriority = priorityTx;
    server->bufferSize = bufferSize;
    ServerPtr* row = enter(server);
    if (!row)
        serverPrint.inf("%s(): Maximum Testport sever count %d in current EE already reached", step,
                        i32(mostServers));
    if (row && bringUp(server, row, cpid)) {
        serverPrint.dbg("%s(): TCP server '%s' located at memory address %p. ", step, name,
                        static_cast<void*>(row));
        return row;
    }
    leave(*server, row);
    return nullptr;
}

bool change(const ServerPtr& server, std::atomic<bool> Server::*flag, bool value)
{
    if (server) {
        (*server).*flag = value;
        server->changed.set();
    }
    return server != nullptr;
}
} // namespace

std::vector<InstanceView> testPort::viewServers()
{
    std::vector<InstanceView> views;
    const AaMutexLock lock(mutex);
    for (u32 i = 0; i < rows.size(); ++i)
        if (const ServerPtr& server = rows[i])
            views.push_back({i, server->identity, server->cpid, server->daemon, server->started,
                             server->connection.figures()});
    return views;
}

TAaTestPortInstance AaTestPortCreateTcp(const char* name, u32 cpid, u32 port, u32 priorityRx, u32 priorityTx)
{
    const TAaTestPortInstance instance = create(name, cpid, port, priorityRx, priorityTx, 0);
    if (instance)
        serverPrint.inf("%s(): Creating AaTestPort server '%s' successful (retVal = %p)", __func__, name,
                        instance);
    else
        serverPrint.err("%s(): Creating AaTestPort server failed", __func__);
    return instance;
}

TAaTestPortInstance AaTestPortCreateTcpLargeBuffer(const char* name, u32 cpid, u32 port, u32 priorityRx,
                                                   u32 priorityTx, u32 bufferSize)
{
    serverPrint.inf("%s(): Called", __func__);
    const TAaTestPortInstance instance = create(name, cpid, port, priorityRx, priorityTx, bufferSize);
    if (instance)
        serverPrint.inf("%s(): Creating AaTestPort server with large buffer successful (retVal = %p)",
                        __func__, instance);
    else
        serverPrint.err("%s(): Creating AaTestPort server with large buffer failed", __func__);
    return instance;
}

EAaTestPortRet AaTestPortStart(TAaTestPortInstance instance)
{
    if (!change(find(instance, __func__, "start"), &Server::started, true))
        return EAaTestPortRet_Error;
    serverPrint.inf("%s(): AaTestPort server started (%p)", __func__, instance);
    return EAaTestPortRet_Ok;
}

EAaTestPortRet AaTestPortHalt(TAaTestPortInstance instance)
{
    if (!change(find(instance, __func__, "halt"), &Server::started, false))
        return EAaTestPortRet_Error;
    serverPrint.inf("%s(): Halting TestPort server instance (%p).", __func__, instance);
    return EAaTestPortRet_Ok;
}

EAaTestPortRet AaTestPortDelete(TAaTestPortInstance instance)
{
    if (!change(find(instance, __func__, "delete"), &Server::deleted, true))
        return EAaTestPortRet_Error;
    serverPrint.dbg("%s(): Deleting TestPort server instance (%p)... ", __func__, instance);
    return EAaTestPortRet_Ok;
}

EAaTestPortRet AaTestPortStop(TAaTestPortInstance instance)
{
    if (!instance) {
        serverPrint.err("%s(): Cannot stop AaTestPort, instance is null", __func__);
        return EAaTestPortRet_Error;
    }
    if (AaTestPortDelete(instance) == EAaTestPortRet_Ok)
        serverPrint.inf("%s(): AaTestPort instance (%p) stopped!", __func__, instance);
    return EAaTestPortRet_Ok;
}

EAaTestPortRet AaTestPortParserSetup(TAaTestPortInstance instance, void* context, TAaTestPortParserRx receive,
                                     TAaTestPortParserTx transmit, TAaTestPortParserReset reset)
{
    if (!receive || !transmit || !reset)
        return EAaTestPortRet_InvalidParameter;
    const ServerPtr server = find(instance, __func__, "setup parser for");
    if (!server)
        return EAaTestPortRet_Error;
    if (!AaConfigRadGetValue(aaRadKey("AaTestPortServerEnableMorekParser"))) {
        serverPrint.inf("%s(): Only SysCom parser can be used", __func__);
        return EAaTestPortRet_Ok;
    }
    serverPrint.inf("%s(): Other than SysCom parser is used", __func__);
    const AaMutexLock lock(server->hooksMutex);
    server->hooks = {context, receive, transmit, reset};
    return EAaTestPortRet_Ok;
}

// Called with a connection's mutex held, so it must not take the table's mutex.
void* AaTestPortParserAllocTx(TAaTestPortInstance instance, u32 size)
{
    if (!instance)
        serverPrint.err("%s(): Cannot alloc Tx parser for AaTestPort, instance is null", __func__);
    return rowOf(instance) ? Connection::reserve(size) : nullptr;
}
