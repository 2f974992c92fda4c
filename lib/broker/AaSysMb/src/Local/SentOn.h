// What clients of this node have told the server of another one, until its answer comes: it answers each
// command with one to the client's own node, in the order in which it gets them. What is older than an
// answered one was lost.
#pragma once
#include "AaMessage.h"
#include "AaSysMbCommand.h"
#include <deque>
#include <vector>

class AaMbSentOn {
public:
    struct Item {
        TAaSysComMsgId id;
        SAaSysMbHeader header;
        std::vector<u8> data;
        u64 ticks; // when it was sent

        AaMessage message(TAaSysComSicad receiver) const; // for the local broker to handle itself
    };
    using Items = std::deque<Item>; // the oldest first

    void add(const AaMbCommand& command, TAaSysComSicad client);
    Items takeOlder(const AaMbCommand& answer); // than the answered one, which is forgotten
    Items take(u64 beforeTicks = ~u64(0));
    bool has(TAaSysComMsgId msgId, TAaSysComSicad publisher) const; // a kept publication; 0: anybody's
    size_t bytes() const { return bytes_; }

private:
    Items takeUpTo(Items::iterator end);

    Items items_;
    size_t bytes_ = 0;
};
