#include "TestPort.h"
#include <memory>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <vector>

namespace testPort {
TAaProEuId startEu(const std::string& name, TAaProEuPriority priority, EuKind kind,
                   std::function<void()> body)
{
    using Body = std::function<void()>;
    constexpr u32 stackSize = 2048;
    const TAaProEuEntryPoint entry = [](void* argument) -> u32 {
        const std::unique_ptr<Body> own(static_cast<Body*>(argument));
        (*own)();
        return 0;
    };
    EAaProEuSchedulingPolicy policy = EAaProEuSchedulingPolicy_Background;
    AaProEeGetDefaultSchedulingPolicy(&policy);
    Body* argument = new Body(std::move(body));
    TAaProEuId id = 0;
    u32 error;
    if (kind.withQueue && kind.joined)
        error = AaSysComEuCreateAndStartExternalJoin(&id, name.c_str(), entry, stackSize, policy, priority, 0,
                                                     argument, 0);
    else if (kind.withQueue)
        error = AaSysComEuCreateAndStart(&id, name.c_str(), entry, stackSize, priority, argument, 0);
    else if (kind.joined)
        error = AaProEuCreateAndStartExternalJoin(&id, name.c_str(), entry, stackSize, policy, priority, 0,
                                                  argument, 0);
    else
        error = AaProEuCreateAndStart(&id, name.c_str(), entry, stackSize, priority, argument, 0);
    if (!error)
        return id;
    delete argument;
    return 0;
}

int awaitAny(std::initializer_list<int> descriptors, int milliseconds)
{
    std::vector<pollfd> polled;
    for (const int descriptor : descriptors)
        polled.push_back({descriptor, POLLIN, 0});
    aaPoll(polled.data(), polled.size(), milliseconds);
    const auto ready = std::ranges::find_if(polled, [](const pollfd& p) { return p.revents != 0; });
    return ready == polled.end() ? -1 : int(ready - polled.begin());
}

bool setOption(int socket, int level, int option, int value)
{
    return setsockopt(socket, level, option, &value, sizeof value) == 0;
}

const char* keepAlive(int socket)
{
    constexpr int probes = 1, intervalSeconds = 2, idleSeconds = 60;
    return !setOption(socket, IPPROTO_TCP, TCP_KEEPCNT, probes)              ? "KEEPCNT"
           : !setOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, intervalSeconds) ? "KEEPINTVL"
           : !setOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, idleSeconds)      ? "KEEPIDLE"
           : !setOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1)                 ? "KEEPALIVE"
                                                                             : nullptr;
}
} // namespace testPort
