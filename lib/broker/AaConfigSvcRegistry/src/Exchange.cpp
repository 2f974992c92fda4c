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

// Offers whose withdrawal this registry has received. A withdrawal comes through the broker, but a collector
// sends its copy of an offer directly, so an outdated copy may arrive after the withdrawal. But it may also
// be a new offer whose registration was lost. So the registry doubts such a copy, and asks the collector
// again after a second, when the collector should have the withdrawal, too. Only the registry's EU uses
// these.
using Id = std::pair<Key, Owner>;
std::set<Id>& withdrawn = *new std::set<Id>;
std::map<TAaSysComSicad, std::vector<Id>>& doubted = *new std::map<TAaSysComSicad, std::vector<Id>>;
u64 doubtedAt = 0;

// Offers about which other registries may be wrong: those of ended processes, and copies from a collector
// that this registry knows better. It publishes the current state of each offer whose record here is wrong.
// The next one follows when the last one has come back through the broker, or after a second, so that the
// brokers are not flooded. Only the registry's EU uses these.
Records& claims = *new Records;
u64 correctedAt = 0; // 0: the last correction has come back

bool comesBack(const char* function, const AaMessage& message, const Record& record)
{
    if (message.sender() != mySicad)
        return false;
    correctedAt = 0;
    print.dbg("%s: discard msg published to originator (name '%s', major version '%u', minor version '0x%X')",
              function, record.name, record.majorVersion, record.minorVersion);
    return true;
}

// Whether this registry knows the offer better than the collector that sent a copy. A process knows its own
// offers best, a node's collector those of its node, and the master's collector those of all nodes.
bool knowsBetter(const Record& copy, TAaSysComSicad collector)
{
    const TAaSysComNid node = nodeOf(copy);
    const bool isOwn = aaSysComIsOwnNode(node);
    return (isOwn && copy.eeId == AaProEeCurrent()) ||
           (isCollector(mySicad) && node != AaSysComSicadGetNid(collector) &&
            (isOwn || mySicad == masterSvcRegSicad));
}

bool isToBeSent(const Offer& offer, TAaSysComSicad asker)
{
    const bool isOwn = offer.origin == Origin::ThisProcess;
    if (offer.scope == EAaConfigSvcScope_GLOBAL)
        return isOwn || mySicad == masterSvcRegSicad || (isCollector(mySicad) && asker == masterSvcRegSicad);
    return offer.scope == EAaConfigSvcScope_CE && nodeOf(offer) == AaSysComSicadGetNid(asker) &&
           (isOwn || isCollector(mySicad));
}

// Offers still to be sent to each requester. Only the registry's EU uses it.
std::map<TAaSysComSicad, Records>& unsent = *new std::map<TAaSysComSicad, Records>;

void resendSvcRegPublicMsgs(TAaSysComSicad asker)
{
    Records& offers = unsent[asker];
    offers.clear();
    forEachOffer([&](const Offer& offer) {
        if (isToBeSent(offer, asker))
            offers.push_back(offer);
    });
}

void resendTo(TAaSysComSicad asker, Record service)
{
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
    if (!record || comesBack(__func__, message, *record) || !AaSysComSicadGetCpid(record->sicad))
        return;
    if (record->scope == EAaConfigSvcScope_CE && !aaSysComIsOwnNode(nodeOf(*record)))
        return print.dbg("%s: discard msg with CE scope from other node (name '%s', major version '%u', "
                         "minor version '0x%X', scope '%u', sicad '0x%08X')",
                         __func__, record->name, record->majorVersion, record->minorVersion, record->scope,
                         record->sicad);
    // The owner publishes its offers. Only collectors send copies of other processes' offers.
    const TAaSysComSicad sender = message.sender();
    const bool isCopy = record->resend && isCollector(sender);
    if (isCopy && knowsBetter(*record, sender)) {
        if (claims.empty())
            correctedAt = aaNow(); // the offer may be new, and on its way here
        claims.push_back(*record);
        return;
    }
    const Id id(keyOf(*record), ownerOf(*record));
    // The master's collector publishes such a copy for all nodes, so the owner can correct it.
    const bool isMaster = mySicad == masterSvcRegSicad;
    if (isCopy && record->resend == toAsker && !isMaster && withdrawn.contains(id)) {
        doubted[sender].push_back(id);
        doubtedAt = aaNow();
        return;
    }
    withdrawn.erase(id);
    const TAaSysComNid node = isCopy ? nodeOf(*record) : AaSysComSicadGetNid(sender);
    if (registerService({*record, aaSysComIsOwnNode(node) ? Origin::ThisNode : Origin::OtherNode}) !=
        EAaConfigRet_Ok)
        return;
    // Processes that already have the master's answer also need services that the master learns later.
    if (record->resend && record->scope == EAaConfigSvcScope_GLOBAL && isMaster) {
        record->resend = toAll;
        publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, *record);
    }
}

void handleSvcRegPublicUnReg(AaMessage& message)
{
    const auto record = readRecord(message);
    if (!record)
        return;
    const AaMutexLock lock(changing); // the offer that is looked at is the one that is removed
    // A correction by another registry may be wrong, and an own withdrawal may be older than the offer.
    const bool isOwn = comesBack(__func__, message, *record);
    bool isOffered = false;
    if (isOwn || record->resend)
        visitOffer(*record, [&](const Offer& offer) {
            isOffered = offer.origin == Origin::ThisProcess;
            if (isOffered)
                publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, offer);
        });
    if (isOffered)
        return;
    constexpr size_t most = 5000;
    if (withdrawn.size() >= most)
        withdrawn.clear();
    withdrawn.emplace(keyOf(*record), ownerOf(*record));
    // Another process has withdrawn this process's offer. Its message may have overtaken the offer elsewhere.
    if (const auto offer = unRegisterService(*record, false); offer && offer->origin == Origin::ThisProcess)
        publishWithdrawal(*offer);
}

// Publishes the current state of the offer if the record is wrong. Returns true in this case.
static bool correct(Record claim)
{
    bool isOffered = false, isRight = false;
    claim.resend = toAll;
    visitOffer(claim, [&](const Offer& offer) {
        isOffered = true;
        isRight = isSame(offer, claim);
        claim.sicad = offer.sicad;
        if (!isRight)
            publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, claim);
    });
    if (!isOffered)
        publishRecord(AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, claim);
    return !isRight;
}

void handleSvcRegResendPublicReg(AaMessage& request)
{
    const TAaSysComSicad asker = request.sender();
    if (asker == mySicad)
        return;
    if (isCollector(asker))
        askCollector(asker);
    resendSvcRegPublicMsgs(asker);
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
            visitOffer(services.back(), [=](const Offer& offer) { resendTo(asker, offer); });
    std::erase_if(unsent, [](const auto& entry) { return entry.second.empty(); });
    const u64 now = aaNow();
    static u64 lookedAt = 0;
    if (isCollector(mySicad) && now - lookedAt >= aaSecond) {
        lookedAt = now;
        std::map<std::pair<Origin, TAaProEeId>, bool> ended; // a process may offer hundreds of services
        const auto isGone = [&](const Offer& offer) {
            const auto [process, isNew] = ended.try_emplace({offer.origin, offer.eeId});
            if (isNew)
                process->second = isOfEnded(offer);
            return process->second;
        };
        std::ranges::copy(unRegisterServicesIf(isGone), std::back_inserter(claims));
    }
    if (now - doubtedAt >= aaSecond)
        for (const auto& [collector, ids] : std::exchange(doubted, {})) {
            for (const Id& id : ids)
                withdrawn.erase(id);
            askCollector(collector);
        }
    for (; !claims.empty() && now - correctedAt >= aaSecond; claims.pop_back())
        if (correct(claims.back()))
            correctedAt = now;
    if (!unsent.empty() || !claims.empty() || !doubted.empty())
        return pauseUs;
    return isCollector(mySicad) ? u32(aaSecond / 1000) : AASYSCOM_WAIT_FOREVER;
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
    unRegisterServicesIf([&](const Offer& service) {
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
