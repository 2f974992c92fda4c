/*
 * Receives the kernel's gateway notifications and brings the route entries in line with them.
 * run() reads one notification at a time and handle() selects a handler by its type;
 * handleGatewayEvent() checks the size, skips other nodes' gateways and calls the handler with the
 * storage lock held, since the control thread changes the same entries. A connected child is
 * matched by parent name and peer address, gets its kernel routes and is reported as Up. A removed
 * child loses them, is reported as Lost and leads to a reconnect. An exit notification for the own
 * node ends the loop.
 */
#include "EventThread.h"
#include "AaSysComKernelGw.h"
#include "AaSysComInternal.h"
#include "AaSysTime.h"
#include "Common/Kernel.h"
#include "Common/Names.h"
#include "Print.h"
#include "SysComNet.h"

namespace AaSysComKernelGw {

namespace {

// The structures are loaded directly from the received bytes, so a change of size or padding must
// stop the build and not shift the fields.
static_assert(sizeof(SSysComNetEvent) == 40 && offsetof(SSysComNetEvent, name) == 20 &&
              sizeof(SSysComNetAdded) == 24);

std::string textOf(const char (&field)[SYSCOMNET_NAME_SIZE])
{
    // The length is limited by the field's size, so a name may fill the field without a
    // terminator.
    return {field, aaTextLength(field, sizeof field)};
}

bool hasSize(std::span<const u8> bytes, size_t size, bool isExact)
{
    if (isExact ? bytes.size() == size : bytes.size() >= size)
        return true;
    print.in(__func__).wrn("Unexpected amount of bytes received, expected=%d received=%u.", int(size),
                           u32(bytes.size()));
    return false;
}

// The socket addresses of an event, after their count. All have the size of the first one.
class Addresses {
public:
    // Reads the count at once, so rest must hold at least two bytes. The size withCount in
    // handle() ensures this.
    explicit Addresses(std::span<const u8> rest)
        : count(aaLoadBig<u16>(rest.data())), bytes_(rest.subspan(sizeof count))
    {
    }

    // Must succeed before present() or at() is called: size_ is 0 until then, and present()
    // divides by it.
    bool findSize()
    {
        if (bytes_.size() < sizeof(sockaddr_in))
            print.in(__func__).wrn("Not enough bytes, expectedBytes=%u allReceivedBytes=%u.",
                                   u32(sizeof(sockaddr_in)), u32(bytes_.size()));
        else if (!(size_ = sizeAt(0)))
            print.in(__func__).wrn("Invalid family, family=%d.", aaLoad<sa_family_t>(bytes_.data()));
        return size_;
    }
    // The number of addresses that the event really contains.
    u32 present() const { return u32(std::min<size_t>(count, bytes_.size() / size_)); }
    // Gives nothing for an address that is cut off or has another size than the first. With a
    // count of 3 but 40 bytes of 16-byte IPv4 addresses, present() is 2, so at(2) is empty.
    std::optional<sockaddr_storage> at(u32 index) const
    {
        if (index >= present() || sizeAt(index * size_) != size_)
            return std::nullopt;
        sockaddr_storage address{};
        std::memcpy(&address, &bytes_[index * size_], size_);
        return address;
    }

    // The number that the event claims, which can be larger than present().
    const u16 count;

private:
    size_t sizeAt(size_t offset) const
    {
        const auto family = aaLoad<sa_family_t>(&bytes_[offset]);
        return family == AF_INET ? sizeof(sockaddr_in) : family == AF_INET6 ? sizeof(sockaddr_in6) : 0;
    }

    std::span<const u8> bytes_;
    size_t size_ = 0;
};

} // namespace

// One gateway event, split into its parts. rest views the receive buffer of run(), so an Event
// must not be kept beyond its handler; the name is a copy.
struct EventThread::Event {
    u32 number;
    std::string name;
    Bytes rest;
};

void EventThread::run()
{
    constexpr u32 pauseUs = 50;
    for (u8 buffer[1024]; isRunning_;) {
        const Bytes bytes = socket_.receive(buffer);
        // Nothing was received. The short sleep keeps the loop from taking the whole processor
        // while it waits.
        if (bytes.empty())
            AaSysTimeSleep(pauseUs, EAaSysTimeScale_Microseconds);
        else if (const auto type = aaLoadBig<u16>(buffer); handle(type, bytes))
            print.in(__func__).dbg("Successfully handled 0x%x notification, receivedBytes=%d.", type,
                                   int(bytes.size()));
        else
            print.in(__func__).wrn("Failed to handle 0x%x notification, receivedBytes=%d.", type,
                                   int(bytes.size()));
    }
    socket_.close();
}

bool EventThread::handle(u16 type, Bytes bytes)
{
    // common is 40 bytes, as asserted above, so an event with an address count has at least 42.
    constexpr size_t common = sizeof(SSysComNetEvent), withCount = common + sizeof(u16);
    // The handlers for added and bound gateways only print. Without debug output their events are
    // neither parsed nor do they wait for the lock.
    const bool isDebugging = print.isOn();
    switch (type) {
    case SYSCOMNET_ROUTE_ADDED:
        print.in(__func__).dbg("Event: route added (%#x)", type);
        return true;
    case SYSCOMNET_ROUTE_REMOVED:
        print.in(__func__).dbg("Event: route removed (%#x)", type);
        return true;
    case SYSCOMNET_GW_ADDED:
        print.in(__func__).dbg("Event: gw added (%#x)", type);
        return !isDebugging ||
               handleGatewayEvent(bytes, common + sizeof(SSysComNetAdded), true, &EventThread::handleGwAdded);
    case SYSCOMNET_GW_BOUND:
        print.in(__func__).dbg("Event: gw bound (%#x)", type);
        return !isDebugging || handleGatewayEvent(bytes, withCount, false, &EventThread::handleGwBound);
    case SYSCOMNET_GW_CONNECTED:
        print.in(__func__).dbg("Event: gw connected (%#x)", type);
        return handleGatewayEvent(bytes, withCount, false, &EventThread::handleGwConnected);
    case SYSCOMNET_GW_REMOVED:
        print.in(__func__).dbg("Event: gw removed (%#x)", type);
        return handleGatewayEvent(bytes, common, false, &EventThread::handleGwRemoved);
    // Not from the kernel: the control thread sends it with NotificationSocket::sendExit(), so
    // that it arrives through the same socket and wakes no second mechanism.
    case AASYSCOM_KERNELGW_EXIT_MSG:
        print.in(__func__).dbg("Event: exit (%#x)", type);
        return handleExitMessage(bytes);
    }
    return false;
}

bool EventThread::handleGatewayEvent(Bytes bytes, size_t leastSize, bool isExact,
                                     bool (EventThread::*handler)(const Event&))
{
    if (!hasSize(bytes, leastSize, isExact))
        return false;
    const auto common = aaLoad<SSysComNetEvent>(bytes.data());
    const Event event{common.number, textOf(common.name), bytes.subspan(sizeof common)};
    if (getNid(event.name) != storage_->ownNid) // belongs to another node on this kernel
        return true;
    // Taken only after the node check, so events of other nodes do not wait for the control
    // thread.
    const std::lock_guard held(storage_->lock);
    return (this->*handler)(event);
}

bool EventThread::handleExitMessage(Bytes bytes)
{
    if (!hasSize(bytes, sizeof(ExitNotification), true))
        return false;
    // An exit for another node counts as handled but leaves this loop running.
    isRunning_ = aaLoad<ExitNotification>(bytes.data()).nid != storage_->ownNid;
    return true;
}

// --- Events that are only printed

bool EventThread::handleGwAdded(const Event& event)
{
    const auto added = aaLoad<SSysComNetAdded>(event.rest.data());
    print.in(__func__).dbg("Gateway added %s, seq=%u name=%s oldname=%s flags=%u.",
                           added.flags == SYSCOMNET_AFTER_ACCEPT    ? "after accept"
                           : added.flags == SYSCOMNET_WITH_NEW_NAME ? "with new name"
                                                                    : "",
                           event.number, event.name.c_str(), textOf(added.oldName).c_str(), added.flags);
    return true;
}

bool EventThread::handleGwBound(const Event& event)
{
    Addresses addresses(event.rest);
    if (!addresses.count)
        print.in(__func__).wrn("Address is missing, name=%s.", event.name.c_str());
    if (!addresses.count || !addresses.findSize())
        return false;
    u32 converted = 0;
    for (u32 i = 0; i < addresses.present(); ++i)
        if (const auto address = addresses.at(i)) {
            print.in(__func__, &*address)
                .dbg("%u: Gateway bound, seq=%u name=%s addrCount=%u.", i, event.number, event.name.c_str(),
                     addresses.count);
            ++converted;
        }
    // Catches addresses that are cut off as well as those of another size: with a count of 3 and
    // two usable ones, converted is 2 and the event fails.
    if (converted != addresses.count)
        print.in(__func__).wrn("Failed to convert address from kernel, name=%s.", event.name.c_str());
    return converted == addresses.count;
}

// --- A child connects

bool EventThread::handleGwConnected(const Event& event)
{
    std::string name = event.name;
    // Closes the child and returns the given result. name is captured by reference, so after a
    // rename the new name is used. The result is true for a peer that is not allowed, since
    // refusing it is the proper handling, and false for an error.
    const auto reject = [&](bool isHandled) { return rejectChild(name), isHandled; };
    Addresses addresses(event.rest);
    if (!addresses.count) {
        print.in(__func__).wrn("Address is missing, name=%s.", name.c_str());
        return false;
    }
    if (isParentGw(name)) { // not a child; deleting it would remove its routes
        print.in(__func__).wrn("Failed to found gw names in %s.", name.c_str());
        return false;
    }
    if (!addresses.findSize())
        return reject(false);
    const auto peer = addresses.at(0);
    if (!peer) {
        print.in(__func__).wrn("%d: Failed to convert address from kernel, name=%s.", __LINE__, name.c_str());
        return reject(false);
    }
    const std::vector<RouteEntry*> entries = entriesAllowing(parentNameOf(name), *peer);
    if (entries.empty())
        return reject(true);
    // Renamed before any route is installed, because entries and kernel routes refer to the child
    // by name. The first entry provides the nid for the name even if several share the child.
    if (hasKernelsName(name) && !renameChildName(*entries.front(), name))
        return reject(false);
    // Several entries can allow the same peer, and each needs its own kernel route. If one fails,
    // the child is closed; entries already done hold its name, so handleGwRemoved() resets them
    // when the removal is reported.
    for (RouteEntry* entry : entries)
        if (!installKernelRoute(*entry, name))
            return reject(false);
    print.in(__func__, &*peer)
        .inf("Gateway connected, seq=%u name=%s addrCount=%u.", event.number, name.c_str(), addresses.count);
    // Starts at 1, as the first address was used as the peer. Further ones are only logged.
    for (u32 i = 1; i < addresses.present(); ++i) {
        if (const auto further = addresses.at(i))
            print.in(__func__, &*further).wrn("Will not be processed, name=%s.", name.c_str());
        else
            print.in(__func__).wrn("%d: Failed to convert address from kernel, name=%s.", __LINE__,
                                   name.c_str());
    }
    return true;
}

std::vector<RouteEntry*> EventThread::entriesAllowing(const std::string& parentName,
                                                      const sockaddr_storage& peer) const
{
    std::vector<RouteEntry*> entries = storage_->entriesOf(parentName);
    if (entries.empty()) {
        print.in(__func__, &peer).wrn("Gateway %s does not exist. Peer is not allowed.", parentName.c_str());
        return {};
    }
    std::erase_if(entries, [&](const RouteEntry* entry) { return !entry->isAllowed(peer); });
    // The function may hold back the warning, but the peer is refused either way.
    if (entries.empty() && aaSysComShouldLogRefusal())
        print.in(__func__, &peer).wrn("Matching route entry not found. Peer is not allowed.");
    return entries;
}

bool EventThread::renameChildName(const RouteEntry& entry, std::string& name)
{
    Gateway& gateway = *entry.gateway;
    // The argument false marks an incoming connection; triggerConnect() passes true. The count
    // rises even if the rename fails, so the next child gets another name.
    const std::string newName = GatewayNameGenerator::generateChild(gateway.name, false, entry.remoteNid(),
                                                                    ++gateway.incomingConnectCount);
    if (const EAaPEXORet result = AaPEXO_syscom_gw_rename(name.c_str(), newName.c_str())) {
        print.in(__func__, &entry.localIp)
            .wrn("Failed to rename gateway, oldName=%s newName=%s result=%d errno=%d (%s).", name.c_str(),
                 newName.c_str(), result, boardErrno(), strerror(boardErrno()));
        return false;
    }
    // Changed only after success, so that on failure the caller closes the child under the name
    // the kernel still knows.
    name = newName;
    return true;
}

// If a peer connects again before the loss of its old connection is noticed, closes the old one.
bool EventThread::installKernelRoute(RouteEntry& entry, const std::string& childName)
{
    if (!reAddKernelRoute(entry, childName)) {
        if (!entry.childGwName.empty()) // the old child may just have lost the route
            rejectChild(entry.childGwName);
        return false;
    }
    // The new name must be in place before deleteChildIfUnused() runs, or this entry would itself
    // still count as a user of the old child.
    const std::string before = std::exchange(entry.childGwName, childName);
    if (entry.connectingGwName == childName)
        entry.connectingGwName.clear();
    entry.status = RouteStatus::Connected;
    deleteChildIfUnused(*storage_, before);
    storage_->subscribers.notify(entry.subscriberKey(), EAaSysComGwRouteStatus_Up);
    return true;
}

// --- A child goes

bool EventThread::handleGwRemoved(const Event& event)
{
    const std::string& name = event.name;
    print.in(__func__).dbg("Gateway removed, seq=%u name=%s.", event.number, name.c_str());
    // Entries do not refer to a parent as their child, and a child that still has the kernel's
    // name was not renamed and so not assigned to one.
    if (isParentGw(name) || hasKernelsName(name))
        return true;
    const std::vector<RouteEntry*> all = storage_->entriesOf(parentNameOf(name));
    std::vector<RouteEntry*> affected = all;
    std::erase_if(affected, [&](const RouteEntry* entry) {
        return entry->childGwName != name && entry->connectingGwName != name;
    });
    if (affected.empty()) {
        print.in(__func__).inf("Failed to get route entry, name=%s. Route entry removed.", name.c_str());
        return true;
    }
    const RouteEntry& first = *affected.front();
    // Read before the loop, because removeKernelRoute() empties childGwName.
    const bool wasUp = first.childGwName == name;
    for (RouteEntry* entry : affected) {
        if (entry->childGwName == name)
            removeKernelRoute(*entry);
        if (entry->connectingGwName == name)
            entry->connectingGwName.clear();
    }
    // Covers sharers that were still waiting for this connection and hold no child name
    // themselves, so they were not affected above.
    for (RouteEntry* sharer : storage_->sharersWith(first))
        if (sharer->childGwName.empty())
            sharer->status = RouteStatus::Disconnected;

    // A refresh deletes all children of the parent. If it fails, it is repeated before the next connect.
    const auto hasChild = [](const RouteEntry* entry) {
        return !entry->childGwName.empty() || !entry->connectingGwName.empty();
    };
    bool isHandled = true;
    // The order of the conditions matters. The refresh runs only if no entry of the parent has a
    // child or a pending one, which it would delete. Its result goes into isHandled, and the
    // gateway is printed only if the connection had been up.
    if (first.shallRefreshGateway() && std::ranges::none_of(all, hasChild) &&
        (isHandled = refreshKernelGw(first)) && wasUp)
        first.gateway->print();
    // Comes after the refresh, so that the next connect finds the new parent. With &= each
    // affected entry gets its reconnect even if an earlier step failed.
    for (RouteEntry* entry : affected)
        isHandled &= ensureReconnect(*storage_, *entry);
    return isHandled;
}

void EventThread::removeKernelRoute(RouteEntry& entry)
{
    // Emptied even if the kernel call below fails, because the child is gone in any case. The old
    // name is kept for the log.
    const std::string name = std::exchange(entry.childGwName, "");
    const u16 nid = entry.remoteNid(), kernelNid = entry.kernelNid();
    const u8 bits = entry.remoteNidValidBits();
    if (const EAaPEXORet result = AaPEXO_syscom_route_del_with_mask(kernelNid, bits); isGone(result))
        print.in(__func__).inf("Route removed, name=%s rnid=%#x/%u/%#x.", name.c_str(), nid, bits, kernelNid);
    else
        print.in(__func__).wrn("Failed to remove route, name=%s result=%d errno=%d (%s) rnid=%#x/%u/%#x.",
                               name.c_str(), result, boardErrno(), strerror(boardErrno()), nid, bits,
                               kernelNid);
    entry.status = RouteStatus::Disconnected;
    storage_->subscribers.notify(entry.subscriberKey(), EAaSysComGwRouteStatus_Lost);
}

u32 kernel_gw_ev(void* argument)
{
    // Takes over the object that startEventThread() released and deletes it when run() returns.
    std::unique_ptr<EventThread>(aaLoad<EventThread*>(argument))->run();
    return 0;
}

} // namespace AaSysComKernelGw
