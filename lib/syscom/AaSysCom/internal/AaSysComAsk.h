// Asking a service and waiting for its answer, from any thread. The thread's other messages stay in its
// queue. A late answer to a question that was given up, in whatever process, hardly comes in place of this
// one's. That to a process that was killed meanwhile could: where that matters, compare what the answer
// repeats of the request.
//
//     const AaMessage answer = aaAsk(AaMessage::with(EXAMPLE_REQ_MSG, request, service), patienceUs);
//     if (answer.size() < sizeof(SExampleResp)) ... none, or a short one
#pragma once
#include "AaMessage.h"
#include "AaSysComOwnAddress.h"
#include <initializer_list>

// An address for one conversation, which may have several turns.
class AaAsker {
public:
    AaAsker() = default;
    ~AaAsker()
    {
        if (hasGivenUp_)
            own_.expectLateAnswer();
    }
    AaAsker(const AaAsker&) = delete;
    AaAsker& operator=(const AaAsker&) = delete;
    explicit operator bool() const { return bool(own_); } // false: no address was to be had
    TAaSysComSicad address() const { return own_.sicad(); }

    bool send(AaMessage request) const { return own_ && request.send(address()); }
    // The next message to this address that has one of the ids; empty when the time is up. An EU that ends
    // itself (AaSysComEuEnableCleanup) finds the shutdown message in its queue afterwards, unless it names
    // that id here; any other ends inside, as in every receive call.
    AaMessage await(std::initializer_list<TAaSysComMsgId> ids, u32 microseconds) const;
    // One turn. The answer has the request's id plus one, unless another is named.
    AaMessage ask(AaMessage request, u32 microseconds, TAaSysComMsgId answerId = 0) const;

private:
    AaSysComOwnAddress own_;
    mutable bool hasGivenUp_ = false; // an answer
};

inline AaMessage aaAsk(AaMessage request, u32 microseconds, TAaSysComMsgId answerId = 0)
{
    return AaAsker().ask(std::move(request), microseconds, answerId);
}

// The receive call below them: nothing but these ids comes out of it.
constexpr size_t aaSysComMostAnswerIds = 14;
void* aaSysComReceiveOnly(u32 timeout, std::span<const TAaSysComMsgId> ids);
