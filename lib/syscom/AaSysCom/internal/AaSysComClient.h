// The client for which a service keeps something: a trace, a search, a frozen log, a name. EU, process and
// their start times identify it, so that the next owner of its address is not taken for it.
//
//     const AaSysComClient client(request.sender());   // while the request is handled
//     if (client.isGone()) ...                         // every few seconds, or at the next request
//     if (AaSysComClient(stop.sender()) == client) ... // the same one asks again
//
// Of a client on another node, only the address is known. To notice its end, ask its node:
//
//     client.watch(own);                               // at its request, and then each second
//     client.hear(message);                            // each AASYSCOM_USER_LIST_RESP_MSG
//
// The node may not answer, so also limit the time for which you keep something.
#pragma once
#include "AaSysComInternal.h"

class AaMessage;

// The owner of an address. Threads of a process can hand over an address, so only another process or another
// number means another owner.
struct AaSysComOwner {
    u32 process = 0;    // 0 if the address is free, or if its thread has no queue yet
    u32 timesGiven = 0; // how often the address went to a user that wanted a free one
    bool operator==(const AaSysComOwner&) const = default;
    bool mayBe(const AaSysComOwner& other) const
    {
        return timesGiven == other.timesGiven &&
               (process == other.process || process == 0 || other.process == 0);
    }
};
AaSysComOwner aaSysComOwnerOf(TAaSysComSicad address); // all 0 for an address on another node

class AaSysComClient {
public:
    AaSysComClient() = default; // no client; never gone
    explicit AaSysComClient(TAaSysComSicad address);

    TAaSysComSicad address() const { return address_; }
    bool isOnThisNode() const { return isHere_; }
    u32 process() const { return process_; } // 0: on another node, or it ended too early
    // True if its EU has ended, or if another EU owns its address.
    bool isGone() const;
    // True if its process has ended. For things that belong to the process and not to one of its EUs.
    bool isProcessGone() const;

    // For a client on another node. own: the service's address.
    void watch(TAaSysComSicad own);
    void hear(const AaMessage& message); // any message from its node is a sign of life
    bool isNodeSilent() const;           // it answered before, but has sent nothing for a minute

    bool operator==(const AaSysComClient& other) const;

private:
    TAaSysComSicad address_ = 0;
    bool isHere_ = false;
    AaSysComOwnerMark eu_{};
    u32 process_ = 0;
    u64 processStart_ = 0;
    u32 watchedSeconds_ = 0, silentSeconds_ = 0;
    // The number of its node's latest answers that did not list it. Empty until an answer has listed it,
    // because a list may be incomplete, and never contains a tool that has its own hop.
    std::optional<u32> missing_;
    bool hasNodeAnswered_ = false;
};
