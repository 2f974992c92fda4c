#include "UDSRouter.h"
#include "AaMem.h"
#include "AaSysComMsg.h"
#include "ConnectionOrientedLink.h"
#include "Print.h"
#include <set>

using namespace AaSysComLink;
using namespace AaSysComLink::Routing;

namespace {

constexpr u32 addressBits = 32;

struct UDSRouteEntry : SAaSysComUdsLinkRoute {
    // The address bits that are not compared.
    u32 mask() const { return u32((u64(1) << (addressBits - route.remoteSicValidBits)) - 1); }
    u32 pattern() const { return route.remoteSicAddr | mask(); }
    bool match(TAaSysComSicad address) const { return (address | mask()) == pattern(); }
    bool operator<(const UDSRouteEntry& other) const
    {
        return std::pair(route.remoteSicValidBits, pattern()) <
               std::pair(other.route.remoteSicValidBits, other.pattern());
    }
};
using Table = std::set<UDSRouteEntry>;

// A mutex, because an atomic shared pointer spins, which a real-time EU must not do.
constinit std::mutex tableLock;
auto& routeTable = *new std::shared_ptr<const Table>(new Table);
ConnectionOrientedLink* udsLink = nullptr;
u32 lastRouteId = 0;

std::shared_ptr<const Table> getRouteTable()
{
    const std::lock_guard held(tableLock);
    return routeTable;
}

void publish(Table table)
{
    auto published = std::make_shared<const Table>(std::move(table));
    const std::lock_guard held(tableLock);
    routeTable.swap(published);
}

bool isNidCorrect(TAaSysComNid nid)
{
    return nid != 0 && nid != aaSysComNid(AASYSCOM_ADDRESS_NONE) && nid != AASYSCOM_NODE_LOCAL &&
           nid != AASYSCOM_NODE_MASTER && nid != AaSysComGetOwnNid();
}

u32 addRoute(const SAaSysComUdsLinkRouteRegReq* request, EAaSysComUdsLinkStatus& status)
{
    aaSysComUdsLinkOpen();
    if (!Utils::checkUdsRouteRegParam(request)) {
        udsPrint.in(__func__).wrn("Input parameters are not correct.");
        status = EAaSysComUdsLinkStatus_InvalidParam;
        return 0;
    }
    const SAaSysComUdsLinkRouteRegReq& added = *request;
    Table table = *getRouteTable();
    if (const auto [other, isNew] = table.insert(UDSRouteEntry{{added, lastRouteId + 1}}); !isNew) {
        udsPrint.in(__func__).wrn(
            "new params %08X->%08X(%02u) via %08X are in conflict with %08X->%08X(%02u) via %08X",
            added.localSicAddr, added.remoteSicAddr, added.remoteSicValidBits, added.peerSicAddr,
            other->route.localSicAddr, other->route.remoteSicAddr, other->route.remoteSicValidBits,
            other->route.peerSicAddr);
        status = EAaSysComUdsLinkStatus_Conflict;
        return 0;
    }
    ++lastRouteId;
    publish(std::move(table));
    udsLink->createSocket(added);
    udsPrint.in(__func__).inf("Route ID=%u %08X->%08X(%02u) via %08X added", lastRouteId, added.localSicAddr,
                              added.remoteSicAddr, added.remoteSicValidBits, added.peerSicAddr);
    status = EAaSysComUdsLinkStatus_Ok;
    return lastRouteId;
}

EAaSysComUdsLinkStatus removeRoute(u32 routeId)
{
    Table table = *getRouteTable();
    const auto found = std::ranges::find(table, routeId, &UDSRouteEntry::routeId);
    if (found == table.end()) {
        udsPrint.in(__func__).wrn("Route with id=%u not found.", routeId);
        return EAaSysComUdsLinkStatus_NotFound;
    }
    const SAaSysComUdsLinkRouteRegReq removed = found->route;
    table.erase(found);
    const bool isSharingSocket = std::ranges::any_of(
        table, [&](const UDSRouteEntry& entry) { return entry.route.peerSicAddr == removed.peerSicAddr; });
    publish(std::move(table));
    if (!isSharingSocket)
        udsLink->deleteSocket(removed.peerSicAddr);
    udsPrint.in(__func__).inf("Route ID=%u %08X->%08X(%02u) via %08X removed.", routeId, removed.localSicAddr,
                              removed.remoteSicAddr, removed.remoteSicValidBits, removed.peerSicAddr);
    return EAaSysComUdsLinkStatus_Ok;
}

} // namespace

bool Utils::checkUdsRouteRegParam(const SAaSysComUdsLinkRouteRegReq* request)
{
    if (!request)
        udsPrint.in(__func__).wrn("NULL parameter provided");
    else if (!isNidCorrect(aaSysComNid(request->remoteSicAddr)))
        udsPrint.in(__func__).wrn("Destination NodeId 0x%04x is invalid!",
                                  aaSysComNid(request->remoteSicAddr));
    else if (!isNidCorrect(aaSysComNid(request->peerSicAddr)))
        udsPrint.in(__func__).wrn("Peer NodeId 0x%04x is invalid!", aaSysComNid(request->peerSicAddr));
    else if (request->routeType > EAaSysComUdsLinkRouteType_Client)
        udsPrint.in(__func__).wrn("Route type %u is invalid!", request->routeType);
    else if (request->remoteSicValidBits > addressBits)
        udsPrint.in(__func__).wrn("SICAD mask length %u is invalid!", request->remoteSicValidBits);
    else
        return true;
    return false;
}

bool Utils::checkUdsRouteDeregParam(u32 routeId)
{
    if (!routeId)
        udsPrint.in(__func__).wrn("Invalid route id provided");
    return routeId != 0;
}

TAaSysComSicad UDSRouter::matchPeer(TAaSysComSicad receiver)
{
    const auto table = getRouteTable();
    if (table->empty())
        udsPrint.in(__func__).wrn("udsRouter is null. No routes exist.");
    for (const UDSRouteEntry& entry : *table)
        if (entry.match(receiver))
            return entry.route.peerSicAddr;
    return 0;
}

void aaSysComUdsLinkOpen()
{
    if (!udsLink)
        udsLink = new ConnectionOrientedLink;
}

u32 AaSysComLinkAddUdsRouteImp(const SAaSysComUdsLinkRouteRegReq* request, EAaSysComUdsLinkStatus* status)
{
    EAaSysComUdsLinkStatus unwanted;
    return addRoute(request, status ? *status : unwanted);
}

EAaSysComUdsLinkStatus AaSysComLinkRemoveUdsRouteImp(u32 routeId)
{
    return removeRoute(routeId);
}

SAaSysComUdsLinkRoute* AaSysComLinkUdsRouteListCopyImp(u16* count)
{
    if (!count)
        return nullptr;
    const auto table = getRouteTable();
    *count = u16(std::min<size_t>(table->size(), UINT16_MAX));
    auto* copy = static_cast<SAaSysComUdsLinkRoute*>(
        *count ? AaMemMalloc(u32(*count * sizeof(SAaSysComUdsLinkRoute))) : nullptr);
    if (copy)
        std::copy_n(table->begin(), *count, copy);
    return copy;
}
