// The EU that runs FTP sessions for other nodes, one request at a time.
//
// The proxy runs while its CPID is registered. The observer of its tag must not wait. So it gives the CPID to
// a new EU, or takes it away. An EU that has lost the CPID finishes its earlier requests and ends.
#include "AaClock.h"
#include "AaForeignWords.h"
#include "AaServiceShutdown.h"
#include "AaSysComServer.h"
#include "Protocol.h"
#include <array>

namespace ftp {
namespace {

constexpr char euName[] = "AaFileFtpClientProxy";

// Held while a request is served, because an ending EU and a new one may overlap. The tag observer never
// takes it.
std::mutex serving;
AaStopOrder stopOrder;

// The sessions of other nodes, by their ids in the daemon's session table. Other nodes can't use the daemon's
// own sessions.
//
// A client that dies does not close its session, and the proxy is not notified. So if no id is free, a new
// session replaces the one that has been silent longest. Its client may still live. Therefore, each new
// session of an id gets another number, and the old client can't use it.
class ClientSessions {
public:
    // Returns the number by which the client knows the session.
    u32 add(u32 id, u32 timeout)
    {
        entries_[id].isOpen = true;
        entries_[id].patience = (timeout + u64(1)) * aaSecond; // as long as the client waits for an answer
        touch(id);
        return numberOf(id);
    }
    std::optional<u32> find(u32 number) const
    {
        const u32 id = number % SessionTable::size;
        return entries_[id].isOpen && numberOf(id) == number ? std::optional(id) : std::nullopt;
    }
    void touch(u32 id) { entries_[id].lastUse = aaNow(); }
    void remove(u32 id) { entries_[id].isOpen = false; }
    bool removeAbandoned();

private:
    struct Entry {
        bool isOpen = false;
        u8 timesLost = 0; // wraps around, because the numbers must fit into 16 bits
        u64 lastUse = 0, patience = 0;
    };
    u32 numberOf(u32 id) const { return id + SessionTable::size * entries_[id].timesLost; }

    std::array<Entry, SessionTable::size> entries_;
} clients;

bool ClientSessions::removeAbandoned()
{
    static constexpr u32 silentWaits = 5;
    const u64 now = aaNow();
    Entry* oldest = nullptr;
    for (Entry& entry : entries_)
        if (entry.isOpen && now - entry.lastUse > silentWaits * entry.patience &&
            (!oldest || entry.lastUse < oldest->lastUse))
            oldest = &entry;
    if (!oldest)
        return false;
    const u32 id = u32(oldest - entries_.data());
    print.wrn("%s(): sessionId=%d: silent for %u s, its place is needed", euName, int(numberOf(id)),
              u32((now - oldest->lastUse) / aaSecond));
    remove(id);
    ++oldest->timesLost;
    AaFileFtpClientClose(id);
    return true;
}

template <size_t size>
const char* ended(char (&field)[size])
{
    field[size - 1] = '\0';
    return field;
}

Result aaFileFtpClient_OpenSessionHndl(OpenRequest& request, Response& response)
{
    u32 id = 0;
    Result result;
    do {
        result = AaFileFtpClientOpenWithPort(&id, ended(request.server), request.port, ended(request.user),
                                             ended(request.password), request.transferMode);
    } while (result == EAaFileFtpClientRet_MaxNumOfFtpSessions && clients.removeAbandoned());
    if (result)
        return print.fail(result, "%s(): AaFileFtpClientOpenWithPort() failed, respPayload->status=%d",
                          __func__, result);
    print.inf("%s(): sessionId=%d: remote FTP client session opened successfully: "
              "server=<QOXMCU_65>%s</QOXMCU_65>, port=%u, user=<QOXMCU_40>%s</QOXMCU_40>, mode=%d",
              __func__, int(id), request.server, request.port, request.user, int(request.transferMode));
    if (const std::shared_ptr session = SessionTable::find(__func__, id))
        response.timeout = session->timeout();
    response.sessionId = clients.add(id, response.timeout);
    return result;
}

Result aaFileFtpClient_CloseSessionHndl(SessionRequest& request, Response&)
{
    clients.remove(request.sessionId);
    return AaFileFtpClientClose(request.sessionId);
}

bool climbs(const char* function, const char* path)
{
    const bool climbs = aaTransferLeavesVolume(path);
    if (climbs)
        print.err("%s(): path \"%s\" leaves its volume!", function, path);
    return climbs;
}

Result aaFileFtpClient_PutHndl(PutRequest& request, Response&)
{
    const char *source = ended(request.paths.source), *destination = ended(request.paths.destination);
    return climbs(__func__, source)
               ? EAaFileFtpClientRet_InvalidPath
               : AaFileFtpClientPut(request.sessionId, source, destination, request.transferType);
}

Result aaFileFtpClient_GetHndl(GetRequest& request, Response&)
{
    const char *source = ended(request.paths.source), *destination = ended(request.paths.destination);
    return climbs(__func__, destination)
               ? EAaFileFtpClientRet_InvalidPath
               : AaFileFtpClientGet(request.sessionId, source, destination, request.failIfExists,
                                    request.attributes, request.transferType);
}

Result aaFileFtpClient_SetOptsHndl(OptionRequest& request, Response&)
{
    return AaFileFtpClientSetOpts(request.sessionId, request.option, &request.values);
}

Result aaFileFtpClient_SetCurrentDirHndl(DirectoryRequest& request, Response&)
{
    return AaFileFtpClientSetCurrentDirectory(request.sessionId, ended(request.directoryName));
}

Result aaFileFtpClient_GetLastErrorHndl(SessionRequest& request, Response& response)
{
    return AaFileFtpClientGetLastFtpError(request.sessionId, &response.lastError);
}

TAaSysComSicad ownAddress()
{
    return AaSysComSicadGet(AAFILE_FTP_CLIENT_PROXY_CPID, AaSysComGetOwnNid());
}

void answer(const AaMessage& request, const Response& response)
{
    print.dbg("%s() [EXIT]: sessionId=%d: status=%d", euName, int(response.sessionId), response.status);
    if (!AaMessage::with(AAFILE_FTP_REMOTE_CLIENT_RESP, response, request.sender()).send(ownAddress()))
        print.err("%s(): cannot create the response for 0x%08X!", euName, request.sender());
}

template <class Request>
AaServer::Row row(TAaSysComMsgId id, Result (*handle)(Request&, Response&))
{
    return {id, sizeof(Request), [handle](AaMessage& message) {
                const std::lock_guard lock(serving);
                auto request = message.as<Request>();
                std::apply([&](auto&... number) { aaTurnNumbers(message, number...); }, request.numbers());
                Response response{};
                if constexpr (requires { request.sessionId; }) {
                    response.sessionId = request.sessionId;
                    if (const std::optional id = clients.find(request.sessionId)) {
                        request.sessionId = *id;
                        response.status = handle(request, response);
                        clients.touch(*id);
                    } else {
                        print.err("%s(): cannot find sessionId=%d!", euName, int(request.sessionId));
                        response.status = EAaFileFtpClientRet_InvalidSession;
                    }
                } else {
                    response.status = handle(request, response);
                }
                explicit_bzero(&request, sizeof request);
                answer(message, response);
            }};
}

void refuseUnexpected(const AaMessage& message)
{
    print.wrn("%s(): unexpected message received msgId=%d.", euName, message.id());
}

u32 AaFileFtpClientProxy(void*)
{
    AaTransferFile::servesPeers = true;
    bool isOver = false;
    const auto shutDown = [&](AaMessage& message) {
        if (!stopOrder.take())
            return refuseUnexpected(message);
        print.inf("%s(): Exiting; Received AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG", euName);
        isOver = true;
    };
    AaServer server(print, euName,
                    {
                        row(AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ, aaFileFtpClient_OpenSessionHndl),
                        row(AAFILE_FTP_REMOTE_CLIENT_CLOSE_REQ, aaFileFtpClient_CloseSessionHndl),
                        row(AAFILE_FTP_REMOTE_CLIENT_PUT_REQ, aaFileFtpClient_PutHndl),
                        row(AAFILE_FTP_REMOTE_CLIENT_GET_REQ, aaFileFtpClient_GetHndl),
                        row(AAFILE_FTP_REMOTE_CLIENT_SET_OPT_REQ, aaFileFtpClient_SetOptsHndl),
                        row(AAFILE_FTP_REMOTE_CLIENT_SET_CURRENT_DIR_REQ, aaFileFtpClient_SetCurrentDirHndl),
                        row(AAFILE_FTP_REMOTE_CLIENT_GET_LAST_ERROR_REQ, aaFileFtpClient_GetLastErrorHndl),
                        {AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, shutDown},
                    });
    server.onUnknown = refuseUnexpected;
    server.onShort = [](AaMessage& message) {
        print.err("%s(): message %d from 0x%08X is too short!", euName, message.id(), message.sender());
        answer(message, {.status = EAaFileFtpClientRet_InvalidPointer});
    };
    while (!isOver && server.serve(AASYSCOM_WAIT_FOREVER)) {
    }
    AaSysComEuCpidsCleanup();
    return 0;
}

void aaFileFtpClientStartFtpClientProxy()
{
    static constexpr u32 stackSize = 2048;
    static constexpr TAaProEuPriority priority = 12;
    if (AaSysComUserQueryEuid(AAFILE_FTP_CLIENT_PROXY_CPID))
        return print.inf("%s() %s is already running", __func__, euName);
    TAaProEuId eu;
    if (const u32 result =
            AaSysComEuCreateAndStart(&eu, euName, AaFileFtpClientProxy, stackSize, priority, nullptr, 0))
        return print.err("%s() AaSysComEuCreateAndStart for %s failed, ret = %d", __func__, euName,
                         int(result));
    const TAaSysComCpid cpid = AaSysComUserRegister(AAFILE_FTP_CLIENT_PROXY_CPID, eu);
    if (!cpid)
        print.err("%s(): AaSysComUserRegister failed for AAFILE_FTP_CLIENT_PROXY_CPID=%d, got cpid=%d",
                  euName, AAFILE_FTP_CLIENT_PROXY_CPID, cpid);
    print.inf("%s() thread %s started successfully, AaFileFtpProxyClientData.isRunnig = %s", __func__, euName,
              cpid ? "TRUE" : "FALSE");
}

void aaFileFtpClientStopFtpClientProxy()
{
    if (!AaSysComUserQueryEuid(AAFILE_FTP_CLIENT_PROXY_CPID))
        return print.inf("%s() %s not started yet", __func__, euName);
    const TAaSysComSicad proxy = AaSysComSicadGet(AAFILE_FTP_CLIENT_PROXY_CPID, AASYSCOM_NODE_LOCAL);
    stopOrder.give();
    if (!AaMessage::create(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, proxy).send(proxy))
        return print.err("%s(): cannot create the shutdown request!", __func__);
    if (AaSysComUserQueryEuid(AAFILE_FTP_CLIENT_PROXY_CPID))
        AaSysComUserDeregister(AAFILE_FTP_CLIENT_PROXY_CPID);
}

void aaFileFtpClientProxyConfigTagListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || length != sizeof(u32)) {
        print.err("%s(): Invalid parameter detected (name=%p value=%p length=%d)", __func__, name, value,
                  int(length));
    } else if (aaLoad<u32>(value)) {
        print.inf("%s(): Starting AaFileFtpClientProxy.", __func__);
        aaFileFtpClientStartFtpClientProxy();
    } else {
        print.inf("%s(): Shutting down AaFileFtpClientProxy.", __func__);
        aaFileFtpClientStopFtpClientProxy();
    }
}

} // namespace
} // namespace ftp

u32 AaFileFtpClientProxyCeInit(void)
{
    using namespace ftp;
    const u32 result = AaConfigTagRegister("qox.service.aafile.ftp.client.proxy.enable",
                                           aaFileFtpClientProxyConfigTagListener);
    if (result)
        print.err(
            "%s():AaConfigTagRegister failed for AAFILE_FTP_REMOTE_CLIENT_PROXY_ENABLE failed, ret = %u",
            __func__, result);
    else
        print.dbg("%s():AaFileFtpClientProxyCeInit [EXIT] : succeeded", __func__);
    return result;
}
