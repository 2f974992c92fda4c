// A session in the proxy of another node. Each operation is one request.
#include "AaForeignWords.h"
#include "AaSysComAsk.h"
#include "Protocol.h"
#include <deque>

namespace ftp {
namespace {

// The function's name in prints, the request's id, and its name after "AAFILE_FTP_REMOTE_CLIENT_".
struct Kind {
    const char* function;
    TAaSysComMsgId id;
    const char* name;
};

class RemoteSession final : public Session {
public:
    RemoteSession(u32 id, TAaSysComNid node)
        : Session(id), proxy_(AaSysComSicadGet(AAFILE_FTP_CLIENT_PROXY_CPID, node))
    {
    }

    Result open(const Login& login) override;
    Result close() override
    {
        return call({"aaFileFtpClient_CloseSessionReq", AAFILE_FTP_REMOTE_CLIENT_CLOSE_REQ, "CLOSE_REQ"},
                    SessionRequest{remoteId_});
    }
    Result setDirectory(const char* directory) override
    {
        DirectoryRequest request{remoteId_};
        aaCopyText(request.directoryName, directory);
        return call({"aaFileFtpClient_SetCurrentDirReq", AAFILE_FTP_REMOTE_CLIENT_SET_CURRENT_DIR_REQ,
                     "SET_CURRENT_DIR_REQ"},
                    request);
    }
    Result setOption(u32 option, const SAaFileFtpClientOptValues& values) override;
    Result put(const char* source, const char* destination, u32 type) override
    {
        return transfer({"aaFileFtpClient_PutReq", AAFILE_FTP_REMOTE_CLIENT_PUT_REQ, "PUT_REQ"},
                        PutRequest{remoteId_, {}, type}, source, destination);
    }
    Result get(const char* source, const char* destination, u32 failIfExists, u32 attributes,
               u32 type) override
    {
        return transfer({"aaFileFtpClient_GetReq", AAFILE_FTP_REMOTE_CLIENT_GET_REQ, "GET_REQ"},
                        GetRequest{remoteId_, {}, failIfExists, attributes, type}, source, destination);
    }
    Result lastError(i32& error) override
    {
        const Result result = call({"aaFileFtpClient_GetLastErrorReq",
                                    AAFILE_FTP_REMOTE_CLIENT_GET_LAST_ERROR_REQ, "GET_LAST_ERROR_REQ"},
                                   SessionRequest{remoteId_});
        if (!result)
            error = response_.lastError;
        return result;
    }
    EAaFileFtpClientSessionType type() const override { return EAaFileFtpClientSessionType_Remote; }

private:
    template <class Request>
    Result call(Kind kind, const Request& request)
    {
        print.dbg("%s() [ENTRY]: sessionId=%d", kind.function, id_);
        const Result result = exchange(kind, AaMessage::with(kind.id, request, proxy_));
        print.dbg("%s() [EXIT]: rc = %d", kind.function, result);
        return result;
    }
    template <class Request>
    Result transfer(Kind kind, Request request, const char* source, const char* destination)
    {
        if (request.transferType > EAaFileFtpClientTransferType_Ascii)
            return print.fail(EAaFileFtpClientRet_UndefinedError, "%s, unsupported transferType =%d",
                              kind.function, int(request.transferType));
        if (std::strlen(source) >= pathSize ||
            std::strlen(destination) >= pathSize) { // a cut path would name another file
            return print.fail(EAaFileFtpClientRet_AddressTooLong,
                              "%s(): sessionId=%d: file path exceeds internal buffer length (%u)!",
                              kind.function, id_, pathSize);
        }
        aaCopyText(request.paths.source, source);
        aaCopyText(request.paths.destination, destination);
        return call(kind, request);
    }
    Result exchange(Kind kind, AaMessage request);
    Result judge(Kind kind, const AaMessage& answer);

    const TAaSysComSicad proxy_;
    u32 remoteId_ = 0;
    Response response_{}; // the last one
    // A response does not say which request it answers. These addresses have waited in vain, so a late
    // response may still arrive there.
    std::deque<TAaSysComSicad> abandoned_;
};

Result RemoteSession::exchange(Kind kind, AaMessage request)
{
    static constexpr size_t mostAbandoned = 8;
    static constexpr u64 microsecondsPerSecond = 1'000'000;
    const AaAsker asker;
    if (!asker)
        return print.fail(EAaFileFtpClientRet_UndefinedError, "%s: AaSysComComunicationInit failed",
                          kind.function);
    const bool isAbandoned = std::ranges::find(abandoned_, asker.address()) != abandoned_.end();
    // While asker holds this address, the next asker gets another one.
    const Result fromAnother = isAbandoned ? exchange(kind, std::move(request)) : EAaFileFtpClientRet_Ok;
    while (asker.await({AAFILE_FTP_REMOTE_CLIENT_RESP}, 0)) { // drops late responses
    }
    if (isAbandoned)
        return fromAnother;

    if (!asker.send(std::move(request)))
        return print.fail(EAaFileFtpClientRet_UndefinedError,
                          "%s() AAFILE_FTP_REMOTE_CLIENT_%s creation failed", kind.function, kind.name);
    const u64 seconds = u64(timeout_) + 1;
    if (const AaMessage answer =
            asker.await({AAFILE_FTP_REMOTE_CLIENT_RESP},
                        u32(std::min<u64>(seconds * microsecondsPerSecond, AASYSCOM_WAIT_FOREVER - 1))))
        return judge(kind, answer);
    print.err("%s(): %d not received in waitMsgTimeoutInSec = %d", "aaFileFtpClient_waitForRespMsg",
              AAFILE_FTP_REMOTE_CLIENT_RESP, int(seconds));
    abandoned_.push_back(asker.address());
    if (abandoned_.size() > mostAbandoned)
        abandoned_.pop_front();
    return EAaFileFtpClientRet_Timeout;
}

bool isStatus(i32 number)
{
    return number <= 0 && number >= EAaFileFtpClientRet_UndefinedError;
}

Result RemoteSession::judge(Kind kind, const AaMessage& answer)
{
    response_ = answer.as<Response>();
    aaTurnNumbers(answer, response_.sessionId, response_.timeout, response_.lastError);
    if (const i32 turned = i32(aaSwap(u32(response_.status)));
        isStatus(turned) && !isStatus(response_.status))
        response_.status = turned;
    if (answer.size() < sizeof response_ || !isStatus(response_.status))
        return print.fail(EAaFileFtpClientRet_UndefinedError, "%s(): malformed response from 0x%08X",
                          kind.function, answer.sender());
    if (response_.status || kind.id == AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ || response_.sessionId == remoteId_)
        return Result(response_.status);
    return print.fail(EAaFileFtpClientRet_InvalidSession,
                      "%s() cs->remoteSessionId = %d != respPayload->sessionId = %d", kind.function,
                      int(remoteId_), int(response_.sessionId));
}

Result RemoteSession::open(const Login& login)
{
    static constexpr Kind kind{"aaFileFtpClient_OpenSessionReq", AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ,
                               "OPEN_REQ"};
    if (!login.password)
        return print.fail(EAaFileFtpClientRet_InvalidPointer,
                          "%s() invalid parameter(s), server=%p, user=%p, password=%p", kind.function,
                          login.server, login.user, login.password);
    OpenRequest request{login.port, login.mode};
    aaCopyText(request.server, login.server);
    aaCopyText(request.user, login.user);
    aaCopyText(request.password, login.password);
    const Result result = call(kind, request);
    explicit_bzero(&request, sizeof request);
    if (!result) {
        remoteId_ = response_.sessionId;
        timeout_ = response_.timeout;
    }
    return result;
}

Result RemoteSession::setOption(u32 option, const SAaFileFtpClientOptValues& values)
{
    static constexpr Kind kind{"aaFileFtpClient_SetOptsReq", AAFILE_FTP_REMOTE_CLIENT_SET_OPT_REQ,
                               "SET_OPT_REQ"};
    if (option > EAaFileFtpClientOption_SourceIP)
        return print.fail(EAaFileFtpClientRet_UnsupportedOption, "%s() not supported options = %d ",
                          kind.function, int(option));
    OptionRequest request{remoteId_, option};
    aaCopyText(request.values.sourceIP, values.sourceIP);
    return call(kind, request);
}

} // namespace

std::shared_ptr<Session> makeRemoteSession(u32 id, TAaSysComNid node)
{
    return std::make_shared<RemoteSession>(id, node);
}

} // namespace ftp
