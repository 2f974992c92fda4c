// Passing requests on to the slaves.
#include "AaClock.h"
#include "AaSysComAsk.h"
#include "AaSysComPacing.h"
#include "Print.h"
#include "RadProxy.h"
#include <unistd.h>

namespace AaConfig::Rad::Proxy {
namespace {

using SetReq = SAaConfigSetRadParamsReq;
using ExtSetReq = SAaConfigRadParamsExtSetReq;

constexpr u64 patience = 5 * aaSecond;
constexpr TAaSysComMsgId answerIds[] = {AACONFIG_RAD_SET_PARAMS_RESP_MSG,
                                        AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG};

Slaves onNode(Slaves slaves, u32 node)
{
    std::erase_if(slaves, [=](TAaSysComSicad slave) { return AaSysComSicadGetNid(slave) != node; });
    return slaves;
}

bool isFirstOfNode(const Slaves& slaves, TAaSysComSicad slave)
{
    return *slaves.lower_bound(AaSysComSicadGet(0, AaSysComSicadGetNid(slave))) == slave;
}

AaMessage receiveAnswer(u32 microseconds)
{
    AaMessage answer(aaSysComReceiveOnly(microseconds, answerIds));
    toHostOrder(answer);
    return answer;
}

} // namespace

bool RadProxy::doSlavesKeepUp(u32 domain) const
{
    const u64 end = aaNow() + aaSecond;
    for (const TAaSysComSicad slave : slavesOf(domain))
        for (; !aaSysComKeepsUp(slave); usleep(1000))
            if (aaNow() >= end) {
                print.wrn("%s: slave 0x%08X leaves its messages unread, change of domain 0x%X refused",
                          __func__, slave, domain);
                return false;
            }
    return true;
}

bool RadProxy::sendSet(AaMessage set, TAaSysComSicad sender)
{
    if (const auto slave = slaves_.find(set.receiver()); slave != slaves_.end())
        if (++slave->second.owedAnswers; !slave->second.owedSince)
            slave->second.owedSince = aaNow();
    return set.send(sender);
}

// From the master, with one word of the payload replaced.
bool RadProxy::forwardReqMsgCopy(const AaMessage& request, TAaSysComMsgId id, TAaSysComSicad slave,
                                 size_t offset, u32 word)
{
    AaMessage copy(AaSysComMsgCreateCopyTo(request.get(), slave));
    if (!copy) {
        print.err("%s: Failed to create message copy", __func__);
        return false;
    }
    AaSysComMsgSetId(copy.get(), id);
    aaStore(copy.payload() + offset, word);
    return sendSet(std::move(copy), AaSysComSicadGet(AACONFIG_RAD_MASTER_CPID, AaSysComGetOwnNid()));
}

bool RadProxy::noteAnswer(const AaMessage& answer)
{
    const auto [domain, status] = answer.as<SAaConfigSetRadParamsResp>();
    print.dbg("%s: Received %s for domain 0x%X, receiver 0x%X, sender 0x%X, status 0x%X", __func__,
              answer.id() == AACONFIG_RAD_SET_PARAMS_RESP_MSG ? "AACONFIG_RAD_SET_PARAMS_RESP_MSG"
                                                              : "AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG",
              domain, answer.receiver(), answer.sender(), status);
    const auto slave = slaves_.find(answer.sender());
    if (slave == slaves_.end() || !slave->second.owedAnswers || --slave->second.owedAnswers)
        return false;
    slave->second.owedSince = 0;
    return true;
}

u32 RadProxy::callSilent()
{
    constexpr u32 mostCalls = 12; // a longer outage is noticed, and it registers anew
    u32 wait = AASYSCOM_WAIT_FOREVER;
    for (auto& [address, slave] : slaves_) {
        if (!slave.owedSince || slave.calls == mostCalls || aaSysComIsOwnNode(AaSysComSicadGetNid(address)))
            continue;
        wait = u32(patience / 1000);
        if (aaNow() - slave.owedSince < patience)
            continue;
        slave.owedSince = aaNow();
        ++slave.calls;
        AaMessage::create(AACONFIG_RAD_MASTER_IND_MSG, 0, address)
            .send(AaSysComSicadGet(AACONFIG_RAD_MASTER_CPID, AaSysComGetOwnNid()));
    }
    return wait;
}

bool RadProxy::writesFiles(u32 domain, TAaSysComSicad slave) const
{
    const Slaves& slaves = slavesOf(domain);
    return slaves.contains(slave) && isFirstOfNode(slaves, slave) &&
           !aaSysComIsOwnNode(AaSysComSicadGetNid(slave));
}

void RadProxy::takeLateAnswers()
{
    while (const AaMessage answer = receiveAnswer(0))
        noteAnswer(answer);
}

u32 RadProxy::awaitAnswer(const char* name, u32 domain, const Slaves& deciding)
{
    const u64 end = aaNow() + patience;
    for (u64 now; (now = aaNow()) < end;) {
        const AaMessage answer = receiveAnswer(u32((end - now) / 1000));
        if (!answer)
            break;
        if (!noteAnswer(answer) || !deciding.contains(answer.sender()))
            continue;
        const auto response = answer.as<SAaConfigSetRadParamsResp>();
        if (answer.size() >= sizeof response && response.domain == domain)
            return response.status;
        print.wrn("%s: Failed to get %s payload", __func__, name);
        return EAaConfigRadParamStatus_Failed;
    }
    print.wrn("%s: Timeout for %s", __func__, name);
    for (const TAaSysComSicad slave : deciding)
        slaves_.at(slave).owedAnswers = 0; // they may be lost
    return EAaConfigRadParamStatus_Timeout;
}

u32 RadProxy::informDomainSlavesAboutParamsChange(const AaMessage& message)
{
    const auto request = message.as<SetReq>();
    const Slaves& slaves = slavesOf(request.domain);
    if (slaves.empty())
        return EAaConfigRadParamStatus_Failed;
    takeLateAnswers();
    for (const TAaSysComSicad slave : slaves) {
        const bool writesFile =
            isFirstOfNode(slaves, slave) && !aaSysComIsOwnNode(AaSysComSicadGetNid(slave));
        const u32 type = writesFile ? request.settingType : u32(EAaConfigRadSettingType_Dynamic);
        const bool isSent =
            isFactory(request.settingType)
                ? forwardReqMsgCopy(message, message.id(), slave, offsetof(SetReq, noOfParams), 0)
                : forwardReqMsgCopy(message, message.id(), slave, offsetof(SetReq, settingType), type);
        if (!isSent)
            return EAaConfigRadParamStatus_Failed;
    }
    return awaitAnswer("AACONFIG_RAD_SET_PARAMS_RESP_MSG", request.domain, slaves);
}

void RadProxy::informDomainSlavesAboutParamsChangeSync(const AaMessage& message)
{
    const auto request = message.as<SetReq>();
    const TAaSysComSicad sender = message.sender();
    const TAaSysComNid node = AaSysComSicadGetNid(sender);
    if (slavesOf(request.domain).empty())
        return print.wrn(
            "%s: domain %u not registered (AACONFIG_RAD_SYNC_NODE_PARAMS_REQ_MSG received from 0x%X)",
            __func__, request.domain, sender);
    const Slaves slaves = onNode(slavesOf(request.domain), node);
    if (slaves.empty())
        return print.wrn(
            "%s: Node 0x%04X not found for domain=%u AACONFIG_RAD_SYNC_NODE_PARAMS_REQ_MSG sender=0x%08X",
            __func__, node, request.domain, sender);
    const u32 count = isFactory(request.settingType) ? 0 : request.noOfParams;
    for (const TAaSysComSicad slave : slaves)
        if (slave != sender && !forwardReqMsgCopy(message, AACONFIG_RAD_SET_PARAMS_REQ_MSG, slave,
                                                  offsetof(SetReq, noOfParams), count))
            return;
}

u32 RadProxy::handleExtSetReq(const AaMessage& message)
{
    const auto request = message.as<ExtSetReq>();
    const bool isLocal = request.scope == EAaConfigRadScope_Local;
    Slaves slaves = slavesOf(request.domain);
    if (request.variant == EAaConfigRadVariant_ResetAllDomains)
        for (const auto& entry : slaves_)
            slaves.insert(entry.first);
    if (isLocal)
        slaves = onNode(slaves, request.node);

    takeLateAnswers();
    Slaves deciding;
    for (const TAaSysComSicad slave : slaves) {
        const u32 mask = isFirstOfNode(slaves, slave) ? request.mask : request.mask & currentBit;
        if (!mask)
            continue;
        if (!forwardReqMsgCopy(message, message.id(), slave, offsetof(ExtSetReq, mask), mask))
            return EAaConfigRadParamStatus_Failed;
        // What is stored for one node is stored nowhere else: only its writer knows how that went.
        if (!isLocal || mask == request.mask)
            deciding.insert(slave);
    }
    return deciding.empty() ? u32(EAaConfigRadParamStatus_Failed)
                            : awaitAnswer("AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG", request.domain, deciding);
}

bool RadProxy::handleExtGetReq(const AaMessage& message) const
{
    const auto request = message.as<SAaConfigRadParamsExtGetReq>();
    const Slaves slaves = onNode(slavesOf(request.domain), request.node);
    return !slaves.empty() &&
           AaMessage(AaSysComMsgCreateCopyTo(message.get(), *slaves.begin())).send(message.sender());
}

} // namespace AaConfig::Rad::Proxy
