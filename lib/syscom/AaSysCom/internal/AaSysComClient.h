// Who has asked a service for something that it keeps: a trace, a search, a frozen log, a name. Known by EU
// and process, each with its start time, so whoever gets the address or the number next is not taken for it.
//
//     const AaSysComClient client(request.sender());   // while the request is handled
//     if (client.isGone()) ...                         // every few seconds, or at the next request
//     if (AaSysComClient(stop.sender()) == client) ... // the same one asks again
//
// Of a client on another node only the address is known, and it is never gone unless its node is asked:
//
//     client.watch(own);                               // at its request, and then each second
//     client.hear(message);                            // each AASYSCOM_USER_LIST_RESP_MSG
//
// That node need not answer, so keep what it asked for a limited time as well.
#pragma once
#include "AaSysComInternal.h"

class AaMessage;

class AaSysComClient {
public:
    AaSysComClient() = default; // nobody in particular, and never gone
    explicit AaSysComClient(TAaSysComSicad address);

    TAaSysComSicad address() const { return address_; }
    bool isOnThisNode() const { return isHere_; }
    u32 process() const { return process_; } // 0: on another node, or gone before it could be known
    // Its EU has ended, or another one has its address: what is sent there reaches a stranger, or nobody.
    bool isGone() const;
    // For what belongs to the process, whichever of its EUs has asked.
    bool isProcessGone() const;

    // For one on another node; own is the address of who keeps something for it.
    void watch(TAaSysComSicad own);
    void hear(const AaMessage& message); // any from there is a sign of life
    bool isNodeSilent() const;           // it has answered before, but sent nothing for a minute

    bool operator==(const AaSysComClient& other) const;

private:
    TAaSysComSicad address_ = 0;
    bool isHere_ = false;
    AaSysComOwnerMark eu_{};
    u32 process_ = 0;
    u64 processStart_ = 0;
    u32 watchedSeconds_ = 0, silentSeconds_ = 0;
    // In how many of its node's last answers, once one has named it: a list has a limit, and a tool that is
    // reached by a hop of its own stands in none.
    std::optional<u32> missing_;
    bool hasNodeAnswered_ = false;
};
