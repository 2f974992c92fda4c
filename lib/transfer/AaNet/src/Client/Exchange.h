// The exchange of the calls that tell its failures in their own words.
#pragma once
#include "MessageHandler.h"
#include <functional>

namespace AaNet {

struct Exchange {
    TAaSysComMsgId requestId, responseId;
    // Printed behind the caller's name.
    const char *noAddress, *noRequest, *noResponse, *shortResponse;
    const char *sent = nullptr, *received = nullptr; // as debug prints

    // fill writes into the zeroed request itself, so that a password lies nowhere else.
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

template <class Resp>
EAaNetStatus statusOf(const std::optional<Resp>& response)
{
    return response ? EAaNetStatus(response->status) : EAaNetStatus_Error;
}

// What is wrong with a text that must be given; NULL when it is.
inline const char* lackOf(const char* text)
{
    return !text ? "a NULL pointer" : !*text ? "an empty string" : nullptr;
}

} // namespace AaNet
