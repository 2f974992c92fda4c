// Commands of this node's clients that were sent on to the server on another node and are not answered yet.
// The server answers each command with a command to the client's node, in the order of arrival. So when an
// answer arrives, all older commands without an answer are lost, or their answers are.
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
        u64 sent; // time, by aaNow()

        AaMessage message(TAaSysComSicad receiver) const; // creates it again, for this broker itself
    };
    using Items = std::vector<Item>; // the oldest first

    void add(const AaMbCommand& command, TAaSysComSicad client);
    Items takeUpTo(const AaMbCommand& answer); // the last one is the answered command
    Items takeBefore(u64 moment);
    size_t bytes() const { return bytes_; }

private:
    Items take(std::deque<Item>::iterator end);

    std::deque<Item> items_;
    size_t bytes_ = 0;
};
