// Which slave holds which domain, and the master's conversations with them. Addresses sort by node, then by
// CPID; the first slave of a node is the one that writes its files and answers for it.
//
// A slave answers its sets in order, but the master waits for one answer only. So it counts what each still
// owes, and does not take the late answer to an earlier set for that of the present one.
#pragma once
#include "Storage.h"
#include <functional>
#include <set>
#include <utility>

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

    // A link may lose what was changed, and another slave's answer hide it. A slave on another node that
    // leaves an answer out gets the values again.
    void expectAnswers(u32 variant, u32 domain, const Params& params);
    u32 repeatUnanswered(); // gives the microseconds until it has to be called again

    bool sendSet(AaMessage set, TAaSysComSicad sender);
    // True when it answers the last set that its sender got.
    bool noteAnswer(const AaMessage& answer);

private:
    struct SlaveProxy {
        TAaProEuId owner; // of its CPID; 0 on another node
        u32 owedAnswers = 0;
        bool hasLateAnswers = false; // to earlier sets: until it is told again, any that comes may be one
        u64 lateSince = 0;           // the toldAt when the first of these came
        std::set<u32> unanswered{};  // keys of what has changed since it owed nothing
        u64 toldAt = 0;              // these, for the first time or again
        u32 repeats = 0;
        static constexpr u32 mostRepeats = 12; // a longer outage is noticed, and it registers anew
        bool isToldAgain() const { return !unanswered.empty() && repeats < mostRepeats; }
        // The answers that it owes are late, or lost.
        void awaitNoMore() { hasLateAnswers |= std::exchange(owedAnswers, 0) != 0; }
    };
    void removeSlaves(const std::function<bool(TAaSysComSicad)>& isMeant);
    bool isDead(TAaSysComSicad address) const;
    bool forwardReqMsgCopy(const AaMessage& request, TAaSysComMsgId id, TAaSysComSicad slave, size_t offset,
                           u32 word);
    void expectNoAnswers(const Slaves& slaves, u32 variant, u32 domain, const Params& params);
    void takeLateAnswers();
    u32 awaitAnswer(const char* name, u32 domain, const Slaves& deciding);

    Runtime::Storage& store_;
    std::map<TAaSysComSicad, SlaveProxy> slaves_;
    std::map<u32, Slaves> domains_;
    // By domain and slave: what it had left unanswered when its node was taken for gone, and what has changed
    // since. It may only have been cut off, and the answer to a registration brings no restored defaults.
    std::map<std::pair<u32, TAaSysComSicad>, std::set<u32>> missed_;
};

} // namespace AaConfig::Rad::Proxy
