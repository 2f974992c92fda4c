// The tables of gateways and routes. CarrierThread.cpp has the thread.
#include "Carrier.h"
#include "SysComNet.h"
#include <algorithm>
#include <cerrno>
#include <cstring>

namespace pexo {

static bool isName(const std::string& name)
{
    return !name.empty() && std::ranges::none_of(name, [](unsigned char c) { return c <= ' '; });
}

int Carrier::addGateway(const std::string& name, int protocol, const IpAddress& local, bool noHeader)
{
    const auto make = protocol == IPPROTO_UDP    ? makeUdpGateway
                      : protocol == IPPROTO_TCP  ? makeTcpGateway
                      : protocol == IPPROTO_SCTP ? makeSctpGateway
                                                 : nullptr;
    if (!isName(name) || !local.isWhole())
        return -EINVAL;
    if (!make)
        return -EPROTONOSUPPORT;
    if (byName_.contains(name))
        return -EEXIST;
    if (const int error = start())
        return error;
    const std::shared_ptr<Parent> parent = make(*this, local, noHeader);
    if (const int error = parent->bind())
        return error;
    parent->name = name;
    byName_[name] = parent.get();
    gateways_[parent->id] = parent;
    reportAdded(name);
    reportAddress(SYSCOMNET_GW_BOUND, name, local);
    return 0;
}

int Carrier::deleteGateway(const std::string& name, bool quietly)
{
    carryOut(); // first sends the messages that are already in the outbox
    if (Parent* parent = find<Parent>(name)) {
        while (!parent->children.empty())
            remove(*parent->children.begin()->second);
        forget(*parent);
    } else if (Child* child = find<Child>(name)) {
        quietly ? remove(*child) : lost(*child);
    } else {
        return -ENOENT;
    }
    return 0;
}

int Carrier::renameGateway(const std::string& from, const std::string& to)
{
    Gateway* gateway = find<Gateway>(from);
    if (!isName(to))
        return -EINVAL;
    if (!gateway)
        return -ENOENT;
    if (!byName_.emplace(to, gateway).second)
        return -EEXIST;
    byName_.erase(std::exchange(gateway->name, to));
    reportAdded(to, SYSCOMNET_WITH_NEW_NAME, from);
    return 0;
}

int Carrier::listen(const std::string& name, u32 backlog)
{
    Parent* parent = find<Parent>(name);
    return parent ? parent->listen(std::max(backlog, 1u)) : -ENOENT;
}

int Carrier::connect(const std::string& name, const std::string& childName, const IpAddress& remote)
{
    Parent* parent = find<Parent>(name);
    if (!parent)
        return -ENOENT;
    if (!isName(childName) || !remote.isWhole())
        return -EINVAL;
    if (remote.family() != parent->local.family())
        return -EAFNOSUPPORT;
    if (const Child* child = parent->childAt(remote))
        return child->isConnected ? -EISCONN : -EALREADY;
    return byName_.contains(childName) ? -EEXIST : parent->connect(childName, remote);
}

int Carrier::setHeader(const std::string& name, const std::array<u8, headerSize>& header)
{
    Gateway* gateway = find<Gateway>(name);
    if (!gateway)
        return -ENOENT;
    gateway->header = header;
    return 0;
}

int Carrier::addRoute(Prefix prefix, const std::string& childName)
{
    Child* child = find<Child>(childName);
    if (!child)
        return -ENOENT;
    if (!child->isConnected)
        return -ENOTCONN;
    if (!routes_.emplace(prefix, child).second)
        return -EEXIST;
    report(SYSCOMNET_ROUTE_ADDED, childName);
    updateReach();
    if (!child->hasHadRoute) {
        decide(*child);
        child->hasHadRoute = true;
        child->onFirstRoute();
    }
    return 0;
}

int Carrier::deleteRoute(Prefix prefix)
{
    carryOut();
    const auto route = routes_.find(prefix);
    if (route == routes_.end())
        return -ENOENT;
    report(SYSCOMNET_ROUTE_REMOVED, route->second->name);
    routes_.erase(route);
    updateReach();
    return 0;
}

void Carrier::addChild(const std::shared_ptr<Child>& child, const std::string& name)
{
    child->name = name;
    child->parent.children.emplace(child->remote, child.get());
    byName_[name] = child.get();
    gateways_[child->id] = child;
    reportAdded(name, child->isAccepted ? SYSCOMNET_AFTER_ACCEPT : 0);
}

void Carrier::accepted(const std::shared_ptr<Child>& child)
{
    char name[SYSCOMNET_NAME_SIZE];
    snprintf(name, sizeof name, "%.9s:_%08x", child->parent.name.c_str(), u32(child->id));
    child->isAccepted = true;
    addChild(child, name);
    ++child->parent.undecided;
    connected(*child);
}

void Carrier::connected(Child& child)
{
    child.isConnected = true;
    reportAddress(SYSCOMNET_GW_CONNECTED, child.name, child.remote);
}

void Carrier::lost(Child& child)
{
    report(SYSCOMNET_GW_REMOVED, child.name);
    remove(child);
}

void Carrier::decide(Child& child)
{
    if (child.isAccepted && !child.hasHadRoute) {
        --child.parent.undecided;
        child.parent.onRoomToAccept();
    }
}

void Carrier::remove(Child& child)
{
    const auto leads = [&](const auto& route) { return route.second == &child; };
    if (const size_t count = std::erase_if(routes_, leads)) {
        for (size_t i = 0; i < count; ++i)
            report(SYSCOMNET_ROUTE_REMOVED, child.name);
        updateReach();
    }
    std::erase_if(child.parent.children, [&](const auto& entry) { return entry.second == &child; });
    decide(child);
    forget(child);
}

void Carrier::forget(Gateway& gateway)
{
    byName_.erase(gateway.name);
    gateways_.erase(u64(gateway.id));
}

void Carrier::updateReach()
{
    std::vector<Reach> reach(nodeIds);
    for (const auto& [prefix, child] : routes_)
        std::fill_n(&reach[prefix.first], prefix.size(), child->isFull() ? Reach::Full : Reach::Open);
    publishReach(std::span<const Reach, nodeIds>(reach));
}

void Carrier::report(u16 type, const std::string& name, Bytes details)
{
    SSysComNetEvent event{.type = htons(type), .number = ++lastEvent_};
    name.copy(event.name, sizeof event.name - 1);
    std::vector<u8>& bytes = events_.emplace_back(sizeof event);
    memcpy(bytes.data(), &event, sizeof event);
    bytes.insert(bytes.end(), details.begin(), details.end());
}

void Carrier::reportAdded(const std::string& name, u32 flags, const std::string& oldName)
{
    SSysComNetAdded added{.flags = flags};
    oldName.copy(added.oldName, sizeof added.oldName - 1);
    report(SYSCOMNET_GW_ADDED, name, Bytes(reinterpret_cast<const u8*>(&added), sizeof added));
}

void Carrier::reportAddress(u16 type, const std::string& name, const IpAddress& address)
{
    std::vector<u8> details{0, 1}; // the number of addresses
    const auto* bytes = reinterpret_cast<const u8*>(&address.storage);
    details.insert(details.end(), bytes, bytes + address.length);
    report(type, name, details);
}

} // namespace pexo
