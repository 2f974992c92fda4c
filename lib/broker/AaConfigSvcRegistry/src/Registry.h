// The service registry of a process.
//
// Every process has its own list of the services that it may see, so lookups and subscriptions need no other
// process. Registrations and withdrawals are published through the broker, which does not keep them. A
// process that starts later gets the existing services from the collectors: the registry of its node's CE
// collects the node's services, and the registry of the master node's CE collects the global ones. Each
// collector keeps a request published in the broker. A new process answers it with its own services and sends
// the same request back (Exchange.cpp).
//
// Several processes may offer a service at the same moment, so the list holds the offers of all processes.
// Each message is about one offer, and the order of messages from different processes does not matter.
//
// After a loss, the broker repeats the kept request to the processes of the affected node, so they exchange
// all services with the master's collector again. If a collector sends outdated data, a registry that knows
// the offer better publishes the correct state to all nodes: the process that made it, the collector of its
// node, or the master's collector. The collector of a node also withdraws the services of ended processes.
#pragma once
#include "AaConfigSvcRegistryMessages.h"
#include "AaFeaturePrint.h"
#include "AaMessage.h"
#include "AaSysComClient.h"
#include "AaSysComOwnNode.h"
#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <vector>

static_assert(sizeof(SAaConfigSvcRecord) == 104 && sizeof(SAaConfigSvcName) == 92 &&
                  sizeof(SAaConfigSvcGetServiceResp) == 104,
              "other nodes send and read these");

namespace AaConfig::Svc {

constexpr AaFeaturePrint print{aaRadKey("AaConfigSvcReg")};

using Record = SAaConfigSvcRecord; // in host order; its name ends with a 0
using Records = std::vector<Record>;
constexpr u32 toAsker = 1, toAll = 2; // values of resend: sent again to one registry, or to all

struct Key {
    std::string name;
    u32 majorVersion, minorVersion;
    auto operator<=>(const Key&) const = default;
};
inline Key keyOf(const Record& record)
{
    return {record.name, record.majorVersion, record.minorVersion};
}
inline TAaSysComNid nodeOf(const Record& record)
{
    const TAaSysComNid node = AaSysComSicadGetNid(record.sicad);
    return aaSysComIsOwnNode(node) ? AaSysComGetOwnNid() : node;
}

// Identifies a process's offer of a service. A process may replace a global offer by one for its node, and
// messages for the node overtake those for all nodes. So the two scopes are separate offers.
struct Owner {
    u32 scope;
    TAaSysComNid node; // of the address
    TAaProEeId eeId;
    auto operator<=>(const Owner&) const = default;
};
inline Owner ownerOf(const Record& record)
{
    return {record.scope, nodeOf(record), record.eeId};
}
inline bool isSame(const Record& offer, const Record& other)
{
    return ownerOf(offer) == ownerOf(other) &&
           AaSysComSicadGetCpid(offer.sicad) == AaSysComSicadGetCpid(other.sicad);
}

// Services.cpp: the list of services, under one lock. Notifications are sent with the lock held, so they are
// in order.
struct Subscriber {
    TAaSysComSicad sicad;
    u32 scope;
    u32 timesGiven = aaSysComOwnerOf(sicad).timesGiven; // with another number, the address has a new owner
};
enum class Origin { ThisProcess, ThisNode, OtherNode }; // where the process is that offers the service
struct Offer : Record {
    Origin origin;
};
inline bool isOfEnded(const Offer& offer)
{
    return offer.origin == Origin::ThisNode && !aaThreadAlive(offer.eeId);
}
using Offers = std::vector<Offer>;

// Refuses a call if any process offers the service.
EAaConfigRet registerService(Offer offer);
// Returns the offer if it was removed. A call removes the offer of this process, or else the first one.
std::optional<Offer> unRegisterService(const Record& withdrawal, bool isCall);
// Looks only at the key's offers if there is a key.
Offers unRegisterServicesIf(const std::function<bool(const Offer&)>& isGone, const Key* key = nullptr);
EAaConfigRet subscribeService(const Key& key, const Subscriber& subscriber);
EAaConfigRet unSubscribeService(const Key& key, TAaSysComSicad subscriber);
// Returns the services within the scope, the newest first: those of the key, or without a key, all.
Records findServices(u32 scope, const Key* key = nullptr);
// These call visit with the lock held, so messages that visit sends precede the notification of a withdrawal.
void forEachOffer(const std::function<void(const Offer&)>& visit);
// Visits the known offer that the record is about.
void visitOffer(const Record& record, const std::function<void(const Offer&)>& visit);

// Records.cpp: records in messages.
Record recordOf(const Key& key);
bool sendRecord(TAaSysComMsgId id, const Record& record, TAaSysComSicad receiver);
bool publishRecord(TAaSysComMsgId id, const Record& record); // on the node or on all nodes, by its scope
// The message has no address if the offer is of this process, as receivers then take the sender's node.
bool publishWithdrawal(Offer offer);
std::optional<Record> readRecord(const AaMessage& message);

// Held while a call changes the list and publishes that, so messages are in the order of the changes.
// Lookups need not wait for that.
inline constinit std::mutex changing;

// Exchange.cpp
void handleSvcRegPublicReg(AaMessage& message);
void handleSvcRegPublicUnReg(AaMessage& message);
void handleSvcRegResendPublicReg(AaMessage& request);
// Sends services to registries that need them. Returns the microseconds until the next call.
u32 sendServices();
void handleNodeList(AaMessage& list);
void svcRegMasterNodeListener(const char* name, const void* value, u32 length);
void publishSvcRegReDistribute(u32 zone);

// Thread.cpp
extern std::atomic<TAaSysComSicad> mySicad;
inline u64 startedAt = 0; // when this process started its registry
// The severity of prints about messages from other registries. It is Inf in the CE and Dbg elsewhere.
u32 svcRegLogSeverity();

} // namespace AaConfig::Svc
