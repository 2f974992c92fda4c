// Passes requests on to the slaves and counts their answers.
#include "AaSysComAsk.h"
#include "AaSysComPacing.h"
#include "Print.h"
#include "RadProxy.h"
#include <span>
#include <unistd.h>

namespace AaConfig::Rad::Proxy {
namespace {

using SetReq = SAaConfigSetRadParamsReq;
using ExtSetReq = SAaConfigRadParamsExtSetReq;

constexpr u32 noDomain = ~0u; // for a set without parameters, which only asks for an answer
constexpr TAaSysComMsgId answerIds[] = {AACONFIG_RAD_SET_PARAMS_RESP_MSG,
                                        AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG};

// The set is taken by value, so the caller's own set keeps its other nodes.
Slaves onNode(Slaves slaves, u32 node)
{
    std::erase_if(slaves, [=](TAaSysComSicad slave) { return AaSysComSicadGetNid(slave) != node; });
    return slaves;
}

// Relies on the order of the addresses: those of a node lie together, and process id 0 comes
// before them, so lower_bound finds the node's lowest slave. The set must contain slave, or there
// may be nothing to dereference.
bool isFirstOfNode(const Slaves& slaves, TAaSysComSicad slave)
{
    return *slaves.lower_bound(AaSysComSicadGet(0, AaSysComSicadGetNid(slave))) == slave;
}

TAaSysComSicad masterAddress()
{
    return AaSysComSicadGet(AACONFIG_RAD_MASTER_CPID, AaSysComGetOwnNid());
}

// Returns an empty message if no answer comes in time. A wait of 0 takes only what is already
// queued.
AaMessage receiveAnswer(u32 microseconds)
{
    AaMessage answer(aaSysComReceiveOnly(microseconds, answerIds));
    toHostOrder(answer);
    return answer;
}

} // namespace

bool RadProxy::doSlavesKeepUp(u32 domain) const
{
    // All slaves share this one second. Once it is over, a slave that keeps up still passes, but
    // one that lags is refused at once.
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

// Notes what the slave owes before sending. Two sets in a row give answers 2, with since at the
// time of the first. Because a set that could not be sent is counted too, its node is not taken
// for up to date and the slave is asked again later.
bool RadProxy::sendSet(u32 domain, TAaSysComSicad slave, AaMessage set)
{
    Debt& debt = debts_[{slave, domain}];
    if (!debt.since)
        debt.since = aaNow();
    ++debt.answers;
    sentAt_ = aaNow();
    return set.send(masterAddress());
}

// Sends a copy of the request, with one word of the payload replaced.
bool RadProxy::forwardReqMsgCopy(const AaMessage& request, TAaSysComMsgId id, u32 domain,
                                 TAaSysComSicad slave, size_t offset, u32 word)
{
    AaMessage copy(AaSysComMsgCreateCopyTo(request.get(), slave));
    if (copy) {
        AaSysComMsgSetId(copy.get(), id);
        aaStore(copy.payload() + offset, word);
    } else {
        print.err("%s: Failed to create message copy", __func__);
    }
    // A failed copy goes this way as well, so that the lost change is recorded as a debt.
    return sendSet(domain, slave, std::move(copy));
}

// Returns true if this was the last answer the slave owed for the domain. With two sets open, the
// first answer lowers the count to 1 and gives false, the second gives true. A count already set
// to 0 by a timeout stays there, so a late answer gives false.
bool RadProxy::noteAnswer(const AaMessage& answer)
{
    const auto [domain, status] = answer.as<SAaConfigSetRadParamsResp>();
    print.dbg("%s: Received %s for domain 0x%X, receiver 0x%X, sender 0x%X, status 0x%X", __func__,
              answer.id() == AACONFIG_RAD_SET_PARAMS_RESP_MSG ? "AACONFIG_RAD_SET_PARAMS_RESP_MSG"
                                                              : "AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG",
              domain, answer.receiver(), answer.sender(), status);
    const auto isCalled = [&](const auto& debt) {
        return debt.first.first == answer.sender() && debt.second.calledAt;
    };
    // An answer without a domain shows that a slave asked by callSilent() reads its messages
    // again. Its old debts are dropped first, then the changes it may have missed are sent for
    // each of its domains, which opens new debts.
    if (domain == noDomain && std::erase_if(debts_, isCalled))
        for (const auto& [held, slaves] : domains_)
            if (slaves.contains(answer.sender()))
                sendMissed(held, answer.sender());
    const auto known = debts_.find({answer.sender(), domain});
    if (known == debts_.end() || !known->second.answers || --known->second.answers)
        return false;
    // After patience has passed the debt stays, even with no answers left to count, so that
    // callSilent() asks the slave and the changes are sent again.
    if (aaNow() - known->second.since < patience) { // a late answer may hide that another set was lost
        debts_.erase(known);
        noteKnown(AaSysComSicadGetNid(answer.sender()));
    }
    return true;
}

// Records that a node has got all changes that were sent, if no answer from it is missing.
void RadProxy::noteKnown(TAaSysComNid node)
{
    const auto isOfNode = [=](TAaSysComSicad slave) { return AaSysComSicadGetNid(slave) == node; };
    // A debt in one domain holds back all domains of the node, because sentAt_ is a single time
    // for the sets to all slaves.
    if (std::ranges::any_of(debts_, [=](const auto& debt) { return isOfNode(debt.first.first); }))
        return;
    for (const auto& [domain, slaves] : domains_)
        if (std::ranges::any_of(slaves, isOfNode))
            knownUntil_[{node, domain}] = sentAt_;
}

// Call when a slave has ended or left a domain. If it wrote its node's files, the latest changes may be
// missing there, whatever it has answered, and it may still write older ones. So the next slave that writes
// these files gets the changes of the last seconds again: a new one at its registration, another one later.
void RadProxy::replaceWriter(u32 domain, TAaSysComSicad former)
{
    const TAaSysComNid node = AaSysComSicadGetNid(former);
    const Slaves others = onNode(slavesOf(domain), node);
    // The lowest slave of a node writes its files. If a lower one than former remains, former was
    // not the writer and nothing has to be repeated.
    if (aaSysComIsOwnNode(node) || (!others.empty() && *others.begin() < former))
        return;
    const u64 now = aaNow();
    // A node not yet known gets 0 here, and the minimum keeps it, so all changes count as missed.
    u64& knownUntil = knownUntil_[{node, domain}];
    knownUntil = std::min(knownUntil, now - patience);
    if (others.empty())
        return;
    // Makes the next writer look like a slave that was just asked. callSilent() asks it after
    // patience, and its answer then triggers sendMissed(). If it has been asked already, that
    // answer will do the same, so the debt is left alone.
    if (Debt& next = debts_[{*others.begin(), domain}]; !next.calledAt) {
        next.since = now - patience;
        next.calledAt = now;
    }
}

// Asks slaves that have owed an answer for too long whether they still read their messages.
// Returns the microseconds after which to call again, or forever if no slave of another node owes
// anything.
u32 RadProxy::callSilent()
{
    u32 wait = AASYSCOM_WAIT_FOREVER;
    const u64 now = aaNow();
    // Collected in a set, so a slave that owes answers for several domains is asked once.
    Slaves silent;
    for (auto& [key, debt] : debts_) {
        if (aaSysComIsOwnNode(AaSysComSicadGetNid(key.first)))
            continue;
        wait = u32(patience / 1000);
        // Ask after 5, 10, 20, 40 s and so on, because a stopped process keeps these messages in its queue.
        const u64 last = std::max(debt.since, debt.calledAt);
        // The next question is due when the time since the last one equals the time from the debt
        // to that one. With the debt at 0 s and a question at 10 s, the next follows at 20 s.
        if (now - last < std::max(patience, last - debt.since))
            continue;
        debt.calledAt = now;
        silent.insert(key.first);
    }
    // Sent without sendSet(), so the question itself opens no debt.
    for (const TAaSysComSicad slave : silent)
        messageWith(AACONFIG_RAD_SET_PARAMS_REQ_MSG, SetReq{noDomain, EAaConfigRadSettingType_Dynamic}, {},
                    slave)
            .send(masterAddress());
    return wait;
}

void RadProxy::sendChange(u32 domain, TAaSysComSicad slave, u32 variant, u32 mask, const Params& params)
{
    // The number of parameters that fit into one message after the fixed part of the request.
    const size_t most = (AaSysComMsgGetMaxPayload() - sizeWith<ExtSetReq>(0)) / sizeof(ExtSetReq::params);
    for (std::span rest(params); !rest.empty();) { // they may need several messages
        // If 100 fit, 250 parameters go out as 100, 100 and 50. Each piece is a set of its own, so
        // the slave then owes three answers. An empty list sends nothing.
        const auto piece = rest.first(std::min(most, rest.size()));
        rest = rest.subspan(piece.size());
        sendSet(domain, slave,
                messageWith(AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG,
                            ExtSetReq{variant, mask, EAaConfigRadScope_Global, 0, domain},
                            {piece.begin(), piece.end()}, slave));
    }
}

// Sends the changes that the slave's node may have missed. All other values in the node's files are its own.
void RadProxy::sendMissed(u32 domain, TAaSysComSicad slave)
{
    const TAaSysComNid node = AaSysComSicadGetNid(slave);
    if (aaSysComIsOwnNode(node))
        return;
    const auto known = knownUntil_.find({node, domain});
    // A node without an entry gets 0, so any change with a later time is sent.
    const u64 knownUntil = known == knownUntil_.end() ? 0 : known->second;
    Params current, stored, restored;
    for (const auto& [data, source, changedAt, storedAt, ownNodes] : store_.parameters(domain)) {
        // Current values go to any slave of the domain, except those that the node has set for
        // itself.
        if (changedAt > knownUntil && !ownNodes.contains(node))
            current.push_back({data.tag, sizeof(u32), data.currentValue});
        // Stored values go only to the slave that writes the node's files. A parameter whose
        // persistent bit is no longer set has been reset, so it is sent as a reset, not as a
        // value.
        if (storedAt > knownUntil && writesFiles(domain, slave))
            (data.setMask & persistentBit ? stored : restored)
                .push_back({data.tag, sizeof(u32), data.persistentValue});
    }
    sendChange(domain, slave, EAaConfigRadVariant_Set, currentBit, current);
    sendChange(domain, slave, EAaConfigRadVariant_Set, persistentBit, stored);
    sendChange(domain, slave, EAaConfigRadVariant_ResetParams, persistentBit, restored);
}

// True for just one slave of a node, so that two processes do not write the same files. On the
// master's own node no slave is chosen.
bool RadProxy::writesFiles(u32 domain, TAaSysComSicad slave) const
{
    return isFirstOfNode(slavesOf(domain), slave) && !aaSysComIsOwnNode(AaSysComSicadGetNid(slave));
}

// Call before sending a new set. Otherwise an old answer still in the queue could be counted as
// the answer to the new set.
void RadProxy::takeLateAnswers()
{
    while (const AaMessage answer = receiveAnswer(0))
        noteAnswer(answer);
}

// Returns the status from the first deciding slave that has answered all its sets for the domain.
// It does not wait for the others; their answers are taken before the next set.
u32 RadProxy::awaitAnswer(const char* name, u32 domain, const Slaves& deciding)
{
    // One deadline for the whole wait, so answers from other slaves do not extend it.
    const u64 end = aaNow() + patience;
    for (u64 now; (now = aaNow()) < end;) {
        const AaMessage answer = receiveAnswer(u32((end - now) / 1000));
        if (!answer)
            break;
        const auto response = answer.as<SAaConfigSetRadParamsResp>();
        // Must also run for slaves that do not decide, or their debts would stay open.
        const bool isLast = noteAnswer(answer);
        if (!deciding.contains(answer.sender()))
            continue;
        if (answer.size() < sizeof response) {
            print.wrn("%s: Failed to get %s payload", __func__, name);
            return EAaConfigRadParamStatus_Failed;
        }
        if (isLast && response.domain == domain)
            return response.status;
    }
    print.wrn("%s: Timeout for %s", __func__, name);
    // The debts themselves stay, so callSilent() still asks these slaves. With the count at 0, the
    // next set needs just its own answer instead of waiting for the lost ones too.
    for (auto& [key, debt] : debts_)
        if (key.second == domain && deciding.contains(key.first))
            debt.answers = 0; // the missing answers may be lost
    return EAaConfigRadParamStatus_Timeout;
}

u32 RadProxy::informDomainSlavesAboutParamsChange(const AaMessage& message)
{
    const auto request = message.as<SetReq>();
    const Slaves& slaves = slavesOf(request.domain);
    if (slaves.empty())
        return EAaConfigRadParamStatus_Failed;
    takeLateAnswers();
    bool isSent = true;
    for (const TAaSysComSicad slave : slaves) {
        // Only the slave that writes the node's files gets the real setting type; the others
        // change just their running values.
        const u32 type =
            writesFiles(request.domain, slave) ? request.settingType : u32(EAaConfigRadSettingType_Dynamic);
        // A factory setting keeps its type for all slaves but carries no parameters. A failed send
        // does not stop the loop, so the remaining slaves still get the change.
        isSent &= isFactory(request.settingType)
                      ? forwardReqMsgCopy(message, message.id(), request.domain, slave,
                                          offsetof(SetReq, noOfParams), 0)
                      : forwardReqMsgCopy(message, message.id(), request.domain, slave,
                                          offsetof(SetReq, settingType), type);
    }
    return isSent ? awaitAnswer("AACONFIG_RAD_SET_PARAMS_RESP_MSG", request.domain, slaves)
                  : u32(EAaConfigRadParamStatus_Failed);
}

// Passes a change that one slave reports to the other slaves of its node. The answers are not
// awaited here, but each set opens a debt as usual.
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
        if (slave != sender)
            forwardReqMsgCopy(message, AACONFIG_RAD_SET_PARAMS_REQ_MSG, request.domain, slave,
                              offsetof(SetReq, noOfParams), count);
}

u32 RadProxy::handleExtSetReq(const AaMessage& message)
{
    const auto request = message.as<ExtSetReq>();
    const bool isLocal = request.scope == EAaConfigRadScope_Local;
    Slaves slaves = slavesOf(request.domain);
    // A reset of all domains concerns each registered slave, whatever domain the request names.
    if (request.variant == EAaConfigRadVariant_ResetAllDomains)
        for (const auto& entry : slaves_)
            slaves.insert(entry.first);
    if (isLocal)
        slaves = onNode(slaves, request.node);

    takeLateAnswers();
    bool isSent = true;
    Slaves deciding;
    for (const TAaSysComSicad slave : slaves) {
        // Only the first slave of a node may store. For a mask with both bits the others get the
        // current bit alone; for the persistent bit alone nothing remains for them, so they are
        // skipped.
        const u32 mask = isFirstOfNode(slaves, slave) ? request.mask : request.mask & currentBit;
        if (!mask)
            continue;
        isSent &=
            forwardReqMsgCopy(message, message.id(), request.domain, slave, offsetof(ExtSetReq, mask), mask);
        // The values of a single node are stored by one slave, so only its answer counts.
        if (!isLocal || mask == request.mask)
            deciding.insert(slave);
    }
    // There is no deciding slave if the domain or the node has none, or if the mask left nothing
    // to send.
    return !isSent || deciding.empty()
               ? u32(EAaConfigRadParamStatus_Failed)
               : awaitAnswer("AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG", request.domain, deciding);
}

// Lets the node's lowest slave answer in place of the master. The copy carries the requester as
// its sender, so no debt is noted and no answer awaited here. False means that the node has no
// slave in the domain or that the message could not be sent.
bool RadProxy::handleExtGetReq(const AaMessage& message) const
{
    const auto request = message.as<SAaConfigRadParamsExtGetReq>();
    const Slaves slaves = onNode(slavesOf(request.domain), request.node);
    return !slaves.empty() &&
           AaMessage(AaSysComMsgCreateCopyTo(message.get(), *slaves.begin())).send(message.sender());
}

} // namespace AaConfig::Rad::Proxy
