// Limits the messages that wait for other nodes. AaSysComPoolRoom.h explains the rule.
#include "AaRTOSAccounts.h"
#include "AaRTOSLargeBlocks.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include "IPC.h"
#include <algorithm>
#include <unistd.h>

namespace {

using AaRtos::Account;

constexpr i32 few = 256, many = 4096; // AaSysComPoolRoom.h explains them

// Short payloads of large messages need no payload object.
u32 objectSize(u32 payload)
{
    return payload > aaSysComLargeMaxInline ? payload : 0;
}

// True if the node has taken nothing for three quarters of a second although messages wait for it.
bool hangs(const Account& node)
{
    return !node.tookWithin(aaSecond * 3 / 4);
}

// True if the node's messages leave enough of the pool to others. One may always wait, but large messages for
// many silent nodes must not use up the pool. A thread that has waited may use more, so it also reaches a
// node that is flooded by others.
bool hasShare(const Account& node, u32 payload, bool hasWaited)
{
    const u32 object = objectSize(payload);
    const bool isShort = payload && !object;
    const i32 waiting = object ? node.payloads : node.bytes;
    const u64 size = object ? aaSysComInfo()->largePoolSize : u64(std::max(IPC_msgPoolTotalSizeGet(), 0));
    // The new object is already reserved. While its thread waits, it counts as used, as for all other
    // threads. Otherwise, the largest would always be first.
    const u64 own = hasWaited ? object : 0;
    const auto isFree = [=](u64 bytes) {
        return object ? aaSysComInfo()->largePoolFree + own >= bytes : AaRtos::poolHasFree(bytes);
    };
    const bool isFirst = waiting <= 0 && (!isShort || isFree(aaSysComPoolReserve() / 4));
    if (isFirst || isFree(size / 2 + u64(waiting))) [[likely]]
        return true;
    if (hangs(node))
        return false;
    if (object) // because only large messages fail when this memory is used up
        return hasWaited && isFree(size / 8 + own);
    const u64 others = aaSysComPoolReserve() * (isShort ? 3 : 2) / 2;
    return node.takes && isFree(others + u64(waiting / (hasWaited ? 2 : 1)));
}

bool hasRoom(const Account& node, u32 payload)
{
    return node.load() < few && hasShare(node, payload, false);
}

[[gnu::noinline]] bool awaitRoom(const Account& node, u32 payload)
{
    const AaCancelGuard cancel; // a thread must not end while it sends
    const u32 object = objectSize(payload);
    const u64 unit = (payload && !object ? 3 : 1) * aaMillisecond;
    const auto patience = [=] { return aaSysComPatienceMs() * unit; };
    const bool mayWait = patience() > 0;
    u64 start = aaNow();
    while (!hangs(node) && aaNow() < start + patience()) {
        usleep(100);
        if (hasRoom(node, payload)) // checked last, because this thread may have been suspended
            return true;
        if (object && !hasShare(node, payload, false)) // some need seconds on a slow link
            start = node.since;
    }
    // Large messages get the share of threads that have waited even if their thread never waits.
    return (mayWait || node.messages < many) && hasShare(node, payload, mayWait || payload);
}

} // namespace

bool aaSysComMayWait(void* buffer, TAaSysComNid nid, u32 payload)
{
    Account& node = AaRtos::accountOf(nid);
    if (AaRtos::isChargedTo(buffer, node)) // a gateway passes it on
        return true;
    if (aaSysComFlags.largePoolNoLimit)
        payload = 0;
    if (!hasRoom(node, payload) && !awaitRoom(node, payload)) [[unlikely]]
        return false;
    AaRtos::charge(buffer, node, objectSize(payload));
    return true;
}

bool aaSysComMayPassOn(TAaSysComNid nid)
{
    const Account* node = AaRtos::findAccount(nid);
    return !node || hangs(*node) || node->load() < 2 * few;
}

bool aaSysComTakesNow(void* buffer, TAaSysComNid nid, bool hasWaited)
{
    Account& node = AaRtos::accountOf(nid);
    if (!hasRoom(node, 0)) {
        if (hangs(node))
            return !node.takes;
        if (!hasWaited || node.messages >= many || !hasShare(node, 0, false))
            return false;
    }
    AaRtos::charge(buffer, node);
    return true;
}
