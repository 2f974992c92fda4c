#include "NodeList.h"

void AaMbNodeList::toggle(TAaSysComNid id, State state)
{
    for (Toggled& node : toggled_)
        if (node.id == id) {
            node.states.push_back(state);
            return;
        }
    toggled_.push_back({id, {state}});
}

std::vector<TAaSysComNid> AaMbNodeList::current(const AaMbServerNodes& nodes) const
{
    std::vector<TAaSysComNid> list;
    for (const SAaSysMbServerNode& node : nodes)
        list.push_back(node.id);
    const auto stored = std::ptrdiff_t(list.size());
    std::ptrdiff_t present = stored;
    for (const Toggled& node : toggled_) {
        const auto end = list.begin() + present;
        const auto found = std::find(list.begin(), end, node.id);
        if (found != end && node.states.front() == Down) {
            list.erase(found);
            --present;
        } else if (found == end && node.states.front() == Up) {
            list.insert(end, node.id); // it has left again, which the next list shows
        }
    }
    return list;
}

std::vector<TAaSysComNid> AaMbNodeList::advance()
{
    std::vector<TAaSysComNid> came;
    for (Toggled& node : toggled_) {
        const State state = node.states.front();
        node.states.pop_front();
        if (state == Up && std::find(node.states.begin(), node.states.end(), Up) == node.states.end())
            came.push_back(node.id);
    }
    std::erase_if(toggled_, [](const Toggled& node) { return node.states.empty(); });
    return came;
}
