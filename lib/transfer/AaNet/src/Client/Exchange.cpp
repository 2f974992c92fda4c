#include "Exchange.h"
#include "AaSysComAsk.h"

namespace AaNet {

AaMessage Exchange::ask(const char* function, size_t requestSize, size_t responseSize,
                        const std::function<void(void*)>& fill) const
{
    const auto failed = [&](const char* why) {
        print.err("%s: %s", function, why);
        return AaMessage();
    };
    const AaAsker asker;
    if (!asker)
        return failed(noAddress);
    AaMessage request;
    if (requestSize <= UINT32_MAX)
        request = AaMessage::create(requestId, u32(requestSize), serviceAddress());
    if (!request.payload())
        return failed(noRequest);
    fill(request.payload());
    asker.send(std::move(request));
    if (sent)
        print.dbg("%s: %s", function, sent);
    AaMessage response = asker.await({responseId}, patienceMicroseconds);
    if (!response)
        return failed(noResponse);
    if (received)
        print.dbg("%s: %s", function, received);
    return response.size() < responseSize ? failed(shortResponse) : std::move(response);
}

} // namespace AaNet
