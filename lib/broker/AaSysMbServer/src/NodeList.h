// The list of connected nodes, which the server publishes. Changes are collected for a short time. If a node
// comes and leaves within this time, each of its states appears in a list of its own.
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
    // Returns the nodes for the next list.
    std::vector<TAaSysComNid> current(const AaMbServerNodes& nodes) const;
    // Call after publishing a list. Returns the nodes that came with it and stay.
    std::vector<TAaSysComNid> advance();

private:
    std::vector<Toggled> toggled_;
};
