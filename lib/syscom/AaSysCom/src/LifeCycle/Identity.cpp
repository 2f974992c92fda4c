#include "Identity.h"
#include "AaConfigTag.h"
#include "AaSysComGw.h"
#include "AaSysComInternal.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComStart.h"
#include "AaTagNames.h"
#include "Print.h"
#include "SysComNet.h"

namespace {

constexpr const char* ipv6Tag = "qox.service.aasyscom.gw.ipv6.enabled";

struct IdTag {
    const char* name;
    std::atomic<u16> SAaSysComInfo::*field;
    const char* type;
    const char* stored;  // NULL: no print
    const char* missing; // printed if there is no control segment; NULL: no print
};
// The range first: the default hop needs a dynamic CPID.
constexpr IdTag idTags[] = {
    {aaTagDynamicCpidStart, &SAaSysComInfo::dynamicCpidFirst, "TAaSysComCpid", nullptr, nullptr},
    {aaTagDynamicCpidEnd, &SAaSysComInfo::dynamicCpidLast, "TAaSysComCpid", nullptr, nullptr},
    {aaTagOwnNid, &SAaSysComInfo::ownNid, "TAaSysComNid", "Own node address set to 0x%x",
     "Cannot initialize own nodeId, AaSysComInitEE() is not executed!"},
    {aaTagMasterNid, &SAaSysComInfo::masterNid, "TAaSysComNid", "Master node address set to 0x%x",
     "Cannot initialize master nodeId, AaSysComInitEE() is not executed!"}};

// A ready tag is published again whenever one of its values arrives.
std::atomic<bool> dynamicRangeArrived{false};
std::atomic<bool> ownNidArrived{false};

void debug(const char* format, const char* name, u32 value)
{
    print.in("AaSysComConfigListener").dbg(format, name, value);
}

void storeId(const IdTag& tag, const void* value, u32 length)
{
    if (length != sizeof(u16)) {
        print.err("%s tag length %d is not the expected %zu (sizeof(%s))", tag.name, int(length), sizeof(u16),
                  tag.type);
        return;
    }
    const u16 id = aaLoad<u16>(value);
    debug("%s = 0x%04x Configuration acquired", tag.name, id);
    SAaSysComInfo* info = aaSysComInfo();
    if (!info) {
        if (tag.missing)
            print.err("%s", tag.missing);
        return;
    }
    info->*tag.field = id;
    if (tag.stored)
        print.in("AaSysComConfigListener").dbg(tag.stored, id);
    if (tag.field == &SAaSysComInfo::ownNid) {
        SysComNetSetLocalNode(id);
        ownNidArrived = true;
    } else if (tag.field != &SAaSysComInfo::masterNid) {
        dynamicRangeArrived = true;
    }
    aaSysComWakeKeeper();
}

void AaSysComConfigListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || !length) {
        print.err("Invalid parameter detected (one of the following name=%p value=%p length=%d)",
                  static_cast<const void*>(name), value, int(length));
        return;
    }
    for (const IdTag& tag : idTags)
        if (std::strcmp(name, tag.name) == 0)
            return storeId(tag, value, length);
    if (std::strcmp(name, ipv6Tag) == 0 && length == sizeof(u32))
        AaSysComGwSetIPv6Enabled(aaLoad<u32>(value));
    else
        print.wrn("Unknown tag name received from AaConfig %s", name);
}

// False when the service that publishes tags can't be reached yet.
bool publish(const char* tag)
{
    const EAaConfigRet result = AaConfigTagPublicSetU32(tag, 1);
    if (result == EAaConfigRet_Ok)
        print.in(__func__).dbg("Public tag set done for %s", tag);
    else if (result != EAaConfigRet_SendFailed)
        print.wrn("Public tag set (%s) failed with error %d", tag, int(result));
    return result != EAaConfigRet_SendFailed;
}

bool publishIfArrived(std::atomic<bool>& arrived, bool due, const char* tag)
{
    if (!due || !arrived.exchange(false) || publish(tag))
        return true;
    arrived = true;
    return false;
}

// Starts the gateways and links, once this node's id is known.
void openTheNode()
{
    print.in(__func__).dbg("Starting the syscom GW");
    AaSysComGwStart();
    AaSysComCreateAndStartLargeMsgGw();
    AaSysComLinkAddDefaultSocketHop();
    AaSysComLinkAddDefaultUDSLinks();
    AaConfigTagSetU32(aaTagSysComOnline, 2);
    AaSysComRouteCfgReadXml("/ram", 0); // only uses the parts that are for this node id
}

void setAvailable(const char* tag, bool due)
{
    if (due && !AaConfigTagIsSet(tag))
        AaConfigTagSetU32(tag, 1);
}

} // namespace

void aaSysComWatchIdentity()
{
    for (const IdTag& tag : idTags)
        AaConfigTagRegister(tag.name, AaSysComConfigListener);
}

void aaSysComWatchGwSettings()
{
    AaConfigTagRegister(ipv6Tag, AaSysComConfigListener);
}

bool aaSysComFollowIdentity()
{
    static bool isOpen = false;
    static bool isLinked = false;
    const bool rangeIsPublished = publishIfArrived(dynamicRangeArrived, AaSysComDynamicCpidRangeIsSet(),
                                                   aaTagSysComRegisterDynamicReady);
    const bool ownNidIsSet = AaSysComOwnNidIsSet();
    if (ownNidIsSet && !isOpen) {
        isOpen = true;
        isLinked = AaSysComDynamicCpidRangeIsSet();
        openTheNode();
    }
    // Adding a hop sends a request, which needs a dynamic CPID.
    if (isOpen && !isLinked && AaSysComDynamicCpidRangeIsSet()) {
        isLinked = true;
        AaSysComLinkHopAdded(AASYSCOM_SOCKET_LINK_CPID, AASYSCOM_ADDRESS_ANY, 0);
    }
    return publishIfArrived(ownNidArrived, ownNidIsSet, aaTagSysComRemoteReady) && rangeIsPublished;
}

void AaSysComSetAvailableTags()
{
    setAvailable(aaTagSysComRegisterDynamicReady, AaSysComDynamicCpidRangeIsSet());
    setAvailable(aaTagSysComRemoteReady, AaSysComOwnNidIsSet());
}
