/*
 * Finds out whether the holder of a SysCom address still exists. For an address on this node, the
 * constructor records the owning EU and its process with their start times, and later checks
 * compare them with the owner table and the running threads. For an address on another node,
 * watch() asks that node for its user list from time to time, and hear() must get the incoming
 * messages to note whether the CPID is still listed.
 */
#include "AaSysComClient.h"
#include "AaForeignWords.h"
#include "AaRTOSApi.h"
#include "AaSysComOwnNode.h"

// A running node answers at once, except while its message pool is short.
static constexpr u32 nodePatienceSeconds = 60;

// The owner of an address on this node, with its start time at the registration.
static AaSysComOwnerMark ownerOf(TAaSysComSicad address)
{
    const u32 cpid = aaSysComCpid(address), euId = aaSysComCpidOwner(cpid);
    const auto* owners = aaSysComShared.owners.load();
    if (!euId || !owners)
        return {};
    const AaSysComOwnerMark mark = owners[cpid];
    return mark.euId == euId ? mark
                             : AaSysComOwnerMark{euId, u32(aaThreadStartTime(euId))}; // still registering
}

AaSysComOwner aaSysComOwnerOf(TAaSysComSicad address)
{
    const auto* holders = aaSysComShared.holders.load();
    // While this node's id is unknown, any node id may be its own.
    if (!holders || (aaSysComOwnNid() != 0 && !aaSysComIsOwnNode(aaSysComNid(address))))
        return {};
    const u32 cpid = aaSysComCpid(address);
    // timesGiven rises when registerDynamic gives out the CPID, so the pair differs even if the
    // same process gets the CPID again.
    return {AaRtos::processOfEu(aaSysComCpidOwner(cpid)), holders->timesGiven[cpid]};
}

AaSysComClient::AaSysComClient(TAaSysComSicad address)
    : address_(address), isHere_(aaSysComOwnerHere(address).has_value())
{
    if (!isHere_)
        return;
    eu_ = ownerOf(address);
    process_ = eu_.euId ? AaRtos::processOfEu(eu_.euId) : 0;
    processStart_ = process_ ? aaThreadStartTime(process_) : 0;
}

bool AaSysComClient::isGone() const
{
    if (!isHere_)
        return missing_.value_or(0) > 1; // one answer may be older than the client
    const AaSysComOwnerMark owner = ownerOf(address_);
    // A CPID without an owner is not enough: the EU counts as gone if another owner is registered
    // or its thread no longer has the recorded start time.
    return !eu_.euId || (owner.euId && owner != eu_) ||
           !aaSameStart(aaThreadStartTime(eu_.euId), eu_.startTime, 32);
}

bool AaSysComClient::isProcessGone() const
{
    return isHere_ && (!process_ || !aaSameStart(aaThreadStartTime(process_), processStart_, 63));
}

bool AaSysComClient::isNodeSilent() const
{
    return hasNodeAnswered_ && silentSeconds_ >= nodePatienceSeconds;
}

void AaSysComClient::watch(TAaSysComSicad own)
{
    if (isHere_)
        return;
    // Each call counts as one second. A request goes out at every 5th count, and at every 60th
    // once the node has been silent for 60.
    const u32 period = silentSeconds_ < nodePatienceSeconds ? 5 : nodePatienceSeconds;
    if (watchedSeconds_++ % period == 0)
        AaMessage::create(AASYSCOM_USER_LIST_REQ_MSG, 0,
                          aaSysComAddress(AASYSCOM_CONTROL_CPID, aaSysComNid(address_)))
            .send(own);
    ++silentSeconds_;
}

static bool isListed(const AaMessage& users, u32 cpid)
{
    constexpr u32 head = 8;
    for (u32 at = head; aaFits(users.size(), at, sizeof(u32), 1); at += sizeof(u32)) {
        u32 user = users.as<u32>(at);
        aaTurnNumbers(users, user);
        if (user == cpid)
            return true;
    }
    return false;
}

void AaSysComClient::hear(const AaMessage& message)
{
    if (aaSysComNid(message.sender()) != aaSysComNid(address_))
        return;
    // Any message from the node ends the silence, not just a user list.
    silentSeconds_ = 0;
    if (message.id() != AASYSCOM_USER_LIST_RESP_MSG ||
        aaSysComCpid(message.sender()) != AASYSCOM_CONTROL_CPID)
        return;
    hasNodeAnswered_ = true;
    // While missing_ is empty, absences are not counted. After a listing, the first absence gives
    // 1 and the second gives 2, which isGone() takes as gone.
    if (isListed(message, aaSysComCpid(address_)))
        missing_ = 0;
    else if (missing_)
        ++*missing_;
}

bool AaSysComClient::operator==(const AaSysComClient& other) const
{
    // Two local clients can be equal although the node ids in their addresses differ.
    if (!isHere_ || !other.isHere_)
        return isHere_ == other.isHere_ && address_ == other.address_;
    return aaSysComCpid(address_) == aaSysComCpid(other.address_) && eu_ == other.eu_;
}
