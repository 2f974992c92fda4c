// Which slave holds which domain, and the master's conversations with them. Addresses sort by node, then by
// CPID; the first slave of a node is the one that writes its files and answers for it.
//
// A slave answers its sets in order, but the master waits for one answer only. So it counts the answers that
// each slave still owes for a domain, and does not take a late one for the answer to the present set.
//
// A link may lose a set or its answer. A slave of another node that has left one unanswered for 5 s is asked
// whether it is there. When it answers that, or registers, it gets all changes that its node may have missed.
#pragma once
#include "Storage.h"
#include <functional>
#include <set>

namespace AaConfig::Rad::Proxy {

using Slaves = std::set<TAaSysComSicad>;

class RadProxy {
public:
    // A domain leaves the store with its last slave.
    explicit RadProxy(Runtime::Storage& store) : store_(store) {}

    // False for an address that cannot be a slave's.
    bool addSlaveForDomain(u32 domain, TAaSysComSicad address);
    // This one leaves the store alone. False when it was no slave of the domain.
    bool removeSlaveForDomain(u32 domain, TAaSysComSicad address);
    void removeSlave(TAaSysComSicad address);
    void removeNode(TAaSysComNid node);
    void removeAllNodesExceptThese(const std::set<TAaSysComNid>& nodes);
    // A killed process could not say that it goes; on this node that can be seen.
    void removeDeadSlaves();

    const Slaves& slavesOf(u32 domain) const;
    // False when one of them goes on leaving its messages unread. A change for it would only fill the pool.
    bool doSlavesKeepUp(u32 domain) const;
    std::vector<u32> serialize() const; // SAaConfigGetMasterDomainRsp

    // These pass a valid request on; the sets wait for an answer and give its status.
    u32 informDomainSlavesAboutParamsChange(const AaMessage& request);
    void informDomainSlavesAboutParamsChangeSync(const AaMessage& request);
    u32 handleExtSetReq(const AaMessage& request);
    bool handleExtGetReq(const AaMessage& request) const; // the slave answers the asker

    // Asks slaves that owe answers whether they are there. Returns the microseconds until the next call.
    u32 callSilent();
    void sendMissed(u32 domain, TAaSysComSicad slave);
    // Whether this slave writes the files of its node. On the master's node the master does.
    bool writesFiles(u32 domain, TAaSysComSicad slave) const;

    // A set that cannot be created counts as well: the slave misses it.
    bool sendSet(u32 domain, TAaSysComSicad slave, AaMessage set);
    // True when it answers the last set that its sender got for the domain.
    bool noteAnswer(const AaMessage& answer);

private:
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
    void passDebtsOn();
    void sendChange(u32 domain, TAaSysComSicad slave, u32 variant, u32 mask, const Params& params);
    u32 awaitAnswer(const char* name, u32 domain, const Slaves& deciding);

    Runtime::Storage& store_;
    std::map<TAaSysComSicad, TAaProEuId> slaves_; // with the owners of their CPIDs, 0 on another node
    std::map<u32, Slaves> domains_;
    std::map<std::pair<TAaSysComSicad, u32>, Debt> debts_; // by slave and domain
    // By node and domain: the node may have missed what was changed later.
    std::map<std::pair<TAaSysComNid, u32>, u64> knownUntil_;
};

} // namespace AaConfig::Rad::Proxy
