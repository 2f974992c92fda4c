#include "AaSysComClient.h"
#include "AaRTOSApi.h"

// Who has an address of this node, with the start time that was noted when it took it.
static AaSysComOwnerMark ownerOf(TAaSysComSicad address)
{
    const u32 cpid = aaSysComCpid(address), euId = aaSysComCpidOwner(cpid);
    const AaSysComOwnerMark* owners = aaSysComShared.owners.load(std::memory_order_acquire);
    if (!euId || !owners)
        return {};
    const u64 raw = __atomic_load_n(reinterpret_cast<const u64*>(&owners[cpid]), __ATOMIC_ACQUIRE);
    const auto mark = aaLoad<AaSysComOwnerMark>(&raw);
    return mark.euId == euId ? mark
                             : AaSysComOwnerMark{euId, u32(aaThreadStartTime(euId))}; // it changes just now
}

static bool areSame(const AaSysComOwnerMark& a, const AaSysComOwnerMark& b)
{
    return a.euId == b.euId && a.startTime == b.startTime;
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
        return false;
    const AaSysComOwnerMark owner = ownerOf(address_);
    return !eu_.euId || (owner.euId && !areSame(owner, eu_)) ||
           !aaSameStart(aaThreadStartTime(eu_.euId), eu_.startTime, 32);
}

bool AaSysComClient::isProcessGone() const
{
    return isHere_ && (!process_ || !aaSameStart(aaThreadStartTime(process_), processStart_, 63));
}

bool AaSysComClient::operator==(const AaSysComClient& other) const
{
    if (!isHere_ || !other.isHere_)
        return isHere_ == other.isHere_ && address_ == other.address_;
    return aaSysComCpid(address_) == aaSysComCpid(other.address_) && areSame(eu_, other.eu_);
}
