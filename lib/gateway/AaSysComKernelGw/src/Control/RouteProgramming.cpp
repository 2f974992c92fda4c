/*
 * Turns route entries into kernel gateways and back. Routes with the same gatewayKey() share a
 * parent gateway, and connections are children of it. addEntry() checks for conflicts, finds or
 * creates the parent, listens if needed, reserves an id, joins or starts a connection and only
 * then records the entry in Storage. For a new connection the event thread installs the kernel
 * route later; a failed connect arms a timer whose message leads to reconnect(). removeEntry()
 * changes the kernel first, so a failure there leaves the entry recorded, whereas
 * removeAllEntries() empties the records regardless.
 */
#include "RouteProgramming.h"
#include "AaClock.h"
#include "Common/Kernel.h"
#include "Common/Names.h"
#include "Print.h"

namespace AaSysComKernelGw {

using AaSysComGw::Common::asSockaddr;
using AaSysComGw::Common::lengthOf;

u32 RouteIdAllocator::reserve()
{
    // This is one less than the number of ids from firstRouteId to lastRouteId. For a range of 1
    // to 10 the limit is 9, so at least one id is free when the loop below starts, and the loop
    // must end.
    constexpr u32 poolSize = lastRouteId - firstRouteId;
    if (reserved_.size() >= poolSize) {
        print.in(__func__).wrn("Pool with route identifiers is exhausted, max=%u, size=%zu.", poolSize,
                               reserved_.size());
        return 0;
    }
    // next_ moves on even if the id is taken, and wraps after lastRouteId. If next_ is 5 while 5
    // and 6 are reserved, the loop tries both, returns 7 and goes on from the id after it next
    // time.
    for (;;)
        if (const u32 id = std::exchange(next_, next_ == lastRouteId ? firstRouteId : next_ + 1);
            reserved_.insert(id).second)
            return id;
}

// A gateway either sends headers or not, for all its routes.
EAaSysComGwStatus Validator::isConflict(const RouteEntry& entry, u32& routeId) const
{
    if (const EAaSysComGwStatus status = RouteEntryValidator::isConflict(entry, routeId))
        return status;
    // addKernelGateway() reuses a parent found by gatewayKey() without comparing the header
    // option, so an entry with another option has to be stopped here.
    for (const auto& [id, existing] : routes_)
        if (existing->noSysComHeader() != entry.noSysComHeader() &&
            existing->gatewayKey() == entry.gatewayKey()) {
            print.in(__func__).wrn(
                "Retain header conflict detected with %#x route. User shall not add route entry with "
                "the same "
                "PROTOCOL and LIP:LPORT and another SIC header option.",
                id);
            return EAaSysComGwStatus_RouteConflict;
        }
    return EAaSysComGwStatus_Ok;
}

EAaSysComGwStatus Validator::isConflictAddr(const RouteEntry& entry, const RouteEntry& existing,
                                            u32 existingId) const
{
    // Wildcard bits are set to one on both sides before the comparison. With the wildcard 0x000F,
    // the nids 0x0120 and 0x0125 both become 0x012F and conflict; without wildcards they differ.
    const u16 nid = entry.remoteNid() | entry.nidWildcard();
    if (nid != (existing.remoteNid() | existing.nidWildcard()))
        return EAaSysComGwStatus_Ok;
    print.in(__func__).wrn(
        "RNID conflict detected with %d route, rnid=%#x. User shall not add route entry with the same RNID.",
        int(existingId), nid);
    return EAaSysComGwStatus_RouteConflict;
}

// --- Adding

EAaSysComGwStatus RouteProgramming::addEntry(const std::shared_ptr<RouteEntry>& entry, u32& routeId)
{
    if (const EAaSysComGwStatus status = validator_.isConflict(*entry, routeId))
        return status;
    // On success this has set entry->gateway, which the next line dereferences.
    if (!addKernelGateway(*entry))
        return EAaSysComGwStatus_TransportError;
    Gateway& gateway = *entry->gateway;
    // A parent that already listens for another route is not asked again.
    const bool listens = !entry->shallListen() || gateway.isListening || triggerListen(gateway);
    // An id of 0 stands for both failures, no listening and no free id. The return below uses
    // listens to tell them apart.
    entry->id = listens ? routeIds_.reserve() : 0;
    if (!entry->id || !joinOrConnect(*entry)) {
        // Releasing 0 does nothing, as it is not in the set. This entry's id has not been added to
        // gateway.routeIds yet, so an empty set means that no other route needs the parent.
        routeIds_.release(entry->id);
        if (gateway.routeIds.empty()) // otherwise, other routes use it
            deleteParent(gateway);
        return listens && !entry->id ? EAaSysComGwStatus_NoRouteId : EAaSysComGwStatus_TransportError;
    }
    routeId = entry->id;
    // Recorded only now, when no step is left that can fail, so the error paths above have no
    // records to undo.
    storage_.routeEntries[routeId] = entry;
    storage_.gateways[entry->gatewayKey()] = entry->gateway;
    gateway.routeIds.insert(routeId);
    gateway.print();
    return EAaSysComGwStatus_Ok;
}

bool RouteProgramming::addKernelGateway(RouteEntry& entry)
{
    const auto log = print.in(__func__, &entry.localIp);
    if (const auto found = storage_.gateways.find(entry.gatewayKey()); found != storage_.gateways.end()) {
        log.inf("Gateway already exists.");
        entry.gateway = found->second;
        return true;
    }
    const Gateway gateway{entry.protocol, entry.noSysComHeader(), generateParentGwName(entry.protocol),
                          entry.localIp};
    const char* name = gateway.name.c_str();
    // An empty name means that generateParentGwName() found no free one.
    if (gateway.name.empty())
        return false;
    EAaPEXORet result = addParent(gateway);
    // The kernel still has a gateway that storage_ does not know. It is deleted and the add is
    // tried once more; a second failure is final.
    if (result == EAaPEXORet_Exists || result == EAaPEXORet_AddressInUse) {
        log.inf("Removing previous gateway %s.", name);
        if (!isGone(result = deleteParent(gateway))) {
            log.wrn("Failed to remove gw, result=%d errno=%d (%s) name=%s.", result, boardErrno(),
                    strerror(boardErrno()), name);
            return false;
        }
        result = addParent(gateway);
    }
    if (result) {
        log.wrn("Failed to add gw, result=%d errno=%d (%s) name=%s family=%d, type=%d protocol=%d "
                "noHeader=%d localIpLen=%d.",
                result, boardErrno(), strerror(boardErrno()), name, entry.localIp.ss_family,
                socketTypeOf(entry.protocol), socketProtocolOf(entry.protocol), gateway.noSysComHeader,
                int(lengthOf(entry.localIp)));
        return false;
    }
    // Without its header setting the new parent is unusable. It is deleted, since no record would
    // refer to it.
    if (!setHeader(gateway.name, entry)) {
        deleteParent(gateway);
        return false;
    }
    log.inf("Gateway added, name=%s.", name);
    // entry.gateway is set only after the kernel has accepted everything. addEntry() puts it into
    // storage_.gateways later.
    entry.gateway = std::make_shared<Gateway>(gateway);
    return true;
}

std::string RouteProgramming::generateParentGwName(EAaSysComGwProtocol protocol) const
{
    // The views point into the names of the stored gateways, which do not change during this
    // method.
    std::set<std::string_view> taken;
    for (const auto& [key, gateway] : storage_.gateways)
        taken.insert(gateway->name);
    // Takes the lowest free number: if the names for 0 and 2 are taken, it returns the one for 1.
    // The bound excludes UINT16_MAX because a u16 wraps to 0 after it, and the loop would not end.
    for (u16 number = 0; number < UINT16_MAX; ++number)
        if (std::string name = GatewayNameGenerator::generateParent(protocol, storage_.ownNid, number);
            !taken.contains(name))
            return name;
    print.in(__func__).wrn("Failed to generate gw name. All identifiers exhausted.");
    return "";
}

bool RouteProgramming::triggerListen(Gateway& gateway)
{
    constexpr int maxPendingConnections = 5;
    const char* name = gateway.name.c_str();
    if (const EAaPEXORet result = AaPEXO_syscom_gw_listen(name, maxPendingConnections)) {
        print.in(__func__).wrn("Failed to listen, result=%d errno=%d (%s) name=%s maxPendingConnections=%d.",
                               result, boardErrno(), strerror(boardErrno()), name, maxPendingConnections);
        return false;
    }
    print.in(__func__).inf("Listening on gw %s, maxPendingConnections=%d.", name, maxPendingConnections);
    // The assignment is intended: it marks the parent as listening and returns true.
    return gateway.isListening = true;
}

// --- Connecting

bool RouteProgramming::joinOrConnect(RouteEntry& entry)
{
    const std::vector<RouteEntry*> sharers = storage_.sharersWith(entry);
    // Nobody shares the connection yet. An entry that does not connect itself is done, as it waits
    // for its peer.
    if (sharers.empty())
        return !entry.shallConnect() || triggerConnect(entry, false);
    const std::string& child = sharers.front()->childGwName;
    if (child.empty()) // its event will serve this entry too
        return true;
    if (!reAddKernelRoute(entry, child))
        // A child that is not found has just ended. The next one gets the route.
        return AaPEXOGetLastError() == -ENOENT;
    // A childGwName that is not empty marks the entry as connected for reconnect(), removeEntry()
    // and the event thread, so it is set only after the kernel route exists.
    entry.childGwName = child;
    entry.status = RouteStatus::Connected;
    return true;
}

// Returns false only if the timer for the next attempt could not be created.
bool RouteProgramming::triggerConnect(RouteEntry& entry, bool isReconnect)
{
    constexpr int nonBlock = 1, attemptsPerPrint = 100;
    Gateway& gateway = *entry.gateway;
    // The counter belongs to the parent and goes into the child's name, so successive attempts get
    // different names even for different routes.
    const u16 count = gateway.outgoingConnectCount++;
    const std::string childName =
        GatewayNameGenerator::generateChild(gateway.name, true, entry.remoteNid(), count);
    const char *parent = gateway.name.c_str(), *child = childName.c_str();
    const sockaddr_storage& remote = entry.remoteIp;
    const auto log = print.in(__func__, &remote);
    // Prints the attempts 0, 100, 200 and so on, so a peer that stays away does not fill the log.
    if (count % attemptsPerPrint == 0)
        log.inf("Attempting to connect for %u times on gw %s, childGwName=%s nonBlock=%d routeId=%#x.", count,
                parent, child, nonBlock, entry.id);
    const EAaPEXORet result =
        AaPEXO_syscom_gw_connect(parent, child, asSockaddr(remote), i32(lengthOf(remote)), nonBlock);
    // Stores the new result and compares it with the one before, so the severity can depend on
    // whether the failure is a repeated one.
    const auto severity = severityOfFailure(std::exchange(entry.connectResult, result) == result);
    switch (result) {
    case EAaPEXORet_Ok:
        log.inf("Connected on gw %s, childGwName=%s nonBlock=%d routeId=%#x.", parent, child, nonBlock,
                entry.id);
        // Set even after an immediate success, because the kernel route is still missing. The
        // event thread installs it when the child is reported as connected, and then clears this
        // name.
        entry.connectingGwName = childName;
        return true;
    case EAaPEXORet_InProgress:
        log.dbg("Connect in progress on gw %s, childGwName=%s nonBlock=%d routeId=%#x.", parent, child,
                nonBlock, entry.id);
        entry.connectingGwName = childName;
        return true;
    case EAaPEXORet_AlreadyConnected:
        // The peer connected first, and the event for its child will follow. If this child fails, only this
        // timer connects again.
        log.inf("Already connected on gw %s, childGwName=%s nonBlock=%d routeId=%#x.", parent, child,
                nonBlock, entry.id);
        createReconnectTimer(entry);
        return true;
    case EAaPEXORet_ConnectionRefused:
        log(severity, "Connection refused on gw %s, childGwName=%s nonBlock=%d routeId=%#x.", parent, child,
            nonBlock, entry.id);
        break;
    default:
        if (result == EAaPEXORet_AddressNotAvailable && isReconnect) {
            log.inf("Cannot assign requested address on gw %s, childGwName=%s nonBlock=%d routeId=%#x.",
                    parent, child, nonBlock, entry.id);
            return true;
        }
        log(severity,
            "Failed to connect, result=%d errno=%d (%s) gwName=%s childGwName=%s nonBlock=%d routeId=%#x.",
            result, boardErrno(), strerror(boardErrno()), parent, child, nonBlock, entry.id);
    }
    // Reached after a refusal or another failure. The route stays, and the timer's message leads
    // back here through reconnect().
    return createReconnectTimer(entry);
}

bool RouteProgramming::reconnect(u32 routeId)
{
    // Half the timer's latency. If reconnectLatencyUs were 1000000, that would be 1000 ms and the
    // limit 500 ms, so a message 200 ms after arming is not taken for the timer's.
    constexpr u64 earliest = reconnectLatencyUs / 1000 * aaMillisecond / 2;
    const auto found = storage_.routeEntries.find(routeId);
    if (found == storage_.routeEntries.end()) {
        print.in(__func__).inf("Route entry not found, routeId=0x%x. Route probably removed.", routeId);
        // removeEntry() kept the id reserved while the timer was pending. Its message has now
        // arrived, so the id can be given to another route without that message reaching the wrong
        // one.
        routeIds_.release(routeId);
        return true;
    }
    RouteEntry& entry = *found->second;
    if (!entry.shallConnect()) {
        print.in(__func__, &entry.localIp)
            .wrn("Reconnect requested for invalid route, protocol=%d.", int(entry.protocol));
        return false;
    }
    if (!entry.reconnectInProgress || aaNow() - entry.reconnectArmedAt < earliest) // not from its timer
        return false;
    // No timer is pending any more. This must be cleared even if the peer has connected meanwhile,
    // or removeEntry() would leave the id to a message that does not come.
    entry.reconnectInProgress = false;
    if (!entry.childGwName.empty())
        return true;
    // A connect needs the parent. If it is missing and cannot be restored, the next timer tries
    // again.
    if (entry.gateway->isMissing && !refreshKernelGw(entry))
        return createReconnectTimer(entry);
    return triggerConnect(entry, true);
}

// --- Removing

static bool deleteKernelRoute(const RouteEntry& entry)
{
    const EAaPEXORet result =
        AaPEXO_syscom_route_del_with_mask(entry.kernelNid(), entry.remoteNidValidBits());
    // Success is judged by isGone() and not by a zero result, so a route that the kernel no longer
    // has does not block the removal.
    if (!isGone(result))
        print.in(__func__, &entry.localIp)
            .wrn("Failed to remove route from kernel, result=%d errno=%d (%s) rnid=%#x/%u/%#x.", result,
                 boardErrno(), strerror(boardErrno()), entry.remoteNid(), entry.remoteNidValidBits(),
                 entry.kernelNid());
    return isGone(result);
}

static bool deleteKernelGateway(const Gateway& gateway)
{
    const EAaPEXORet result = deleteParent(gateway);
    // Stricter than for routes: a nonzero result passes only if the gateway was already marked as
    // missing.
    if (!result || (gateway.isMissing && isGone(result)))
        return true;
    print.in(__func__, &gateway.localIp)
        .wrn("Failed to remove gw from kernel, result=%d errno=%d (%s) name=%s.", result, boardErrno(),
             strerror(boardErrno()), gateway.name.c_str());
    return false;
}

EAaSysComGwStatus RouteProgramming::removeEntry(u32 routeId)
{
    const auto found = storage_.routeEntries.find(routeId);
    if (found == storage_.routeEntries.end()) {
        print.in(__func__).wrn("Route entry does not exist, routeId=0x%x.", routeId);
        return EAaSysComGwStatus_Ok;
    }
    // This copy keeps the entry alive after it is erased from routeEntries below, where its keys
    // and child names are still needed.
    const std::shared_ptr<RouteEntry> entry = found->second;
    Gateway& gateway = *entry->gateway;
    const bool isLast = gateway.routeIds.size() == 1;
    if (entry->childGwName.empty())
        print.in(__func__).wrn("No peers connected, rnid=0x%x/%u.", entry->remoteNid(),
                               entry->remoteNidValidBits());
    else if (!deleteKernelRoute(*entry))
        return EAaSysComGwStatus_TransportError;
    if (isLast && !deleteKernelGateway(gateway))
        return EAaSysComGwStatus_TransportError;
    if (!entry->reconnectInProgress) { // otherwise, the message of its timer releases it
        print.in(__func__, &entry->localIp)
            .inf("Reconnect is not in progress. Route id will be released, routeId=%#x, name=%s.", routeId,
                 gateway.name.c_str());
        routeIds_.release(routeId);
    }
    storage_.subscribers.removeAll(entry->subscriberKey()); // they can no longer unsubscribe
    storage_.routeEntries.erase(found);
    gateway.routeIds.erase(routeId);
    // The last route's kernel gateway was deleted above. leaveConnection() matters only while the
    // parent stays for other routes.
    if (isLast)
        storage_.gateways.erase(entry->gatewayKey());
    else
        leaveConnection(*entry);
    return EAaSysComGwStatus_Ok;
}

// Leaves the connection to another entry that uses it, and which may have to connect again, or closes it.
void RouteProgramming::leaveConnection(const RouteEntry& removed)
{
    if (const std::vector<RouteEntry*> sharers = storage_.sharersWith(removed); !sharers.empty()) {
        RouteEntry& heir = *sharers.front();
        // The heir takes over the pending child's name, so that handleGwRemoved() can still match
        // that child to an entry if the connect fails.
        if (heir.connectingGwName.empty())
            heir.connectingGwName = removed.connectingGwName;
        ensureReconnect(storage_, heir);
    }
    // Must follow the handover above, which may have given the child a new user.
    deleteChildIfUnused(storage_, removed.childGwName);
    deleteChildIfUnused(storage_, removed.connectingGwName);
}

EAaSysComGwStatus RouteProgramming::removeAllEntries()
{
    bool isClean = true;
    for (const auto& [id, entry] : storage_.routeEntries) {
        // With &= the loop goes on after a failure, so one route that cannot be deleted does not
        // keep the others in the kernel.
        isClean &= entry->childGwName.empty() || deleteKernelRoute(*entry);
        // An id with a pending timer stays reserved until reconnect() gets the message and finds
        // no entry for it.
        if (!entry->reconnectInProgress)
            routeIds_.release(id);
    }
    for (const auto& [key, gateway] : storage_.gateways)
        isClean &= deleteKernelGateway(*gateway);
    storage_.routeEntries.clear();
    storage_.gateways.clear();
    return isClean ? EAaSysComGwStatus_Ok : EAaSysComGwStatus_TransportError;
}

} // namespace AaSysComKernelGw
