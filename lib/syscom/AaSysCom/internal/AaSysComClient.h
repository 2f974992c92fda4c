// Who has asked a service for something that it keeps: a trace, a search, a frozen log, a name. Known by EU
// and process, each with its start time, so whoever gets the address or the number next is not taken for it.
//
//     const AaSysComClient client(request.sender());   // while the request is handled
//     if (client.isGone()) ...                         // every few seconds, or at the next request
//     if (AaSysComClient(stop.sender()) == client) ... // the same one asks again
//
// Of a client on another node only the address is known, and it is never gone: keep what it asked for a
// limited time, which each further request prolongs.
#pragma once
#include "AaSysComInternal.h"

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

    bool operator==(const AaSysComClient& other) const;

private:
    TAaSysComSicad address_ = 0;
    bool isHere_ = false;
    AaSysComOwnerMark eu_{};
    u32 process_ = 0;
    u64 processStart_ = 0;
};
