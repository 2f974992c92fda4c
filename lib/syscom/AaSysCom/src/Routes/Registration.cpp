// Registers links, hops and binds: checks the arguments, changes the tables and notifies the link layer.
#include "AaConfigRad.h"
#include "AaSysComInternal.h"
#include "AaSysComLinkInternal.h"
#include "AaSysComOwnNode.h"
#include "AaSysComRoutes.h"
#include "Print.h"
#include <optional>

namespace {

constexpr u32 rerouteEnable = aaRadKey("AaSysComMsgRerouteEnable");

bool isReserved(u16 id)
{
    return id == 0 || id == 0xFFFE;
}

bool checkCpid(TAaSysComSicad destination, const char* function)
{
    const u16 cpid = aaSysComCpid(destination);
    if (!isReserved(cpid))
        return true;
    hopPrint.err("%s: Destination CpId 0x%04x is invalid!", function, cpid);
    return false;
}

void printInvalidNode(u16 nid, const char* function)
{
    hopPrint.err("%s: Destination NodeId 0x%04x is invalid! (rerouting not enabled)", function, nid);
}

// Changes the tables with the lock held. Returns nothing if SysCom is not started.
template <class Change>
std::optional<u32> changeTables(Change&& change)
{
    AaSysComRegistryLock lock;
    if (!lock)
        return std::nullopt;
    return change();
}

enum GetIdResult : u32 { Found = 0, InvalidCpid = 1, InvalidNid = 2, UnknownLink = 3, NotFound = 4 };

u32 checkForGetId(TAaSysComSicad destination, const char* function)
{
    if (!checkCpid(destination, function))
        return InvalidCpid;
    if (isReserved(aaSysComNid(destination))) {
        hopPrint.err("%s: Destination NodeId 0x%04x is invalid!", function, aaSysComNid(destination));
        return InvalidNid;
    }
    return Found;
}

} // namespace

u32 AaSysComLinkRegister(u32 linkId, TAaSysComCpid linkCpid, u32 headerArea, u32 trailerArea, u32 maxPduSize)
{
    const SAaSysComInfo* info = aaSysComInfo();
    if (info && linkCpid >= info->maxCpids) {
        print.err("link CpId 0x%x is bigger than max 0x%x", linkCpid, info->maxCpids);
        return 0;
    }
    bool known = false;
    const auto result = changeTables([&] {
        known = AaSysComApplyToAllLinks([](const SAaSysComLinkRecord* link,
                                           void* id) { return u32(link->linkId == *static_cast<u32*>(id)); },
                                        &linkId) != 0;
        return known ? 0 : AaSysComRoutingTableAddLink(linkId, linkCpid, headerArea, trailerArea, maxPduSize);
    });
    if (!result) {
        print.inf("%s: SysCom init not ready yet - link not added", __func__);
        return 0;
    }
    if (known)
        print.err("link has already been registered with id 0x%04x", linkId);
    else if (*result)
        print.in(__func__).dbg("Added new link id: 0x%04x CpId: 0x%x hArea: %d tArea: %d maxPduSize: %d",
                               linkId, linkCpid, int(headerArea), int(trailerArea), int(maxPduSize));
    return *result;
}

u32 AaSysComLinkDeregister(u32 linkId)
{
    const auto result = changeTables([&] { return AaSysComRoutingTableRemoveLink(linkId); });
    if (!result) {
        print.inf("%s: SysCom init not ready yet - link id: 0x%04x not removed", __func__, linkId);
        return 0;
    }
    if (*result != linkId || !linkId) {
        print.err("link with id: 0x%04x is not registered, cannot remove", linkId);
        print.err("%s: link id: 0x%04x removal failed (return %d) ", __func__, linkId, int(*result));
    } else {
        print.in(__func__).dbg("link id: 0x%04x removed", linkId);
    }
    return *result;
}

u32 AaSysComHopRegister(TAaSysComSicad destination, u32 metric, u32 linkId)
{
    if (!checkCpid(destination, __func__))
        return 0;
    const u16 nid = aaSysComNid(destination);
    const bool forThisNode = isReserved(nid) || aaSysComIsOwnNode(nid);
    if (forThisNode && !AaConfigRadGetValue(rerouteEnable)) {
        printInvalidNode(nid, __func__);
        return 0;
    }
    if (!aaSysComRoutesAreMapped()) {
        hopPrint.err("Init has not executed, cannot find matching hop.");
        hopPrint.err("Init has not been executed, destLookup is NULL");
        return 0;
    }
    u32 why = NotFound;
    const auto result = changeTables([&] {
        u32 existing;
        why = AaSysComRoutingTableGetHopId(destination, linkId, &existing);
        return why == NotFound ? AaSysComRoutingTableAddHop(destination, metric, linkId) : 0;
    });
    if (!result) {
        hopPrint.inf("%s: SysCom init not ready yet - Hop for destination 0x%08x not added", __func__,
                     destination);
        return 0;
    }
    if (why == UnknownLink)
        hopPrint.err("Link is not registered with id 0x%04x, cannot create a hop", linkId);
    else if (why == Found)
        hopPrint.wrn("Hop already exists for destination: 0x%x metric: 0x%x link id: 0x%04x.", destination,
                     metric, linkId);
    if (!*result)
        return 0;
    if (!forThisNode)
        AaSysComLinkHopAdded(linkId, destination, 0);
    hopPrint.inf("Added new hop id: 0x%04x destination: 0x%08x metric: %d link id: 0x%04x%s", *result,
                 destination, int(metric), linkId, forThisNode ? " for rerouting to TestPC" : "");
    return *result;
}

u32 AaSysComHopDeregister(u32 hopId)
{
    if (!aaSysComRoutesAreMapped()) {
        hopPrint.err("%s: destItemHead is NULL", "removeDestItemFromListUsingHopId");
        return 0;
    }
    if (hopId > aaSysComMaxHops) {
        hopPrint.err("%s: hopId (0x%04x) is invalid.", "removeDestItemFromListUsingHopId", hopId);
        return 0;
    }
    struct Removed {
        u32 hopId;
        u16 nid = 0;
        u32 linkId = 0;
    } removed{hopId};
    const auto result = changeTables([&] {
        AaSysComApplyToAllHops(
            [](const SAaSysComHop* hop, void* context) {
                auto* r = static_cast<Removed*>(context);
                if (hop->hopId == r->hopId) {
                    r->nid = hop->nid;
                    r->linkId = hop->linkId;
                }
                return 0u;
            },
            &removed);
        return AaSysComRoutingTableRemoveHop(hopId);
    });
    if (!result) {
        hopPrint.inf("%s: SysCom init not ready yet - hop id: 0x%04x not removed", __func__, hopId);
        return 0;
    }
    if (!*result) {
        hopPrint.err("%s: hop id: 0x%04x removal failed (return %d)", __func__, hopId, 0);
        return 0;
    }
    hopPrint.inf("%s: hop id: 0x%04x removed", __func__, hopId);
    if (removed.nid && removed.linkId >= AASYSCOM_UDS_SERVER_LINK_CPID &&
        removed.linkId <= AASYSCOM_SOCKET_LINK_CPID)
        AaSysComLinkHopRemoved(removed.nid, removed.linkId);
    return *result;
}

u32 AaSysComHopGetId(TAaSysComSicad destination, u32 linkId, u32* hopId)
{
    u32 unused;
    u32& id = hopId ? *hopId : unused;
    id = 0;
    if (const u32 refused = checkForGetId(destination, __func__))
        return refused;
    const u32 result = AaSysComRoutingTableGetHopId(destination, linkId, &id);
    if (result == UnknownLink)
        hopPrint.wrn("Link id: 0x%04x is not registered. Can not find hop.", linkId);
    else if (result == Found)
        hopPrint.in(__func__).dbg("Found hop id: 0x%04x for destination 0x%08x link id: 0x%04x", id,
                                  destination, linkId);
    return result;
}

void AaSysComHopAttachQos(u32 hopId, u32 qos)
{
    AaSysComRoutingTableSetHopQos(hopId, qos);
}

u32 AaSysComHopGetAddedHopsCopy(SAaSysComHop** hops)
{
    // Copy without the lock, because the allocation may report an error. If a record changes meanwhile, the
    // copy function notices the wrong count.
    if (!aaSysComShared.registrySem.load()) {
        hopPrint.inf("%s: SysCom init not ready yet", __func__);
        return 0;
    }
    return AaSysComRoutingGetAddedHopsCopy(hops);
}
void AaSysComHopFreeAddedHopsCopy(SAaSysComHop** hops)
{
    AaSysComRoutingFreeAddedHopsCopy(hops);
}

u32 AaSysComBindRegister(TAaSysComSicad destination, u32 linkId)
{
    if (!checkCpid(destination, __func__))
        return 0;
    const u16 nid = aaSysComNid(destination);
    if (isReserved(nid) || aaSysComIsOwnNode(nid)) {
        printInvalidNode(nid, __func__);
        return 0;
    }
    if (!aaSysComRoutesAreMapped()) {
        hopPrint.err("%s: Init has not executed, cannot find matching bind.", __func__);
        hopPrint.err("%s: Init has not been executed, bindLookup is NULL", __func__);
        return 0;
    }
    u32 why = NotFound;
    const auto result = changeTables([&] {
        u32 existing;
        why = AaSysComRoutingTableGetBindId(destination, linkId, &existing);
        return why == NotFound ? AaSysComRoutingTableAddBind(destination, linkId) : 0;
    });
    if (!result) {
        hopPrint.inf("%s: SysCom init not ready yet - Bind for destination 0x%08x not added", __func__,
                     destination);
        return 0;
    }
    if (why == UnknownLink)
        hopPrint.err("%s: Link is not registered with LinkId 0x%04x, cannot create a bind", __func__, linkId);
    else if (why == Found)
        hopPrint.err("%s: Bind already exists for destination 0x%08x link 0x%04x.", __func__, destination,
                     linkId);
    if (!*result)
        return 0;
    AaSysComLinkHopAdded(linkId, destination, 1);
    hopPrint.inf("%s: Added new bind id: 0x%04x destination 0x%08x linkId 0x%04x", __func__, *result,
                 destination, linkId);
    return *result;
}

u32 AaSysComBindGetId(TAaSysComSicad destination, u32 linkId, u32* bindId)
{
    u32 unused;
    u32& id = bindId ? *bindId : unused;
    id = 0;
    if (const u32 refused = checkForGetId(destination, __func__))
        return refused;
    const u32 result = AaSysComRoutingTableGetBindId(destination, linkId, &id);
    if (result == UnknownLink)
        hopPrint.wrn("Link id %d is not registered. Can not find bind.", int(linkId));
    else if (result == Found)
        hopPrint.in(__func__).dbg("Found bind id: 0x%04x for destination 0x%08x linkId 0x%04x", id,
                                  destination, linkId);
    return result;
}
