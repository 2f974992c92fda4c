// How often a message is tried again while its receiver has no room: 100 times, 10 ms apart. A node that
// stayed full for so long may hang, and who sends it more must not hang with it: until it takes a message
// again, its messages get one try each, without waiting.
#pragma once
#include "AaRTOSAccounts.h"
#include "Sockets/SocketExceptions.h"
#include <cerrno>
#include <chrono>
#include <optional>
#include <sys/socket.h>
#include <thread>

namespace AaSysComLink {

class Retries {
public:
    static constexpr u32 most = 100;

    struct Result {
        std::optional<SocketSendException> failure;
        u32 left = most; // of the retries
        bool isLate() const { return !failure && left < most; }
    };

    // send(flags) is one try; mayRetry(isFirst) is asked before each further one.
    template <class Send, class MayRetry>
    static Result run(u16 nid, Send&& send, MayRetry&& mayRetry)
    {
        using Clock = std::chrono::steady_clock;
        constexpr std::chrono::milliseconds apart{10};
        AaRtos::Account& node = AaRtos::accountOf(nid);
        const bool isStuck = !node.takes && !node.tookWithin(most * aaMillisecond);
        auto next = Clock::now() + apart; // a try may wait that long itself
        for (u32 left = isStuck ? 0 : most;;) {
            try {
                send(isStuck ? MSG_DONTWAIT : 0);
                if (!node.takes)
                    node.take();
                return {{}, isStuck ? most : left};
            } catch (const SocketSendException& e) {
                if (e.error == EINTR && Clock::now() < next) // a signal, as of the profiler, ends no try
                    continue;
                if (e.error != ENOBUFS && e.error != EINTR)
                    return {e, left};
                if (!left)
                    node.giveUp();
                if (!left || !mayRetry(left == most))
                    return {e, left};
            }
            std::this_thread::sleep_until(next);
            next = Clock::now() + apart;
            --left;
        }
    }
};

} // namespace AaSysComLink
