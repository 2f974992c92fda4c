// Registers the domains of this process with the master. Each indication from a master registers all of them
// again. It comes when a master starts, and when this node may have missed something.
//
// One lock protects the list of domains and the master's address, so a domain that is added while a master
// announces itself is registered, too. Don't send while holding the lock: a registration reads the parameter
// table, and callbacks may register domains.
#include "AaClock.h"
#include "AaConfigTag.h"
#include "AaStartupMode.h"
#include "AaTagNames.h"
#include "Slave.h"

void (*aaConfigRadRegisterDomainToMaster)(u32) = AaConfigRadRegisterDomainToMaster;
void (*aaConfigRadUnRegisterDomainFromMaster)(u32) = AaConfigRadUnRegisterDomainFromMaster;
void (*aaConfigRadSlavePrepareShutdown)(void) = AaConfigRadSlavePrepareShutdown;

namespace AaConfig::Rad {

std::atomic<TAaSysComSicad> masterSicad{0};

namespace {

constexpr u32 protocolVersion = 11;

constinit std::mutex mutex;
struct Domain {
    u32 number;
    u32 unanswered = 0; // messages of its registration without an answer
    bool isLate = false;
    bool wasRegistered = false;
};
std::vector<Domain>& domains = *new std::vector<Domain>; // complete ones, in the order of their registration
bool isLeaving = false;                                  // the process is stopping and accepts no master

std::vector<Domain>::iterator find(u32 domain)
{
    return std::ranges::find(domains, domain, &Domain::number);
}

std::string synchedTag(u32 domain)
{
    char name[AACONFIG_TAG_NAME_SIZE];
    AaConfigRadGetDomainSynchedTagString(name, sizeof name, domain);
    return name;
}

bool deleteSynchedTag(u32 domain)
{
    const std::string tag = synchedTag(domain);
    return !AaConfigTagIsSet(tag.c_str()) || AaConfigTagDelete(tag.c_str()) == EAaConfigRet_Ok;
}

// Sends all parameters of a domain, in several messages if necessary. The master answers each message.
bool sendRegistrationRequest(u32 domain, TAaSysComSicad master)
{
    using Request = AaConfig_RadDomainRegistrationReq;
    std::vector<SAaConfigRadSyncParams> params;
    for (const SAaConfigRadParamData& param : aaConfigRadSnapshot(domain))
        params.push_back({param.tag, sizeof(u32), param.defaultValue, param.currentValue});
    AaConfigRadGetAllFlashTags(params.data(), domain, u32(params.size()));
    const size_t most = (AaSysComMsgGetMaxPayload() - sizeWith<Request>(0)) / sizeof(Request::params);
    if (!params.empty()) {
        const AaMutexLock lock(mutex);
        if (const auto known = find(domain); known != domains.end())
            *known = {domain, u32((params.size() - 1) / most + 1), false, known->wasRegistered};
    }
    for (std::span rest(params); !rest.empty();) {
        const auto piece = rest.first(std::min(most, rest.size()));
        rest = rest.subspan(piece.size());
        if (!messageWith(AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG, Request{slaveSicad, domain, protocolVersion},
                         {piece.begin(), piece.end()}, master)
                 .send(slaveSicad))
            return false;
    }
    return true;
}

bool isLastAnswer(u32 domain)
{
    const AaMutexLock lock(mutex);
    const auto known = find(domain);
    return known == domains.end() || !known->unanswered || --known->unanswered == 0;
}

// Sends the values only to a real master. A stand-in with another CPID gets an indication without values.
void AaConfigRadSlaveSendDomainRegistration(u32 domain, TAaSysComSicad master)
{
    print.dbg("%s: Sending domain registration for domain %u, from 0x%08X to 0x%08X", __func__, domain,
              slaveSicad.load(), master);
    if (AaSysComSicadGetCpid(master) == AACONFIG_RAD_MASTER_CPID) {
        if (!sendRegistrationRequest(domain, master))
            print.err("%s: Could not create AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG for domain %u", __func__,
                      domain);
        return;
    }
    const SAaConfigRadDomainRegistrationInd indication{domain, protocolVersion};
    if (!AaMessage::with(AACONFIG_RAD_DOMAIN_REGISTER_IND_MSG, indication, master).send(slaveSicad))
        print.err("%s: Could not create AACONFIG_RAD_DOMAIN_REGISTER_IND_MSG for domain %u", __func__,
                  domain);
}

bool isFirstRegistration(u32 domain)
{
    const AaMutexLock lock(mutex);
    const auto known = find(domain);
    return known != domains.end() && !std::exchange(known->wasRegistered, true);
}

void handleMasterOffline()
{
    std::vector<Domain> unregistered;
    {
        const AaMutexLock lock(mutex);
        masterSicad = 0;
        for (Domain& domain : domains)
            domain.unanswered = 0;
        unregistered = domains;
    }
    for (const Domain& domain : unregistered)
        if (!deleteSynchedTag(domain.number))
            print.err("%s: Could not delete synchronization tag for domain %u", __func__, domain.number);
}

} // namespace

void handleMasterInd(AaMessage& indication)
{
    const TAaSysComSicad sender = indication.sender();
    print.dbg("%s: sender == 0x%08X", __func__, sender);
    if (sender == slaveSicad)
        return handleMasterOffline();
    disownPredecessor(sender);
    std::vector<Domain> all;
    {
        const AaMutexLock lock(mutex);
        // Within a node no message gets lost, so one registration is enough.
        if (isLeaving || (sender == masterSicad && aaSysComIsOwnNode(AaSysComSicadGetNid(sender))))
            return;
        masterSicad = sender;
        all = domains;
    }
    if (!AaConfigTagIsSet(aaTagMasterNid))
        AaConfigTagSetU16(aaTagMasterNid, AaSysComSicadGetNid(sender));
    leaveResetIndWithCe();
    reportDeadAgain();
    for (const Domain& domain : all)
        AaConfigRadSlaveSendDomainRegistration(domain.number, sender);
}

u32 repeatUnanswered()
{
    constexpr u64 pause = 5 * aaSecond;
    static u64 lastLook = aaNow();
    const u64 now = aaNow();
    if (now - lastLook < pause)
        return u32((pause - (now - lastLook)) / 1000) + 1;
    lastLook = now;
    std::vector<u32> lost;
    TAaSysComSicad master;
    bool isMasterMissed;
    {
        const AaMutexLock lock(mutex);
        master = masterSicad;
        isMasterMissed = !master && !isLeaving;
        // Within a node no message gets lost, and repeats for a stalled daemon would use up the message pool.
        // A second answer would undo what was set after the first, so repeat only late registrations.
        const bool canBeLost = master && !aaSysComIsOwnNode(AaSysComSicadGetNid(master));
        for (Domain& domain : domains)
            if (domain.unanswered && std::exchange(domain.isLate, true) && canBeLost)
                lost.push_back(domain.number);
    }
    u32 isServerOnline = 0;
    if (isMasterMissed && AaConfigTagGetU32(aaTagBrokerServerOnline, &isServerOnline) == EAaConfigRet_Ok &&
        isServerOnline)
        subscribeToMaster();
    for (const u32 domain : lost)
        AaConfigRadSlaveSendDomainRegistration(domain, master);
    return u32(pause / 1000);
}

void handleDomainRegisterRsp(AaMessage& message)
{
    print.dbg("%s: SICAD 0x%x", __func__, slaveSicad.load());
    const auto response = message.as<SAaConfigRadDomainRegistrationRsp>();
    const auto params = recordsOf<SAaConfigRadDomainRegistrationRsp>(message);
    const u32 domain = response.domain;
    if (!params || domain >= u32(AaConfigRadGetMaxDomainCount()))
        return print.err("%s: msg payload is NULL, Synch Domain registration failed", __func__);
    const bool isWhole = isLastAnswer(domain);
    if (response.status == EAaConfigRadRegistrationStatus_Failure)
        return print.err("%s: Synch Domain registration for Domain %u failed", __func__, domain);
    if (response.status != EAaConfigRadRegistrationStatus_Success)
        return print.err("%s: Received unknown status %u for Domain %u, registration failed", __func__,
                         response.status, domain);

    print.dbg("%s: Synch Domain registration for Domain %u SICAD 0x%x OK", __func__, domain,
              slaveSicad.load());
    print.dbg("%s: Set %u parameters", __func__, response.noOfParams);
    for (const SAaConfigRadParams& param : *params)
        if (setValue(domain, param))
            print.dbg("%s: Parameter(0x%x) = 0x%x", __func__, param.tag, param.value);
        else
            print.err("%s: Could not write R&D tag 0x%08X", __func__, radTag(domain, param.tag));
    if (!params->empty())
        AaConfigRadNotifUpdateSubscribers(domain);
    if (!isWhole)
        return;
    // Values may have been changed for all nodes after this process read the global file, but before it
    // registered the domain. With the file's new values, the master decides again.
    if (isFirstRegistration(domain) && aaConfigRadUpdateFileValues(domain))
        return AaConfigRadSlaveSendDomainRegistration(domain, message.sender());
    if (AaConfigTagSetU32(synchedTag(domain).c_str(), 1))
        print.err("%s: Could not set registration tag for Domain %u", __func__, domain);
}

void handleDomainUnRegisterRsp(AaMessage& message)
{
    if (message.size() < sizeof(SAaConfigSetRadParamsResp))
        return print.err("%s: payload is NULL", __func__);
    const auto [domain, status] = message.as<SAaConfigSetRadParamsResp>();
    if (status == EAaConfigRadRegistrationStatus_Failure)
        return print.err("%s: Synch Domain unregistration for Domain %u failed", __func__, domain);
    if (status != EAaConfigRadRegistrationStatus_Success)
        return print.err("%s: Received unknown status %u for Domain %u, unregistration failed", __func__,
                         status, domain);
    print.dbg("%s: Synch Domain unregistration for Domain %u OK", __func__, domain);
    if (!deleteSynchedTag(domain))
        print.err("%s: Could not delete registration tag for Domain %u", __func__, domain);
}

} // namespace AaConfig::Rad

using namespace AaConfig::Rad;

u32 AaConfigRadSlaveGetMasterSicad(void)
{
    return masterSicad;
}

void AaConfigRadRegisterDomainToMaster(u32 domain)
{
    TAaSysComSicad master;
    {
        const AaMutexLock lock(mutex);
        if (find(domain) == domains.end())
            domains.push_back({domain});
        master = masterSicad;
    }
    if (master)
        AaConfigRadSlaveSendDomainRegistration(domain, master);
}

void AaConfigRadUnRegisterDomainFromMaster(u32 domain)
{
    const TAaSysComSicad own = slaveSicad;
    TAaSysComSicad master;
    {
        const AaMutexLock lock(mutex);
        std::erase_if(domains, [=](const Domain& known) { return known.number == domain; });
        master = masterSicad;
    }
    if (!master)
        return;
    print.dbg("%s: Processing domain unregistration for domain %u from slave 0x%08X", __func__, domain, own);
    print.dbg("%s: Sending domain unregistration from SicAd 0x%08X to 0x%08X", __func__, own, master);
    const SAaConfigRadDomainUnRegistrationReq request{own, domain};
    if (!AaMessage::with(AACONFIG_RAD_DOMAIN_UNREGISTER_REQ_MSG, request, master).send(own))
        print.err("%s: Could not create AACONFIG_RAD_DOMAIN_UNREGISTER_REQ_MSG for domain %u", __func__,
                  domain);
}

void AaConfigRadSlavePrepareShutdown(void)
{
    TAaSysComSicad master;
    {
        const AaMutexLock lock(mutex);
        isLeaving = true;
        master = masterSicad.exchange(0);
    }
    const bool isCe = AaStartupIsCeStartupMode();
    if (!master || (!isCe && AaProCeShutdownInProgressGet())) // then the CE reports the whole node
        return;
    const SAaConfigRadSlaveResetInd indication{slaveSicad, isCe ? EAaConfigRadResetMode_Node
                                                                : EAaConfigRadResetMode_Slave};
    AaMessage::with(AACONFIG_RAD_SLAVE_RESET_IND_MSG, indication, master).send(slaveSicad);
}
