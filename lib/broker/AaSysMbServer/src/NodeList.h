// The list of connected nodes that everybody can subscribe to. Changes are collected for a moment and
// published together; a node that came and went meanwhile shows each of its states in one list.
#pragma once
#include "AaSysTimer.h"
#include "Nodes.h"
#include <deque>

class AaMbNodeList {
public:
    enum State : u32 { Up = 1, Down = 2 };
    struct Toggled {
        TAaSysComNid id;
        std::deque<State> states; // the first one is published next
    };

    void toggle(TAaSysComNid id, State state);
    bool isWaiting() const { return !toggled_.empty(); }
    size_t size() const { return toggled_.size(); }
    // The nodes as they are to be published now.
    std::vector<TAaSysComNid> current(const AaMbServerNodes& nodes) const;
    // Goes on to the next states. The nodes that came with this list and stay.
    std::vector<TAaSysComNid> advance();

private:
    std::vector<Toggled> toggled_;
};
