// Limits the messages that wait for other nodes. AaSysComPoolRoom.h explains the rule.
#include "AaRTOSAccounts.h"
#include "AaRTOSLargeBlocks.h"
#include "AaSysComInternal.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include "IPC.h"
#include <algorithm>

namespace {

using AaRtos::Account;

// True if this many bytes are free in the message pool, or if payload is not 0, in the memory for payload
// objects. payload is the size of the new object, which is already reserved and counts as free.
bool isFree(u64 bytes, u32 payload)
{
    return payload ? u64(aaSysComInfo()->largePoolFree) + payload >= bytes : AaRtos::poolHasFree(bytes);
}

// True if this node's messages take no more than is free beyond half of the pool. One may always wait.
bool hasShare(const Account& node, u32 payload)
{
    const i32 waiting = payload ? node.payloads : node.bytes;
    const u64 size = payload ? aaSysComInfo()->largePoolSize : u64(std::max(IPC_msgPoolTotalSizeGet(), 0));
    return waiting <= 0 || isFree(size / 2 + u64(waiting), payload);
}

// True if this node takes at least this many messages in a second. By default, it is so fast that messages
// for other nodes may wait behind its own in a link.
bool isQuick(const Account& node, u32 perSecond = 256)
{
    return !node.isSlow(perSecond) && node.tookWithin(3 * aaSysComMostPatienceMs * aaMillisecond);
}

// True if the message may be sent although the node's share is used up. Called if the thread does not wait,
// or has waited long enough. Only large messages fail when the memory for payload objects is used up, so a
// gateway that hangs for a moment may use nearly all of it.
bool mayExceedShare(const Account& node, u32 payload)
{
    return payload ? node.tookWithin(aaSecond) && isFree(aaSysComInfo()->largePoolSize / 8 + payload, payload)
                   : node.takes && isQuick(node) && isFree(aaSysComPoolReserve(), payload);
}

// True if the node will take the next message soon.
bool isReady(const Account& node, u32 payload, bool comesFirst = false)
{
    return node.load() <= node.pace * (comesFirst ? 0.5f : 0.375f) && hasShare(node, payload);
}

bool isWorthWaitingFor(const Account& node, u32 payload, u32 patienceMs)
{
    const u32 longer = payload ? 1 : 3; // UDPCP tries for 600 ms before it gives up a message
    return node.tookWithin(longer * patienceMs * aaMillisecond) && (payload || !node.isSlow());
}

[[gnu::noinline]] bool awaitTurn(const Account& node, u32 payload)
{
    const AaCancelGuard cancel; // a thread must not end while it sends
    const u64 soon = aaNow() + aaSecond / 8;
    for (;; usleep(100)) {
        const bool isWorthWaiting = isWorthWaitingFor(node, payload, aaSysComPatienceMs());
        const bool comesFirst = aaNow() >= soon;
        if (isReady(node, payload, comesFirst)) // checked last, because this thread may have been suspended
            return true;
        if (!isWorthWaiting)
            return hasShare(node, payload) || mayExceedShare(node, payload);
    }
}

} // namespace

bool aaSysComMayWait(void* buffer, TAaSysComNid nid, u32 payload)
{
    Account& node = AaRtos::accountOf(nid);
    if (AaRtos::isChargedTo(buffer, node)) // a gateway passes it on
        return true;
    if (aaSysComFlags.largePoolNoLimit)
        payload = 0;
    if (!isReady(node, payload) && !awaitTurn(node, payload)) [[unlikely]]
        return false;
    AaRtos::charge(buffer, node, payload);
    return true;
}

bool aaSysComMayPassOn(TAaSysComNid nid, bool holdsUpOthers)
{
    const Account* node = AaRtos::findAccount(nid);
    return !node || isReady(*node, 0, true) || !isQuick(*node, holdsUpOthers ? 256 : 64);
}
