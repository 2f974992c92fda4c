// What clients of this node have told the server of another one, until it comes back: the server answers each
// command with one to the client's own node, in the order in which it gets them. What does not come back was
// lost on the way, or with a server that ended.
#pragma once
#include "AaMessage.h"
#include "AaSysMbCommand.h"
#include <deque>
#include <functional>
#include <vector>

class AaMbSentOn {
public:
    struct Item {
        TAaSysComMsgId id;
        SAaSysMbHeader header;
        std::vector<u8> data;
        bool isSecond = false; // it had been lost before
        u64 ticks = 0;         // when it was sent

        AaMessage message(TAaSysComSicad receiver) const; // the command, as its client has sent it
    };
    using Items = std::deque<Item>; // the oldest first

    // The single commands that do what a flush does to its client's items.
    using Singly = std::function<Items(const Item& flush)>;

    void add(Item item);
    void cameBack(const AaMbCommand& answer, const Singly& singly);
    // Those that were sent before, but for what would undo a newer one that is still on its way.
    Items take(u64 beforeTicks = ~u64(0));

private:
    Items::iterator leastNeeded(); // when there are too many
    void putBack(Items oldest);

    Items items_;
    size_t bytes_ = 0;
    bool isFullTold_ = false;
};
