// Sends a request to a service and waits for the answer, in any thread. The thread's other messages stay in
// its queue. A late answer to an earlier request is not taken for this one, because it has another address.
//
//     const AaMessage answer = aaAsk(AaMessage::with(EXAMPLE_REQ_MSG, request, service), patienceUs);
//     if (answer.size() < sizeof(SExampleResp)) ... none, or a short one
#pragma once
#include "AaMessage.h"
#include "AaSysComOwnAddress.h"
#include <initializer_list>

// An address for one or several requests.
class AaAsker {
public:
    explicit operator bool() const { return bool(own_); } // false: no address was free
    TAaSysComSicad address() const { return own_.sicad(); }

    bool send(AaMessage request) const { return own_ && request.send(address()); }
    // Returns the next message to this address with one of the ids, or an empty object when the time is up.
    // The shutdown message ends the thread here, as in every receive call. For an EU that ends itself
    // (AaSysComEuEnableCleanup), it stays in the queue instead, unless its id is listed here.
    AaMessage await(std::initializer_list<TAaSysComMsgId> ids, u32 microseconds) const;
    // Sends a request and returns the answer. Its id is the request's id plus one, unless answerId is given.
    AaMessage ask(AaMessage request, u32 microseconds, TAaSysComMsgId answerId = 0) const;

private:
    AaSysComOwnAddress own_;
};

inline AaMessage aaAsk(AaMessage request, u32 microseconds, TAaSysComMsgId answerId = 0)
{
    return AaAsker().ask(std::move(request), microseconds, answerId);
}

// Like AaSysComMsgReceiveSelective, but returns only messages with these ids.
constexpr size_t aaSysComMostAnswerIds = 14;
void* aaSysComReceiveOnly(u32 timeout, std::span<const TAaSysComMsgId> ids);
