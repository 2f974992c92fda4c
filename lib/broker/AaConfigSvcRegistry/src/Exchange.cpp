// What the registries tell each other.
#include "AaClock.h"
#include "AaForeignWords.h"
#include "AaSysComPacing.h"
#include "AaSysMb.h"
#include "Registry.h"
#include <algorithm>
#include <array>
#include <map>
#include <set>

namespace AaConfig::Svc {
namespace {

std::atomic<TAaSysComSicad> masterSvcRegSicad{0};
std::atomic<bool> masterSvcRegLost{false};

bool isCollector(TAaSysComSicad registry)
{
    return AaSysComSicadGetCpid(registry) == AACONFIG_SVC_REG_CPID;
}

using Services = std::map<Key, Record>;

TAaSysComSicad collectorOf(TAaSysComNid node)
{
    return AaSysComSicadGet(AACONFIG_SVC_REG_CPID, node);
}

class RecentChanges {
public:
    explicit RecentChanges(u64 keptAtLeast) : keptAtLeast_(keptAtLeast) {}

    void note(const Record& service)
    {
        constexpr size_t most = 5000;
        const AaMutexLock lock(mutex_);
        if (const u64 now = aaNow(); now - turned_ >= keptAtLeast_ || newer_.size() >= most) {
            older_ = std::exchange(newer_, {});
            turned_ = now;
        }
        newer_[keyOf(service)] = service;
    }
    void forget(const Key& key)
    {
        const AaMutexLock lock(mutex_);
        older_.erase(key);
        newer_.erase(key);
    }
    void forgetAll()
    {
        const AaMutexLock lock(mutex_);
        older_.clear();
        newer_.clear();
    }
    bool contains(const Record& service)
    {
        const AaMutexLock lock(mutex_);
        return std::ranges::any_of(std::array{&older_, &newer_}, [&](const Services* services) {
            const auto known = services->find(keyOf(service));
            return known != services->end() && known->second.eeId == service.eeId;
        });
    }
    Services all()
    {
        const AaMutexLock lock(mutex_);
        Services all = newer_;
        all.insert(older_.begin(), older_.end());
        return all;
    }

private:
    const u64 keptAtLeast_;
    std::mutex mutex_;
    Services older_, newer_;
    u64 turned_ = 0;
};

// A withdrawal comes through the broker, a collector's copy directly: the copy may be the older news and
// still arrive later. Who has heard the withdrawal also hears of a new registration, and needs no copy.
RecentChanges& withdrawals = *new RecentChanges(60 * aaSecond);

// What this process has told all nodes, and in the collector also what its node's processes have withdrawn:
// it speaks for those that have ended. Some nodes may not have heard it.
RecentChanges& changes = *new RecentChanges(300 * aaSecond);

// Touched by the registry's EU alone: what it has yet to tell all nodes again, and when it has told the last
// one, 0 once that has come back. So all processes together are no faster than the brokers.
Services& changesToTell = *new Services;
u64 toldAt = 0;

// The processes that have told their node's collector what they offer. Touched by the registry's EU alone.
std::set<u32>& offerers = *new std::set<u32>;

// What a process tells the collector of its node.
bool isToldByOwnProcess(const AaMessage& message)
{
    return isCollector(mySicad) && aaSysComIsOwnNode(AaSysComSicadGetNid(message.sender()));
}

std::optional<Record> recordOfAnother(const char* function, const AaMessage& message)
{
    const auto record = readRecord(message);
    if (!record || message.sender() != mySicad)
        return record;
    toldAt = 0;
    print.dbg("%s: discard msg published to originator (name '%s', major version '%u', minor version '0x%X')",
              function, record->name, record->majorVersion, record->minorVersion);
    return std::nullopt;
}

bool isToBeTold(const Record& service, TAaSysComSicad asker)
{
    const bool isOwn = isOfThisProcess(service);
    if (service.scope == EAaConfigSvcScope_GLOBAL)
        return isOwn || mySicad == masterSvcRegSicad ||
               (isCollector(mySicad) && asker == collectorOf(nodeOf(service)));
    return service.scope == EAaConfigSvcScope_CE && nodeOf(service) == AaSysComSicadGetNid(asker) &&
           (isOwn || isCollector(mySicad));
}

// What who has asked has yet to be told, the next one last. Touched by the registry's EU alone.
std::map<TAaSysComSicad, std::vector<Key>>& untold = *new std::map<TAaSysComSicad, std::vector<Key>>;

void resendSvcRegPublicMsgs(TAaSysComSicad asker)
{
    std::vector<Key> services;
    forEachService([&](const Record& service) {
        if (isToBeTold(service, asker))
            services.push_back(keyOf(service));
    });
    std::ranges::reverse(services);
    untold[asker] = std::move(services);
}

void resendTo(TAaSysComSicad asker, Record service)
{
    if (!isToBeTold(service, asker))
        return;
    service.resend = 1;
    print.dbg("%s: send registered service '%s', major version '%u', minor version '0x%X', scope '%u', "
              "sicad '0x%08X' to sicad '0x%08X'",
              "resendSvcRegPublicMsgs", service.name, service.majorVersion, service.minorVersion,
              service.scope, service.sicad, asker);
    if (!sendRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, service, asker))
        print.err("%s: AaSysComMsgCreate for AACONFIG_SVC_REG_PUBLIC_REG_MSG failed", "sendSvcRegMsg");
}

// Only the own node's collector and the master's are asked in return; they do not ask again, so it ends
// there.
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
    const auto record = recordOfAnother(__func__, message);
    if (!record || !record->sicad)
        return;
    if (record->scope == EAaConfigSvcScope_CE && !aaSysComIsOwnNode(nodeOf(*record)))
        return print.dbg("%s: discard msg with CE scope from other node (name '%s', major version '%u', "
                         "minor version '0x%X', scope '%u', sicad '0x%08X')",
                         __func__, record->name, record->majorVersion, record->minorVersion, record->scope,
                         record->sicad);
    // Another node still knows what a process of this one had offered, and may have missed its withdrawal.
    if (record->resend && isCollector(mySicad) && !isToldByOwnProcess(message) &&
        aaSysComIsOwnNode(nodeOf(*record))) {
        changesToTell[keyOf(*record)] = *record;
        return;
    }
    // This process knows best what it offers, and a node's collector what its processes have withdrawn.
    if (record->resend &&
        (isOfThisProcess(*record) ||
         (isCollector(message.sender()) && (withdrawals.contains(*record) || changes.contains(*record)))))
        return;
    withdrawals.forget(keyOf(*record));
    if (isToldByOwnProcess(message))
        offerers.insert(record->eeId);
    // Who has had the global collector's answer already hears of a service that it learns later.
    if (registerService(*record, Origin::Message) == EAaConfigRet_Ok && record->resend &&
        record->scope == EAaConfigSvcScope_GLOBAL && mySicad == masterSvcRegSicad)
        publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, *record);
}

static void tellIfOwn(const Key& key)
{
    visitService(key, [](const Record& service) {
        if (isOfThisProcess(service) && service.scope != EAaConfigSvcScope_EE)
            publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, service);
    });
}

void handleSvcRegPublicUnReg(AaMessage& message)
{
    const auto record = recordOfAnother(__func__, message);
    if (!record)
        return;
    withdrawals.note(*record);
    if (isToldByOwnProcess(message) && record->scope == EAaConfigSvcScope_GLOBAL)
        changes.note(*record);
    bool isMeant = !record->resend; // told again, it leaves alone what others have registered meanwhile
    visitService(keyOf(*record), [&](const Record& known) {
        isMeant |= known.eeId == record->eeId && nodeOf(known) == AaSysComSicadGetNid(message.sender());
    });
    if (isMeant)
        unRegisterService(*record, Origin::Message);
    tellIfOwn(keyOf(*record)); // the others may have dropped it, or not have taken it
}

void noteChange(const Record& service)
{
    changes.note(service);
}

// As it is now. False when that is the task of another process, which still lives.
static bool tellChange(const Key& key, Record service)
{
    if (service.eeId != AaProEeCurrent() && aaThreadAlive(service.eeId))
        return false;
    bool isOffered = false;
    visitService(key, [&](const Record& known) {
        isOffered = known.eeId == service.eeId && aaSysComIsOwnNode(nodeOf(known));
    });
    if (!isOffered) {
        service.sicad = 0;
        service.resend = 1;
        publishRecord(AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, service);
    }
    tellIfOwn(key); // it may have been registered meanwhile
    return true;
}

static void withdrawForTheEnded()
{
    std::erase_if(offerers, [](u32 process) {
        if (aaThreadAlive(process))
            return false;
        const auto isItsOwn = [=](const Record& service) {
            return service.eeId == process && aaSysComIsOwnNode(nodeOf(service));
        };
        for (const Record& service : unRegisterServicesIf(isItsOwn)) {
            noteChange(service);
            changesToTell[keyOf(service)] = service;
        }
        return true;
    });
}

void forgetWithdrawals()
{
    withdrawals.forgetAll();
}

void handleSvcRegResendPublicReg(AaMessage& request)
{
    const TAaSysComSicad asker = request.sender();
    if (asker == mySicad)
        return;
    if (isCollector(asker))
        askCollector(asker);
    if (asker == masterSvcRegSicad && masterSvcRegLost.exchange(false))
        republishSvcRegPublicMsgs(EAaConfigSvcScope_GLOBAL);
    else
        resendSvcRegPublicMsgs(asker);
    // The master asks again after each loss. Each node's collector then checks what this one knows of its
    // node.
    if (asker != masterSvcRegSicad || !isCollector(mySicad))
        return;
    std::set<TAaSysComSicad> owners;
    forEachService([&](const Record& service) {
        if (!aaSysComIsOwnNode(nodeOf(service)))
            owners.insert(collectorOf(nodeOf(service)));
    });
    for (const TAaSysComSicad owner : owners)
        resendSvcRegPublicMsgs(owner);
}

// As much as it reads: all services to all applications that start at once may be more than the pool has room
// for.
u32 tellServices()
{
    constexpr u32 pauseUs = 10'000;
    for (auto& [asker, services] : untold)
        for (; !services.empty() && aaSysComKeepsUp(asker); services.pop_back())
            visitService(services.back(), [=](const Record& service) { resendTo(asker, service); });
    std::erase_if(untold, [](const auto& entry) { return entry.second.empty(); });
    const u64 now = aaNow();
    static u64 lookedAt = 0;
    if (now - lookedAt >= aaSecond) {
        lookedAt = now;
        withdrawForTheEnded();
    }
    while (!changesToTell.empty() && now - toldAt >= aaSecond) {
        const auto change = changesToTell.extract(changesToTell.begin());
        if (tellChange(change.key(), change.mapped()))
            toldAt = now;
    }
    if (!untold.empty() || !changesToTell.empty())
        return pauseUs;
    return offerers.empty() ? AASYSCOM_WAIT_FOREVER : u32(aaSecond / 1000);
}

void handleNodeList(AaMessage& list)
{
    if (aaIsForeignNumber(list, list.as<u32>()))
        aaTurnWords(list);
    const u32 count = list.as<u32>();
    static auto& lastNodes = *new std::vector<TAaSysComNid>;
    static auto& known = *new std::set<TAaSysComNid>; // all that have ever been there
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
    const auto isBack = [](TAaSysComNid node) {
        return known.contains(node) && !std::ranges::count(lastNodes, node);
    };
    // One was away, perhaps without knowing it, or the broker has noticed that one has missed something.
    if (nodes == lastNodes || std::ranges::any_of(nodes, isBack))
        for (const auto& [key, change] : changes.all())
            changesToTell[key] = change;
    known.insert(nodes.begin(), nodes.end());
    lastNodes = nodes;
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
        masterSvcRegLost = true;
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

void republishSvcRegPublicMsgs(u32 scope)
{
    forEachService([=](Record service) {
        if (service.scope != scope || !isOfThisProcess(service))
            return;
        print.dbg("%s: publish %s registered service '%s', major version '%u', minor version '0x%X', sicad "
                  "'0x%08X'",
                  "republishSvcRegPublicMsgs", scope == EAaConfigSvcScope_CE ? "local" : "global",
                  service.name, service.majorVersion, service.minorVersion, service.sicad);
        service.resend = 1;
        publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, service);
    });
}

} // namespace AaConfig::Svc
