// The calls for ssh keys and the settings of logins.
#include "AaPro.h"
#include "Exchange.h"

using namespace AaNet;

namespace {

std::string callerName(const char* function, u32 severity, const char* complaint)
{
    char name[20] = "";
    if (!AaProEuGetName(AaProEuCurrent(), name, sizeof name))
        print(severity, "%s: %s", function, complaint);
    return name;
}

// Whether every line of the text is a comment. Any other line could be another key.
bool isComment(std::string_view text)
{
    for (size_t i = 0; i < text.size(); ++i)
        if ((i == 0 || (text[i - 1] == '\n' && text[i] != '\n')) && text[i] != '#')
            return false;
    return true;
}

EAaNetStatus checkKeys(const char* function, const char* username, u32 count, const SAaNetSshKey* keys)
{
    if (count && !keys)
        return print.fail(EAaNetStatus_InvalidParameter, "%s: keys parameter is NULL", function);
    if (const EAaNetStatus status = aaNetCheckUsername(username))
        return status;
    if (!userExists(function, username))
        return EAaNetStatus_InvalidUser;
    for (u32 i = 0; i < count; ++i) {
        if (!keys[i].key || !keys[i].description)
            print.err("%s: key or description for key %d was NULL", function, i);
        else if (!isComment(keys[i].description))
            print.err("%s: description for key %d does not begin with '#'", function, i);
        else
            continue;
        return EAaNetStatus_InvalidParameter;
    }
    return EAaNetStatus_Ok;
}

EAaNetStatus setTime(const char* function, const Exchange& exchange, const char* what, u32 value)
{
    const auto response = exchange.runWith(function, value);
    if (response) {
        const std::string caller = callerName(function, EAaSysLogSeverityLevel_Err, "Failed to get Eu Name");
        if (response->status)
            print.err("%s: Setting %s by euName=%s has failed, status=%d", function, what, caller.c_str(),
                      response->status);
        else
            print.vip("%s: Successful setting %s by euName=%s", function, what, caller.c_str());
    }
    print.dbg("%s: [EXIT] status = %d", function, statusOf(response));
    return statusOf(response);
}

EAaNetRet changeRestrictedRootAccessState(u32 state)
{
    static constexpr Exchange exchange{
        AANET_CHANGE_RESTRICTED_ROOT_STATE_REQ_MSG,
        AANET_CHANGE_RESTRICTED_ROOT_STATE_RESP_MSG,
        "Failed to initialize AaSysCom communication!",
        "Failed to create AANET_CHANGE_RESTRICTED_ROOT_STATE_REQ_MSG!",
        "Failed to receive AANET_CHANGE_RESTRICTED_ROOT_STATE_RESP_MSG!",
        "Failed to get the payload of AANET_CHANGE_RESTRICTED_ROOT_STATE_RESP_MSG!",
        "AANET_CHANGE_RESTRICTED_ROOT_STATE_REQ_MSG sent, waiting for response",
        "AANET_CHANGE_RESTRICTED_ROOT_STATE_RESP_MSG was received"};
    print.dbg("%s: Sending request message with requestedState = %d", __func__, state);
    const auto response = exchange.runWith(__func__, state);
    if (!response)
        return EAaNetRet_Error;
    print.inf("%s: AANET_CHANGE_RESTRICTED_ROOT_STATE_RESP_MSG received, status = %d", __func__,
              response->status);
    return EAaNetRet(response->status);
}

EAaNetRet restrictRoot(const char* function, u32 state)
{
    print.dbg("%s: [ENTRY]", function);
    const EAaNetRet result = changeRestrictedRootAccessState(state);
    if (result)
        print.err("%s: Failed to %s Restricted Root Access mode! (result = %d)", function,
                  state == EAaNetRestrictedRoot_Enable ? "enable" : "disable", result);
    print.dbg("%s: [EXIT] result = %d", function, result);
    return result;
}

} // namespace

EAaNetStatus AaNetUserStoreSshKeys(const char* username, u32 numberOfKeys, const SAaNetSshKey* keys)
{
    static constexpr Exchange exchange{AANET_USER_STORE_SSH_KEYS_REQ_MSG,
                                       AANET_USER_STORE_SSH_KEYS_RESP_MSG,
                                       "AaSysComComunicationInit failed",
                                       "failed to create AANET_USER_STORE_SSH_KEYS_REQ_MSG",
                                       "Failed to receive ANET_USER_STORE_SSH_KEYS_RESP_MSG",
                                       "Failed to get payload of ANET_USER_STORE_SSH_KEYS_RESP_MSG"};
    if (!username)
        username = maintenanceUser;
    print.dbg("%s: [ENTRY] username = <QOXMCU_40>%s</QOXMCU_40>, numberOfKeys = %d, keys = %p", __func__,
              username, numberOfKeys, static_cast<const void*>(keys));
    if (const EAaNetStatus status = checkKeys(__func__, username, numberOfKeys, keys))
        return status;
    print.inf("%s: Storing SSH keys for user <QOXMCU_40>%s</QOXMCU_40>", __func__, username);
    std::string text;
    for (const SAaNetSshKey& key : std::span(keys, numberOfKeys))
        text.append(key.description).append("\n").append(key.key).append("\n");
    print.inf("%s: Adding SSH keys to storage of user <QOXMCU_40>%s</QOXMCU_40>", __func__, username);
    const auto fill = [&](SAaNetUserStoreSshKeysReqMsg& request) {
        aaCopyText(request.username, username);
        request.numberOfKeys = numberOfKeys;
        text.copy(reinterpret_cast<char*>(&request) + offsetof(SAaNetUserStoreSshKeysReqMsg, keys),
                  text.size());
    };
    const auto response =
        exchange.run<SAaNetUserStoreSshKeysReqMsg>(__func__, fill, numberOfKeys ? text.size() + 1 : 0);
    if (response) {
        const std::string caller = callerName(__func__, EAaSysLogSeverityLevel_Inf, "Failed to get EU name");
        if (response->status)
            print.err("%s: Keys upload for user=<QOXMCU_40>%s</QOXMCU_40> by euName=%s failed, status=%d",
                      __func__, username, caller.c_str(), response->status);
        else
            print.vip("%s: Successful keys upload for user=<QOXMCU_40>%s</QOXMCU_40> by euName=%s", __func__,
                      username, caller.c_str());
    }
    print.dbg("%s: [EXIT] status = %d", __func__, statusOf(response));
    return statusOf(response);
}

EAaNetRet AaNetUserResetSshKeys(const char* username)
{
    static constexpr Exchange exchange{AANET_USER_STORE_SSH_KEYS_REQ_MSG,
                                       AANET_USER_STORE_SSH_KEYS_RESP_MSG,
                                       "Failed to initialize AaSysCom communication!",
                                       "Failed to create request message!",
                                       "Failed to receive response message!",
                                       "Failed to get the payload of AANET_USER_STORE_SSH_KEYS_RESP_MSG!",
                                       "Request message sent, waiting for response",
                                       "Response message received"};
    return reset(__func__, username, exchange, "SSH keys", "SSH keys",
                 &SAaNetUserStoreSshKeysReqMsg::numberOfKeys, "numberOfKeys", AANET_SSH_KEYS_RESET);
}

EAaNetStatus AaNetSshConfigureClientAliveTime(u32 clientAliveTime)
{
    static constexpr Exchange exchange =
        AANET_EXCHANGE(AANET_CHANGE_SSH_CLIENT_ALIVE_TIMER, "Failed", "AaSysComComunicationInit failed");
    print.dbg("%s: [ENTRY] clientAliveTime = %u", __func__, clientAliveTime);
    return setTime(__func__, exchange, "ClientAliveTime", clientAliveTime);
}

EAaNetStatus AaNetSshConfigureDelayTime(u32 sshSessionDelayTime)
{
    static constexpr Exchange exchange = AANET_EXCHANGE(
        AANET_CHANGE_SSH_SESSION_DELAY_TIMER, "failed",
        "Failed to initialize AaSysCom communication: AaSysComComunicationInit() returned GLO_FALSE");
    print.dbg("%s: [ENTRY] sshSessionDelayTime = %u", __func__, sshSessionDelayTime);
    return setTime(__func__, exchange, "Session Delay Time", sshSessionDelayTime);
}

EAaNetStatus AaNetSshSetBanner(const char* text)
{
    static constexpr Exchange exchange{AANET_SSH_SET_BANNER_REQ_MSG,
                                       AANET_SSH_SET_BANNER_RESP_MSG,
                                       "AaSysComComunicationInit failed",
                                       "failed to create AANET_SSH_SET_BANNER_REQ_MSG",
                                       "failed to receive AANET_SSH_SET_BANNER_RESP_MSG",
                                       "payload of AANET_SSH_SET_BANNER_RESP_MSG = GLO_NULL"};
    print.dbg("%s: [ENTRY]", __func__);
    if (!text)
        return print.fail(EAaNetStatus_InvalidParameter, "%s: text = GLO_NULL", __func__);
    if (const size_t length = strlen(text); length >= AANET_MAX_SSH_BANNER_TEXT_LENGTH)
        return print.fail(EAaNetStatus_InvalidParameter,
                          "%s: textLen=%d exceeded AANET_MAX_SSH_BANNER_TEXT_LENGTH = %d", __func__,
                          int(length), AANET_MAX_SSH_BANNER_TEXT_LENGTH);
    const EAaNetStatus status = statusOf(exchange.run<SAaNetSshSetBannerReqMsg>(
        __func__, [&](auto& request) { aaCopyText(request.text, text); }));
    print.inf("%s: %s, status = %d ", __func__, status ? "failed" : "success", status);
    print.dbg("%s: [EXIT] result = %d", __func__, status);
    return status;
}

EAaNetRet AaNetRestrictedRootAccessEnable(void)
{
    return restrictRoot(__func__, EAaNetRestrictedRoot_Enable);
}

EAaNetRet AaNetRestrictedRootAccessDisable(void)
{
    return restrictRoot(__func__, EAaNetRestrictedRoot_Disable);
}

EAaNetRet AaNetShellSetTimeout(u32 timeoutSeconds)
{
    constexpr u32 longest = 86400;
    if (timeoutSeconds > longest)
        return print.fail(EAaNetRet_InvalidParameter, "%s: Shell timeout value %u is out of range [0,%u]!",
                          __func__, timeoutSeconds, longest);
    ClientMessageHandler<SAaNetSetShellTimeoutReqMsg, SAaNetSetShellTimeoutRespMsg> client(
        AANET_SET_SHELL_TIMEOUT_REQ_MSG, AANET_SET_SHELL_TIMEOUT_RESP_MSG);
    if (client.createRequest(0))
        return EAaNetRet_Error;
    client.getReqPayload()->timeout = timeoutSeconds;
    if (client.sendRequest() || client.waitForResponse(patienceMicroseconds))
        return EAaNetRet_Error;
    return EAaNetRet(client.getRespPayload()->status);
}
