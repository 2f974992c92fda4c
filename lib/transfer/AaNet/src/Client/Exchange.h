// One request and its response. Each call has its own texts for failures.
#pragma once
#include "MessageHandler.h"
#include <functional>

namespace AaNet {

struct Exchange {
    TAaSysComMsgId requestId, responseId;
    // The texts of failures, printed after the caller's name.
    const char *noAddress, *noRequest, *noResponse, *shortResponse;
    const char *sent = nullptr, *received = nullptr; // debug prints

    // fill writes directly into the message, which is zeroed before, so that there is no other copy of a
    // password.
    template <class Req, class Resp = SAaNetStatusRespMsg, class Fill>
    std::optional<Resp> run(const char* function, Fill fill, size_t extraSize = 0) const
    {
        const AaMessage response = ask(function, sizeof(Req) + extraSize, sizeof(Resp),
                                       [&](void* payload) { fill(*static_cast<Req*>(payload)); });
        return response ? std::optional(response.as<Resp>()) : std::nullopt;
    }
    std::optional<SAaNetStatusRespMsg> runWith(const char* function, u32 value) const
    {
        return run<u32>(function, [&](u32& request) { request = value; });
    }

    AaMessage ask(const char* function, size_t requestSize, size_t responseSize,
                  const std::function<void(void*)>& fill) const;
};

// An exchange whose texts begin with failed, either "failed" or "Failed", and contain the names of its
// messages.
#define AANET_EXCHANGE(name, failed, noAddress)                                                              \
    {                                                                                                        \
        name##_REQ_MSG, name##_RESP_MSG, noAddress, failed " to create " #name "_REQ_MSG",                   \
            failed " to receive " #name "_RESP_MSG", failed " to get payload of " #name "_RESP_MSG"          \
    }

template <class Resp>
EAaNetStatus statusOf(const std::optional<Resp>& response)
{
    return response ? EAaNetStatus(response->status) : EAaNetStatus_Error;
}

// Returns what is wrong with a required text, or NULL if it is not missing.
inline const char* lackOf(const char* text)
{
    return !text ? "a NULL pointer" : !*text ? "an empty string" : nullptr;
}

// Resets the password or the keys of a built-in account. The request's field contains the order.
template <class Req>
EAaNetRet reset(const char* function, const char* username, const Exchange& exchange, const char* action,
                const char* thing, u32 Req::*field, const char* fieldName, u32 order)
{
    if (const char* lack = lackOf(username))
        return print.fail(EAaNetRet_InvalidParameter, "%s: username is %s!", function, lack);
    if (!aaNetIsUserAuthTokenChangeSupported(username))
        return print.fail(EAaNetRet_InvalidUser,
                          "%s: %s reset is not supported for user <QOXMCU_40>%s</QOXMCU_40>!", function,
                          action, username);
    print.dbg("%s: [ENTRY] username = <QOXMCU_40>%s</QOXMCU_40>", function, username);
    print.dbg("%s: Sending request message with %s = %d, username = <QOXMCU_40>%s</QOXMCU_40>", function,
              fieldName, order, username);
    const auto response = exchange.run<Req>(function, [&](auto& request) {
        request.*field = order;
        aaCopyText(request.username, username);
    });
    if (response)
        print.inf("%s: Response message received, status = %d", function, response->status);
    const EAaNetRet result = aaNetTranslateStatus(statusOf(response));
    if (result)
        print.err("%s: Failed to reset %s of user <QOXMCU_40>%s</QOXMCU_40>! (result = %d)", function, thing,
                  username, result);
    print.dbg("%s: [EXIT] result = %d", function, result);
    return result;
}

} // namespace AaNet
