// Commands of this node's clients that the server on another node has yet to answer. It answers each command
// with one to the client's node, in the order in which it gets them. So when it answers one, the older ones
// were lost, or their answers were.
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
        u64 sent; // when, by aaNow()

        AaMessage message(TAaSysComSicad receiver) const; // for the local broker to handle itself
    };
    using Items = std::vector<Item>; // the oldest first

    void add(const AaMbCommand& command, TAaSysComSicad client);
    Items takeUpTo(const AaMbCommand& answer); // the answered command is the last one
    Items takeBefore(u64 moment);
    bool has(TAaSysComMsgId msgId, TAaSysComSicad publisher) const; // a kept publication; 0: of any publisher
    size_t bytes() const { return bytes_; }

private:
    Items take(std::deque<Item>::iterator end);

    std::deque<Item> items_;
    size_t bytes_ = 0;
};
