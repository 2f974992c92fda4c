// The exchange of services between the registries.
#include "AaClock.h"
#include "AaForeignWords.h"
#include "AaSysComPacing.h"
#include "AaSysMb.h"
#include "Registry.h"
#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace AaConfig::Svc {
namespace {

std::atomic<TAaSysComSicad> masterSvcRegSicad{0};

bool isCollector(TAaSysComSicad registry)
{
    return AaSysComSicadGetCpid(registry) == AACONFIG_SVC_REG_CPID;
}

// Services whose withdrawal this registry has received. A withdrawal comes through the broker, but a
// collector sends its copy of a service directly, so an outdated copy may arrive after the withdrawal. Such
// copies are ignored: a new registration would come through the broker, too. After a loss, the list is
// cleared. Only the registry's EU uses it.
std::set<Key>& withdrawn = *new std::set<Key>;

// Touched by the registry's EU alone: services as another node knows them, which this process knows better,
// and when the last correction was published, 0 once that has come back. So all processes together are no
// faster than the brokers. The first claim waits as long as a correction that does not come back.
Records& claims = *new Records;
u64 correctedAt = 0;

// In a collector: the services that processes of its node have offered and not withdrawn. The list of all
// services is no substitute, because other nodes may have removed them there. Only the registry's EU uses it.
std::map<Key, Record>& offers = *new std::map<Key, Record>;

// Whether this registry is a collector and the message comes from a process of its node.
bool isFromOwnProcess(const AaMessage& message)
{
    return isCollector(mySicad) && aaSysComIsOwnNode(AaSysComSicadGetNid(message.sender()));
}

bool comesBack(const char* function, const AaMessage& message, const Record& record)
{
    if (message.sender() != mySicad)
        return false;
    correctedAt = 0;
    print.dbg("%s: discard msg published to originator (name '%s', major version '%u', minor version '0x%X')",
              function, record.name, record.majorVersion, record.minorVersion);
    return true;
}

bool isOfEnded(const Record& service)
{
    return aaSysComIsOwnNode(nodeOf(service)) && !aaThreadAlive(service.eeId);
}

// Whether this registry knows the service better than the sender. A process knows its own services best, a
// node's collector those of its node, and the master's collector those of all nodes. An offer may arrive only
// after its process has ended.
bool knowsBetter(const Record& copy, const AaMessage& message)
{
    if (isOfThisProcess(copy))
        return true;
    if (isFromOwnProcess(message))
        return isOfEnded(copy);
    const TAaSysComNid node = nodeOf(copy);
    return copy.resend && isCollector(mySicad) && node != AaSysComSicadGetNid(message.sender()) &&
           (aaSysComIsOwnNode(node) || mySicad == masterSvcRegSicad);
}

bool isToBeSent(const Record& service, TAaSysComSicad asker)
{
    const bool isOwn = isOfThisProcess(service);
    if (service.scope == EAaConfigSvcScope_GLOBAL)
        return isOwn || mySicad == masterSvcRegSicad || (isCollector(mySicad) && asker == masterSvcRegSicad);
    return service.scope == EAaConfigSvcScope_CE && nodeOf(service) == AaSysComSicadGetNid(asker) &&
           (isOwn || isCollector(mySicad));
}

// Services still to be sent to each requester, in reverse order. Only the registry's EU uses it.
std::map<TAaSysComSicad, std::vector<Key>>& unsent = *new std::map<TAaSysComSicad, std::vector<Key>>;

void resendSvcRegPublicMsgs(TAaSysComSicad asker)
{
    std::vector<Key> services;
    forEachService([&](const Record& service) {
        if (isToBeSent(service, asker))
            services.push_back(keyOf(service));
    });
    std::ranges::reverse(services);
    unsent[asker] = std::move(services);
}

void resendTo(TAaSysComSicad asker, Record service)
{
    if (!isToBeSent(service, asker))
        return;
    service.resend = toAsker;
    print.dbg("%s: send registered service '%s', major version '%u', minor version '0x%X', scope '%u', "
              "sicad '0x%08X' to sicad '0x%08X'",
              "resendSvcRegPublicMsgs", service.name, service.majorVersion, service.minorVersion,
              service.scope, service.sicad, asker);
    if (!sendRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, service, asker))
        print.err("%s: AaSysComMsgCreate for AACONFIG_SVC_REG_PUBLIC_REG_MSG failed", "sendSvcRegMsg");
}

// Sends the request back to the own node's collector or the master's, which don't send it back again.
void askCollector(TAaSysComSicad collector)
{
    constexpr char function[] = "handleSvcRegResendPublicReg";
    const bool isOwn = aaSysComIsOwnNode(AaSysComSicadGetNid(collector));
    if (!isOwn && !masterSvcRegSicad) {
        if (const TAaSysComNid master = localSysMbInfo ? localSysMbInfo->masterNid : 0)
            masterSvcRegSicad = AaSysComSicadGet(AACONFIG_SVC_REG_CPID, master);
        print.inf("%s: masterSvcRegSicadfrom AaSysMbLocal: 0x%08X", function, masterSvcRegSicad.load());
    }
    if (isOwn ? isCollector(mySicad) : collector != masterSvcRegSicad)
        print.inf(
            "%s: AACONFIG_SVC_REG_RESEND_PUBLIC_MSG skipped, sender : 0x%08X, masterSvcRegSicad : 0x%08X",
            function, collector, masterSvcRegSicad.load());
    else if (!AaMessage::create(AACONFIG_SVC_REG_RESEND_PUBLIC_MSG, 0, collector).send(mySicad))
        print.err("%s: AaSysComMsgCreate for AACONFIG_SVC_REG_RESEND_PUBLIC_MSG failed", function);
}

} // namespace

void handleSvcRegPublicReg(AaMessage& message)
{
    auto record = readRecord(message);
    if (!record || comesBack(__func__, message, *record) || !record->sicad)
        return;
    if (record->scope == EAaConfigSvcScope_CE && !aaSysComIsOwnNode(nodeOf(*record)))
        return print.dbg("%s: discard msg with CE scope from other node (name '%s', major version '%u', "
                         "minor version '0x%X', scope '%u', sicad '0x%08X')",
                         __func__, record->name, record->majorVersion, record->minorVersion, record->scope,
                         record->sicad);
    if (knowsBetter(*record, message)) {
        if (claims.empty())
            correctedAt = aaNow(); // the service may be new, and on its way here
        claims.push_back(*record);
        return;
    }
    if (record->resend == toAsker && isCollector(message.sender()) && withdrawn.contains(keyOf(*record)))
        return;
    withdrawn.erase(keyOf(*record));
    if (registerService(*record, Origin::Message) != EAaConfigRet_Ok)
        return;
    if (isFromOwnProcess(message)) {
        const Record former = std::exchange(offers[keyOf(*record)], *record);
        // Other nodes don't learn of an offer for this node alone, so the former one must be withdrawn there.
        if (former.eeId != record->eeId && former.scope > record->scope)
            claims.push_back(former);
    }
    // Processes that already have the master's answer also need services that the master learns later.
    if (record->resend && record->scope == EAaConfigSvcScope_GLOBAL && mySicad == masterSvcRegSicad) {
        record->resend = toAll;
        publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, *record);
    }
}

static void publishIfOwn(const Key& key)
{
    visitService(key, [](const Record& service) {
        if (isOfThisProcess(service) && service.scope != EAaConfigSvcScope_EE)
            publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, service);
    });
}

void handleSvcRegPublicUnReg(AaMessage& message)
{
    const auto record = readRecord(message);
    if (!record)
        return;
    if (comesBack(__func__, message, *record))
        return publishIfOwn(keyOf(*record)); // others may have got a new offer before this withdrawal
    if (const auto offer = offers.find(keyOf(*record));
        offer != offers.end() && offer->second.eeId == record->eeId && isFromOwnProcess(message))
        offers.erase(offer);
    constexpr size_t most = 5000;
    if (withdrawn.size() >= most)
        withdrawn.clear();
    withdrawn.insert(keyOf(*record));
    bool isMeant = !record->resend; // a repeated withdrawal must not remove newer registrations
    visitService(keyOf(*record), [&](const Record& known) {
        const bool isSame = record->sicad ? known.sicad == record->sicad
                                          : nodeOf(known) == AaSysComSicadGetNid(message.sender());
        isMeant |= known.eeId == record->eeId && isSame && !isOfThisProcess(known);
    });
    if (isMeant)
        unRegisterService(*record, Origin::Message);
    publishIfOwn(keyOf(*record)); // others may have removed or refused this process's service
}

// Publishes the current state of the service if the record is wrong. Returns true in this case.
static bool correct(Record claim)
{
    bool isRight = false, isOffered = false;
    visitService(keyOf(claim), [&](const Record& known) {
        if (nodeOf(known) != nodeOf(claim) || known.scope != claim.scope)
            return;
        isOffered = true;
        isRight = known.eeId == claim.eeId && known.sicad == claim.sicad;
        if (!isRight)
            publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, known);
    });
    if (!isOffered) {
        claim.resend = toAll;
        publishRecord(AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, claim);
    }
    return !isRight;
}

static void withdrawForTheEnded()
{
    const size_t known = claims.size();
    std::erase_if(offers, [](const auto& offer) {
        if (!isOfEnded(offer.second))
            return false;
        claims.push_back(offer.second);
        return true;
    });
    if (claims.size() != known)
        unRegisterServicesIf(isOfEnded);
}

void handleSvcRegResendPublicReg(AaMessage& request)
{
    const TAaSysComSicad asker = request.sender();
    if (asker == mySicad)
        return;
    if (isCollector(asker))
        askCollector(asker);
    resendSvcRegPublicMsgs(asker);
    if (asker == masterSvcRegSicad) // its request comes again after each loss
        withdrawn.clear();
}

// Sends each requester only as much as it reads. If many applications start at once, the message pool has no
// room for all services to all of them. Messages in this registry's own queue come first: otherwise, two
// registries could fill each other's pools and both wait.
u32 sendServices()
{
    constexpr u32 pauseUs = 10'000;
    const TAaProEuId self = AaProEuCurrent();
    for (auto& [asker, services] : unsent)
        for (; !services.empty() && !AaSysComGetQueueLength(self) && aaSysComKeepsUp(asker);
             services.pop_back())
            visitService(services.back(), [=](const Record& service) { resendTo(asker, service); });
    std::erase_if(unsent, [](const auto& entry) { return entry.second.empty(); });
    const u64 now = aaNow();
    static u64 lookedAt = 0;
    if (now - lookedAt >= aaSecond) {
        lookedAt = now;
        withdrawForTheEnded();
    }
    for (; !claims.empty() && now - correctedAt >= aaSecond; claims.pop_back())
        if (correct(claims.back()))
            correctedAt = now;
    if (!unsent.empty() || !claims.empty())
        return pauseUs;
    return offers.empty() ? AASYSCOM_WAIT_FOREVER : u32(aaSecond / 1000);
}

void handleNodeList(AaMessage& list)
{
    if (aaIsForeignNumber(list, list.as<u32>()))
        aaTurnWords(list);
    const u32 count = list.as<u32>();
    char eeName[AAPRO_EE_NAME_LENGTH] = "";
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    print.dbg("%s: node count = %u, eeName %s", __func__, count, eeName);
    if (count == 0 || !aaFits(list.size(), sizeof count, sizeof(u32), count))
        return;
    std::vector<TAaSysComNid> nodes;
    for (u32 i = 1; i <= count; ++i) {
        nodes.push_back(TAaSysComNid(list.as<u32>(i * sizeof(u32))));
        print.dbg("%s: node 0x%04X, eeName %s", __func__, nodes.back(), eeName);
    }
    unRegisterServicesIf([&](const Record& service) {
        const bool isGone =
            !aaSysComIsOwnNode(nodeOf(service)) && !std::ranges::count(nodes, nodeOf(service));
        if (isGone)
            print.inf("%s: registered node 0x%04X not in node list -> unregister service",
                      "unRegisterServiceNode", nodeOf(service));
        return isGone;
    });
}

void svcRegMasterNodeListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || length != sizeof(TAaSysComNid))
        return print.wrn("%s: Invalid argument: name = %p, value = %p, length = %u", __func__, name, value,
                         length);
    const TAaSysComNid master = aaLoad<TAaSysComNid>(value), known = AaSysComSicadGetNid(masterSvcRegSicad);
    if (master && known && master != known) {
        print.wrn("%s: Changing of master node identifier is not supported, oldMasterNid: 0x%04X, masterNid: "
                  "0x%04X",
                  __func__, known, master);
    } else if (master && !known) {
        masterSvcRegSicad = AaSysComSicadGet(AACONFIG_SVC_REG_CPID, master);
        if (masterSvcRegSicad == mySicad)
            publishSvcRegReDistribute(EAaSysMbZone_Global);
    } else if (!master && known) {
        masterSvcRegSicad = 0;
    }
    print(svcRegLogSeverity(), "%s: mySicad: 0x%08X, masterNid: 0x%04X, masterSvcRegSicad: 0x%08X", __func__,
          mySicad.load(), master, masterSvcRegSicad.load());
}

void publishSvcRegReDistribute(u32 zone)
{
    void* request = AaSysMbPrepare(0, AACONFIG_SVC_REG_RESEND_PUBLIC_MSG, mySicad,
                                   EAaSysMbPublMode_KeptPerPublisher, zone);
    if (!request)
        print.err("%s: AaSysMbPrepare for AACONFIG_SVC_REG_RESEND_PUBLIC_MSG failed", __func__);
    else if (const u32 result = AaSysMbPublish(&request))
        print.err("%s: AaSysMbPublish for AACONFIG_SVC_REG_RESEND_PUBLIC_MSG failed, ret = %d", __func__,
                  result);
}

} // namespace AaConfig::Svc
