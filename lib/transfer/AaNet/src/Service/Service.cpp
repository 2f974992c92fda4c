// The daemon's EU that changes accounts, and its start. It handles one request at a time.
#include "AaConfigTag.h"
#include "AaServiceEu.h"
#include "AaSysComImpostor.h"
#include "AaSysComOwnNode.h"
#include "AaTagNames.h"
#include "Handlers.h"
#include <atomic>

namespace AaNet {
namespace {

constexpr char euName[] = "AaNetService";

constinit std::atomic<bool> isSysComOnline{false};

static_assert(aaSysComAccountServiceCpid == AANET_SERVICE_CPID,
              "SysCom refuses forged messages by this CPID");

bool isFromOwnNode(const AaMessage& message)
{
    if (aaSysComIsOwnNode(AaSysComSicadGetNid(message.sender())))
        return true;
    print.wrn("%s: Refusing message 0x%04X from 0x%08X of another node", euName, message.id(),
              message.sender());
    return false;
}

struct Request {
    TAaSysComMsgId id, responseId;
    const char *name, *handler;
    u32 refusal; // the status if the request is too short or comes from another node
    const char* noPayload = "AaSysComMsgGetPayload() failed";
    const char* noReply = "AaSysComMsgCreateReply() failed";
};

template <class Req, class Resp>
AaServer::Row row(Request request, u32 (*handle)(Call<Req, Resp>&))
{
    return {request.id, 0, [=](AaMessage& message) {
                print.dbg("%s: [ENTRY] Handling %s", request.handler, request.name);
                ServerMessageHandler<Req, Resp> call(request.id, request.responseId);
                const bool isWhole = !call.initWithReqData(message.handle());
                if (!isWhole)
                    print.err("%s: %s", request.handler, request.noPayload);
                const bool isAdmitted = isWhole && isFromOwnNode(call.request());
                if (call.createResponse()) // without a response, the account must not change
                    return print.err("%s: %s", request.handler, request.noReply);
                call.getRespPayload()->status = isAdmitted ? handle(call) : request.refusal;
                wipe(call.request());
                call.sendResponse();
                print.dbg("%s: [EXIT] Handling %s", request.handler, request.name);
            }};
}

std::vector<AaServer::Row> requests()
{
#define ROW(name, handler, ...)                                                                              \
    row({name##_REQ_MSG, name##_RESP_MSG, #name "_REQ_MSG", #handler, __VA_ARGS__}, handler)
    return {
        ROW(AANET_FTP_CFG_ADDUSER, aaNetFtpCfgAddUserReqMsgHandle, EAaNetStatus_InvalidParameter),
        ROW(AANET_FTP_CFG_DELETEUSER, aaNetFtpCfgDeleteUserReqMsgHandle, EAaNetStatus_InvalidParameter),
        ROW(AANET_USER_CHANGE_PASSWD, aaNetUserChangePasswdReqMsgHandle, EAaNetStatus_InvalidParameter),
        ROW(AANET_USER_STORE_SSH_KEYS, aaNetUserStoreSshKeysReqMsgHandle, EAaNetStatus_Error,
            "Failed to get payload of AANET_USER_STORE_SSH_KEYS_REQ_MSG!",
            "Failed to create AANET_USER_STORE_SSH_KEYS_RESP_MSG!"),
        ROW(AANET_CHANGE_SSH_CLIENT_ALIVE_TIMER, aaNetChangeSshClientAliveTimerReqMsgHandle,
            EAaNetStatus_Error),
        ROW(AANET_CHANGE_SSH_SESSION_DELAY_TIMER, aaNetChangeSshSessionDelayTimerReqMsgHandle,
            EAaNetStatus_Error),
        ROW(AANET_SSH_SET_BANNER, aaNetSshSetBannerReqMsgHandle, EAaNetStatus_InvalidParameter,
            "AaSysComGetPayload of AANET_SSH_SET_BANNER_REQ_MSG failed",
            "AANET_SSH_SET_BANNER_RESP_MSG creation failed, rspMsg = GLO_NULL"),
        ROW(AANET_USER_CHANGE_PASSWD_HISTORY, aaNetUserChangePasswdHistoryReqMsgHandle, EAaNetStatus_Error),
        ROW(AANET_CHANGE_RESTRICTED_ROOT_STATE, aaNetChangeRestrictedRootStateReqMsgHandle, EAaNetRet_Error,
            "Failed to get payload of AANET_CHANGE_RESTRICTED_ROOT_STATE_REQ_MSG!",
            "Failed to create AANET_CHANGE_RESTRICTED_ROOT_STATE_RESP_MSG!"),
        ROW(AANET_USER_CHECK_DEFAULT_PASSWORD, aaNetUserCheckDefaultPasswordReqMsgHandle,
            EAaNetRet_InvalidParameter),
        ROW(AANET_SET_SHELL_TIMEOUT, aaNetShellSetTimeoutReqMsgHandle, EAaNetRet_InvalidParameter),
        ROW(AANET_USER_GET_PASSWORD_HASH, aaNetUserGetPasswordHashReqMsgHandle, EAaNetRet_InvalidParameter),
    };
#undef ROW
}

// Runs until the daemon ends. It ignores AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, because any process can send it,
// and the service would not start again.
void serve()
{
    AaServer table(print, euName, requests());
    table.onUnknown = [](AaMessage& message) {
        print.inf("%s: Ignoring unexpected message 0x%04X from 0x%08X", euName, message.id(),
                  message.sender());
    };
    AaServer loop([&](AaMessage& message) {
        print.dbg("%s: Received message 0x%04X from 0x%08X", euName, message.id(), message.sender());
        table.dispatch(message);
    });
    loop.run();
}

void sysComOnlineTagObserver(const char*, const void* value, u32 length)
{
    if (value && length == sizeof(u32) && aaLoad<u32>(value)) {
        isSysComOnline = true;
        isSysComOnline.notify_all();
    }
}

void waitForSysCom()
{
    print.dbg("%s: [ENTRY] Waiting for qox.service.aasyscom.online", __func__);
    if (AaConfigTagRegister(aaTagSysComOnline, sysComOnlineTagObserver) == EAaConfigRet_Ok)
        isSysComOnline.wait(false);
    print.dbg("%s: [EXIT] qox.service.aasyscom.online is set", __func__);
}

void AaNetService()
{
    print.dbg("%s: [ENTRY] AaNetService thread started", __func__);
    print.inf("%s: AaNetUserRegister success (%d)", __func__, AANET_SERVICE_CPID);
    serve();
    if (!AaSysComUserDeregister(AANET_SERVICE_CPID))
        print.err("%s: Error when deregistration from AaSysCom.", __func__);
    print.dbg("%s: [EXIT] AaNetService thread stopped", __func__);
}

constinit AaServiceEu serviceEu({euName, {AANET_SERVICE_CPID}, 1024, 12}, AaNetService);

} // namespace
} // namespace AaNet

u32 AaNetServiceCeInit(void)
{
    using namespace AaNet;
    print.dbg("%s: [ENTRY] Initializing AaNet service CE task", __func__);
    aaNetSshdConfigHardening();
    waitForSysCom();
    u32 error;
    const AaServiceEu::Start result = serviceEu.start(&error);
    if (result == AaServiceEu::Start::NoEu)
        return print.fail(EAaNetStatus_Error, "%s: Failed to start AaNetService thread! (returnValue = %d)",
                          __func__, error);
    if (result == AaServiceEu::Start::NoCpid) {
        print.err("%s: AaNetUserRegister failed (%d), can not continue", euName, AASYSCOM_CP_INVALID);
        return print.fail(EAaNetStatus_Error, "%s: Failed to initialize AaNet service CE task!", __func__);
    }
    print.dbg("%s: [EXIT] Finished initializing AaNet service CE task", __func__);
    return EAaNetStatus_Ok;
}
