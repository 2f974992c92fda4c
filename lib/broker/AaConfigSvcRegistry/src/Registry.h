// The service registry of a process.
//
// Every process has its own copy of the services it may see, so lookups and subscriptions stay in the
// process. Registrations and withdrawals are published through the broker, which does not keep them. Who
// comes later asks: the CE's registry collects its node's services, that of the master node's CE the global
// ones, and each keeps a request published that a newcomer answers with its own services and the same request
// (Exchange.cpp).
//
// After a loss, the broker repeats the kept request to the processes of the node concerned, so they exchange
// all services with the master's registry again. An outdated one is corrected on all nodes: by the process
// that offered it, by the registry of that node's CE, or by the master's, which misses no withdrawal. The
// registry of a node's CE also withdraws what ended processes offered.
#pragma once
#include "AaConfigSvcRegistryMessages.h"
#include "AaFeaturePrint.h"
#include "AaMessage.h"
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

using Record = SAaConfigSvcRecord; // in host order, its name ended
using Records = std::vector<Record>;
constexpr u32 toAsker = 1, toAll = 2; // resend of a record that is told again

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
inline bool isOfThisProcess(const Record& record)
{
    return aaSysComIsOwnNode(nodeOf(record)) && record.eeId == AaProEeCurrent();
}

// Services.cpp: the list, under one lock. Subscribers are told under it, so that they hear things in order.
struct Subscriber {
    TAaSysComSicad sicad;
    u32 scope;
};
enum class Origin { Call, Message };
EAaConfigRet registerService(const Record& record, Origin origin);
// The record that the service had; nothing when it was not registered. A message names who had offered it.
std::optional<Record> unRegisterService(const Record& withdrawal, Origin origin);
EAaConfigRet subscribeService(const Key& key, const Subscriber& subscriber);
EAaConfigRet unSubscribeService(const Key& key, TAaSysComSicad subscriber);
Records unRegisterServicesIf(const std::function<bool(const Record&)>& isGone);
// The newest first.
Records findServices(const Key& key, u32 scope);
// Under the lock: what visit sends leaves before the news of a withdrawal.
void forEachService(const std::function<void(const Record&)>& visit);
void visitService(const Key& key, const std::function<void(const Record&)>& visit); // if it is registered

// Records.cpp: on the wire.
Record recordOf(const Key& key);
bool sendRecord(TAaSysComMsgId id, const Record& record, TAaSysComSicad receiver);
bool publishRecord(TAaSysComMsgId id, const Record& record); // as far as its scope reaches
std::optional<Record> readRecord(const AaMessage& message);

// Exchange.cpp
void handleSvcRegPublicReg(AaMessage& message);
void handleSvcRegPublicUnReg(AaMessage& message);
void handleSvcRegResendPublicReg(AaMessage& request);
u32 tellServices(); // who has asked, or may have missed them; gives the microseconds until it has to be
                    // called again
void handleNodeList(AaMessage& list);
void svcRegMasterNodeListener(const char* name, const void* value, u32 length);
void publishSvcRegReDistribute(u32 zone);

// Thread.cpp
extern std::atomic<TAaSysComSicad> mySicad;
// Of the prints about what other registries tell: they are news in the CE only.
u32 svcRegLogSeverity();

} // namespace AaConfig::Svc
