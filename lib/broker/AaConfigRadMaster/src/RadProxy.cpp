// Adds and removes slaves.
#include "RadProxy.h"
#include "Print.h"

namespace AaConfig::Rad::Proxy {

static bool isOnOwnNode(TAaSysComSicad address)
{
    return aaSysComIsOwnNode(AaSysComSicadGetNid(address));
}

static TAaProEuId ownerOf(TAaSysComSicad address)
{
    return isOnOwnNode(address) ? AaSysComUserQueryEuid(AaSysComSicadGetCpid(address)) : 0;
}

bool RadProxy::isDead(TAaSysComSicad address) const
{
    const TAaProEuId owner = ownerOf(address); // a new EU may have the CPID of an old one
    return isOnOwnNode(address) && (!owner || owner != slaves_.at(address));
}

bool RadProxy::addSlaveForDomain(u32 domain, TAaSysComSicad address)
{
    // Sets sent to the master itself or to the echo service would come back as new sets.
    const TAaSysComCpid cpid = AaSysComSicadGetCpid(address);
    if (!cpid || !AaSysComSicadGetNid(address) || cpid == AACONFIG_RAD_MASTER_CPID ||
        cpid == AASYSCOM_CONTROL_ECHO_CPID)
        return false;
    slaves_[address] = ownerOf(address);
    domains_[domain].insert(address);
    // Answers to earlier sets may still arrive. If they were not counted, they would hide that a later set
    // was lost.
    if (const auto debt = debts_.find({address, domain}); debt != debts_.end())
        debt->second.since = aaNow() - patience; // it is asked at once
    return true;
}

bool RadProxy::removeSlaveForDomain(u32 domain, TAaSysComSicad address)
{
    const auto known = domains_.find(domain);
    if (known == domains_.end() || !known->second.erase(address))
        return false;
    debts_.erase({address, domain});
    replaceWriter(domain, address);
    if (known->second.empty())
        domains_.erase(known);
    if (std::ranges::none_of(domains_, [=](const auto& entry) { return entry.second.contains(address); }))
        slaves_.erase(address);
    return true;
}

void RadProxy::removeSlaves(const std::function<bool(TAaSysComSicad)>& isMeant)
{
    if (!std::erase_if(slaves_, [&](const auto& entry) { return isMeant(entry.first); }))
        return;
    std::erase_if(debts_, [&](const auto& debt) { return !slaves_.contains(debt.first.first); });
    for (auto& [domain, slaves] : domains_) {
        Slaves gone;
        std::erase_if(slaves, [&](TAaSysComSicad slave) {
            return !slaves_.contains(slave) && gone.insert(slave).second;
        });
        for (const TAaSysComSicad slave : gone)
            replaceWriter(domain, slave);
        if (slaves.empty())
            store_.deleteDomain(domain);
    }
    std::erase_if(domains_, [](const auto& entry) { return entry.second.empty(); });
}

void RadProxy::removeSlave(TAaSysComSicad address)
{
    removeSlaves([=](TAaSysComSicad slave) { return slave == address; });
}

void RadProxy::removeNode(TAaSysComNid node)
{
    removeSlaves([=](TAaSysComSicad slave) { return AaSysComSicadGetNid(slave) == node; });
    print.dbg("Node 0x%04X removed", node);
}

void RadProxy::removeAllNodesExceptThese(const std::set<TAaSysComNid>& nodes)
{
    std::set<TAaSysComNid> gone;
    for (const auto& entry : slaves_)
        if (const TAaSysComNid node = AaSysComSicadGetNid(entry.first); !nodes.contains(node))
            gone.insert(node);
    for (const TAaSysComNid node : gone) {
        removeNode(node);
        print.inf("%s: nodeID: %u removed", __func__, node);
    }
}

void RadProxy::removeDeadSlaves()
{
    removeSlaves([this](TAaSysComSicad slave) { return isDead(slave); });
}

const Slaves& RadProxy::slavesOf(u32 domain) const
{
    static const Slaves& none = *new Slaves;
    const auto known = domains_.find(domain);
    return known == domains_.end() ? none : known->second;
}

std::vector<u32> RadProxy::serialize() const
{
    std::vector<u32> words{u32(domains_.size())};
    for (const auto& [domain, slaves] : domains_) {
        words.insert(words.end(), {domain, u32(slaves.size())});
        words.insert(words.end(), slaves.begin(), slaves.end());
    }
    return words;
}

} // namespace AaConfig::Rad::Proxy
