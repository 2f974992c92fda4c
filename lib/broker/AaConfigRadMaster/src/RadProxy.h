// Which slave holds which domain, and the master's conversations with them. Addresses sort by node, then by
// CPID; the first slave of a node is the one that writes its files and answers for it.
//
// A slave answers its sets in order, but the master waits for one answer only. So it counts what each still
// owes, and does not take the late answer to an earlier set for that of the present one.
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

    // A link may lose a change, and another slave's answer hide it. A slave of another node that leaves an
    // answer out is told again that there is a master: then it registers anew, and takes over what it has
    // missed.
    u32 callSilent(); // gives the microseconds until it has to be called again
    bool writesFiles(u32 domain, TAaSysComSicad slave) const; // for its node, which is not the master's

    bool sendSet(AaMessage set, TAaSysComSicad sender);
    // True when it answers the last set that its sender got.
    bool noteAnswer(const AaMessage& answer);

private:
    struct SlaveProxy {
        TAaProEuId owner; // of its CPID; 0 on another node
        u32 owedAnswers = 0;
        u64 owedSince = 0; // 0: it owes none
        u32 calls = 0;
    };
    void removeSlaves(const std::function<bool(TAaSysComSicad)>& isMeant);
    bool isDead(TAaSysComSicad address) const;
    bool forwardReqMsgCopy(const AaMessage& request, TAaSysComMsgId id, TAaSysComSicad slave, size_t offset,
                           u32 word);
    void takeLateAnswers();
    u32 awaitAnswer(const char* name, u32 domain, const Slaves& deciding);

    Runtime::Storage& store_;
    std::map<TAaSysComSicad, SlaveProxy> slaves_;
    std::map<u32, Slaves> domains_;
};

} // namespace AaConfig::Rad::Proxy
