// The calls for the passwords of the built-in accounts.
#include "AaMem.h"
#include "Exchange.h"

using namespace AaNet;

namespace {

constexpr int shortestPassword = 8;
constexpr u32 longestHistory = 400;

EAaNetStatus checkIfParamsSet(const char* username, const char* newPassword)
{
    if (const EAaNetStatus status = aaNetCheckUsername(username))
        return status;
    if (!aaNetIsUserAuthTokenChangeSupported(username))
        return print.fail(EAaNetStatus_InvalidUser,
                          "%s: password change for user <QOXMCU_40>%s</QOXMCU_40> is not supported!",
                          __func__, username);
    if (!userExists(__func__, username))
        return EAaNetStatus_InvalidUser;
    if (const char* lack = lackOf(newPassword))
        print.err("%s: newPassword is %s!", __func__, lack);
    else if (const size_t length = strlen(newPassword); length < shortestPassword || length > longestPassword)
        print.err("%s: newPassword length is not in range [%d..%d] characters!", __func__, shortestPassword,
                  longestPassword);
    else
        return EAaNetStatus_Ok;
    return EAaNetStatus_InvalidParameter;
}

EAaNetStatus checkChange(const char* function, const char* username, const char* oldPassword,
                         const char* newPassword)
{
    if (const EAaNetStatus status = checkIfParamsSet(username, newPassword))
        return print.fail(status, "%s: Parameter check failed! (status = %d)", function, status);
    return aaNetTranslatePEXO(AaPEXO_password_validateNewPassword(username, oldPassword, newPassword));
}

void handOverExplanation(const SAaNetUserChangePasswdRespMsg& response, char** msgError)
{
    const u32 size = u32(aaTextLength(response.verbose_error, sizeof response.verbose_error)) + 1;
    auto* const copy = static_cast<char*>(AaMemMalloc(size));
    if (!copy)
        return print.err("%s: AaMemMalloc() couldn't allocate %d bytes", "changePassword", size);
    aaCopyText(copy, size, response.verbose_error);
    *msgError = copy;
}

EAaNetStatus changePassword(const char* username, const char* oldPassword, const char* newPassword,
                            char** msgError)
{
    static constexpr Exchange exchange =
        AANET_EXCHANGE(AANET_USER_CHANGE_PASSWD, "failed", "AaSysComComunicationInit failed");
    print.dbg("%s: IN for user <QOXMCU_40>%s</QOXMCU_40>", __func__, username);
    const auto response = exchange.run<SAaNetUserChangePasswdReqMsg, SAaNetUserChangePasswdRespMsg>(
        __func__, [&](auto& request) {
            request.type = EAaNetPasswdType_Change;
            request.verbose = msgError != nullptr;
            aaCopyText(request.username, username);
            aaCopyText(request.oldPassword, oldPassword ? oldPassword : "");
            aaCopyText(request.newPassword, newPassword);
        });
    if (response && response->status) {
        print.err("%s: <QOXMCU_40>%s</QOXMCU_40> password change failed", __func__, username);
        if (msgError && *response->verbose_error)
            handOverExplanation(*response, msgError);
    } else if (response) {
        print.vip("%s: Successful password change for username=<QOXMCU_40>%s</QOXMCU_40>", __func__,
                  username);
    }
    return statusOf(response);
}

// Asks the service about a user. Returns false if there is no answer.
template <class Req, class Resp>
bool askAbout(const char* username, ClientMessageHandler<Req, Resp>& client)
{
    if (client.createRequest(0))
        return false;
    aaCopyText(client.getReqPayload()->username, username);
    return !client.sendRequest() && !client.waitForResponse(patienceMicroseconds);
}

} // namespace

EAaNetStatus AaNetUserChangePassword(const char* username, const char* oldPassword, const char* newPassword)
{
    print.dbg("%s: IN for user <QOXMCU_40>%s</QOXMCU_40>", __func__, username ? username : "null");
    const EAaNetStatus status = checkChange(__func__, username, oldPassword, newPassword);
    return status ? status : changePassword(username, oldPassword, newPassword, nullptr);
}

EAaNetStatus AaNetUserChangePasswordVerbose(const char* username, const char* oldPassword,
                                            const char* newPassword, char** msgError)
{
    print.dbg("%s: IN user <QOXMCU_40>%s</QOXMCU_40>", __func__, username ? username : "null");
    if (const EAaNetStatus status = checkChange(__func__, username, oldPassword, newPassword))
        return status;
    if (!msgError)
        return print.fail(EAaNetStatus_InvalidParameter, "%s: msgError = GLO_NULL", __func__);
    return changePassword(username, oldPassword, newPassword, msgError);
}

EAaNetRet AaNetUserResetPassword(const char* username)
{
    static constexpr Exchange exchange{AANET_USER_CHANGE_PASSWD_REQ_MSG,
                                       AANET_USER_CHANGE_PASSWD_RESP_MSG,
                                       "Failed to initialize AaSysCom communication!",
                                       "Failed to create AANET_USER_CHANGE_PASSWD_REQ_MSG!",
                                       "Failed to receive AANET_USER_CHANGE_PASSWD_RESP_MSG!",
                                       "Failed to get the payload of AANET_USER_CHANGE_PASSWD_RESP_MSG!",
                                       "Request message sent, waiting for response",
                                       "Response message received"};
    return reset(__func__, username, exchange, "Password", "the password",
                 &SAaNetUserChangePasswdReqMsg::type, "type", EAaNetPasswdType_Reset);
}

EAaNetStatus AaNetUserChangePasswordHistory(u32 historyLen)
{
    static constexpr Exchange exchange =
        AANET_EXCHANGE(AANET_USER_CHANGE_PASSWD_HISTORY, "failed", "AaSysComComunicationInit failed");
    print.dbg("%s: [ENTRY] historyLen = %u", __func__, historyLen);
    if (historyLen > longestHistory)
        print.inf("%s: setting hisortyLen to %d", __func__, longestHistory);
    const EAaNetStatus status = statusOf(exchange.runWith(__func__, std::min(historyLen, longestHistory)));
    print.inf("%s: status = %d", __func__, status);
    print.dbg("%s: [EXIT] status = %d", __func__, status);
    return status;
}

EAaNetRet AaNetUserCheckDefaultPassword(const char* username, u32* isPasswordDefault)
{
    if (!username || !isPasswordDefault)
        return print.fail(EAaNetRet_InvalidParameter, "%s: %s is NULL pointer!", __func__,
                          username ? "isPasswordDefault" : "username");
    if (!aaNetIsUserAuthTokenChangeSupported(username))
        return print.fail(EAaNetRet_InvalidUser, "%s: username \"%s\" is not supported!", __func__, username);
    ClientMessageHandler<SAaNetCheckDefaultPasswordReqMsg, SAaNetCheckDefaultPasswordRespMsg> client(
        AANET_USER_CHECK_DEFAULT_PASSWORD_REQ_MSG, AANET_USER_CHECK_DEFAULT_PASSWORD_RESP_MSG);
    if (!askAbout(username, client))
        return EAaNetRet_Error;
    const auto& response = *client.getRespPayload();
    if (response.status == EAaNetRet_Ok)
        *isPasswordDefault = response.isPasswordDefault;
    return EAaNetRet(response.status);
}

EAaNetRet AaNetUserGetPasswordHash(const char* username, char* hash)
{
    if (!username || !hash)
        return print.fail(EAaNetRet_InvalidParameter, "%s: %s argument is a NULL pointer!", __func__,
                          username ? "hash" : "username");
    if (strcmp(username, serviceUser) != 0)
        return print.fail(
            EAaNetRet_InvalidUser,
            "%s: Password hash retrieval for user <QOXMCU_40>\"%s\"</QOXMCU_40> is not supported!", __func__,
            username);
    ClientMessageHandler<SAaNetUserGetPasswordHashReqMsg, SAaNetUserGetPasswordHashRespMsg> client(
        AANET_USER_GET_PASSWORD_HASH_REQ_MSG, AANET_USER_GET_PASSWORD_HASH_RESP_MSG);
    if (!askAbout(username, client))
        return EAaNetRet_Error;
    const auto& response = *client.getRespPayload();
    if (response.status == EAaNetRet_Ok)
        aaCopyText(hash, AANET_PASSWORD_HASH_SIZE, response.hash);
    print.dbg("%s: [EXIT] status = %d", __func__, response.status);
    return EAaNetRet(response.status);
}
