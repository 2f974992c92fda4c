// The slaves and their domains, and the master's messages to the slaves. Addresses are sorted by node, then
// by CPID. The first slave of a node writes the node's files and answers for the node.
//
// A slave answers its sets in order, but the master waits for one answer only. So it counts the answers that
// are still missing from each slave for each domain. Otherwise it could take a late answer for the answer to
// the current set.
//
// A link may lose a set or its answer. If a slave on another node has not answered a set for 5 s, the master
// asks whether the slave is there. When the slave answers that, or registers, the master sends it all changes
// that its node may have missed.
#pragma once
#include "AaClock.h"
#include "Storage.h"
#include <functional>
#include <set>

namespace AaConfig::Rad::Proxy {

using Slaves = std::set<TAaSysComSicad>;

class RadProxy {
public:
    // A domain is deleted from the store with its last slave.
    explicit RadProxy(Runtime::Storage& store) : store_(store) {}

    // Returns false for an address that can't be a slave's.
    bool addSlaveForDomain(u32 domain, TAaSysComSicad address);
    // Does not change the store. Returns false if the address was no slave of the domain.
    bool removeSlaveForDomain(u32 domain, TAaSysComSicad address);
    void removeSlave(TAaSysComSicad address);
    void removeNode(TAaSysComNid node);
    void removeAllNodesExceptThese(const std::set<TAaSysComNid>& nodes);
    // Removes the slaves of killed processes on this node. A killed process can't announce its end.
    void removeDeadSlaves();

    const Slaves& slavesOf(u32 domain) const;
    // Returns false if a slave leaves its messages unread for a second. A change would only fill the pool.
    bool doSlavesKeepUp(u32 domain) const;
    std::vector<u32> serialize() const; // in the form of SAaConfigGetMasterDomainRsp

    // Pass a valid request on. Those that return u32 wait for an answer and return its status.
    u32 informDomainSlavesAboutParamsChange(const AaMessage& request);
    void informDomainSlavesAboutParamsChangeSync(const AaMessage& request);
    u32 handleExtSetReq(const AaMessage& request);
    bool handleExtGetReq(const AaMessage& request) const; // the slave answers the requester

    // Asks slaves with missing answers whether they are there. Returns the microseconds until the next call.
    u32 callSilent();
    void sendMissed(u32 domain, TAaSysComSicad slave);
    // Whether this slave writes the files of its node. On the master's node the master does.
    bool writesFiles(u32 domain, TAaSysComSicad slave) const;

    // Sends a set and counts its answer as missing. If the set could not be created, its answer counts as
    // missing, too, because the slave misses the change.
    bool sendSet(u32 domain, TAaSysComSicad slave, AaMessage set);
    // Records an answer. Returns true if it belongs to the last set that its sender got for the domain.
    bool noteAnswer(const AaMessage& answer);

private:
    static constexpr u64 patience = 5 * aaSecond;
    struct Debt {
        u32 answers = 0;
        u64 since = 0, calledAt = 0; // 0: not yet
    };
    void removeSlaves(const std::function<bool(TAaSysComSicad)>& isMeant);
    bool isDead(TAaSysComSicad address) const;
    bool forwardReqMsgCopy(const AaMessage& request, TAaSysComMsgId id, u32 domain, TAaSysComSicad slave,
                           size_t offset, u32 word);
    void takeLateAnswers();
    void noteKnown(TAaSysComNid node);
    void replaceWriter(u32 domain, TAaSysComSicad former);
    void sendChange(u32 domain, TAaSysComSicad slave, u32 variant, u32 mask, const Params& params);
    u32 awaitAnswer(const char* name, u32 domain, const Slaves& deciding);

    Runtime::Storage& store_;
    std::map<TAaSysComSicad, TAaProEuId> slaves_; // with the owners of their CPIDs, 0 on other nodes
    std::map<u32, Slaves> domains_;
    std::map<std::pair<TAaSysComSicad, u32>, Debt> debts_; // by slave and domain
    u64 sentAt_ = 0; // a change may be stored since then, but not sent yet
    // For each node and domain, the time until which the node has got all changes.
    std::map<std::pair<TAaSysComNid, u32>, u64> knownUntil_;
};

} // namespace AaConfig::Rad::Proxy
