// What the daemon's services send to a busy node. Their threads never wait, and the message pool has no room
// for all that they may send at once, for example to 50 applications that start together, or to a master that
// has restarted. So their messages wait instead, in the daemon's own memory, and the keeper sends them.
#include "AaClock.h"
#include "AaGuards.h"
#include "AaMessage.h"
#include "AaRTOSAccounts.h"
#include "AaRTOSLargeBlocks.h"
#include "AaStartupMode.h"
#include "AaSysComInternal.h"
#include "AaSysComPacing.h"
#include "AaSysComPoolRoom.h"
#include "AaSysComStart.h"
#include "IPC.h"
#include "LifeCycle/Identity.h"
#include <deque>
#include <map>
#include <new>
#include <vector>

namespace {

using Bytes = std::vector<u8>;
struct Queue {
    std::deque<Bytes> messages;
    size_t size = 0;
    u64 lastSent = aaNow();
};

std::mutex lock; // of both
std::map<TAaSysComNid, Queue>& queues = *new std::map<TAaSysComNid, Queue>;
size_t sizeLeft = 16 << 20;
std::atomic<bool> isAnyWaiting = false;

constinit thread_local bool isKeeper = false;

// False for messages that a gateway passes on, because their sender waits for them or they already have a
// place in the pool, and for those with a wrong length: the echo service returns what any process has
// written.
bool mayWaitHere(const void* message, TAaSysComNid node)
{
    const size_t length = aaMsg::length(message);
    return aaSysComNid(aaMsg::sender(message)) == aaSysComOwnNid() &&
           !AaRtos::isChargedTo(message, AaRtos::accountOf(node)) && length >= aaSysComHeaderSize &&
           length <= IPC_getRealMessageSize(message);
}

// Call with the lock held. Each node may use half of what the others leave, so that one that hangs leaves
// enough to them.
bool keep(TAaSysComNid node, const void* message)
try {
    Queue& queue = queues[node];
    const size_t length = aaMsg::length(message), size = sizeof(Bytes) + length;
    if (queue.size + size > sizeLeft)
        return false;
    const auto* begin = static_cast<const u8*>(message);
    queue.messages.emplace_back(begin, begin + length);
    queue.size += size;
    sizeLeft -= size;
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// Call with the lock held.
void removeFirst(Queue& queue)
{
    Bytes& first = queue.messages.front();
    const size_t size = sizeof first + first.size();
    explicit_bzero(first.data(), first.size()); // it may contain a password
    queue.messages.pop_front();
    queue.size -= size;
    sizeLeft += size;
}

// Returns false if the message must wait on. The first one of a round waits like an application's, also no
// longer, but the next ones only need room in the pool. Otherwise, applications that flood the node would
// nearly always be faster.
bool sendCopy(TAaSysComNid node, const Bytes& waiting, bool hasWaited)
{
    if (!AaRtos::poolHasRoom(0, waiting.size()))
        return false;
    AaMessage message(IPC_msgBufAlloc(u32(waiting.size()), aaMsg::id(waiting.data()), 0));
    if (!message)
        return false;
    std::memcpy(message.get(), waiting.data(), waiting.size());
    if (!aaSysComTakesNow(message.get(), node, hasWaited))
        return false;
    AaSysComRouter_RouteMsg(message.handle(), 0, 0);
    return true;
}

} // namespace

bool aaSysComSendsLater(void** message, TAaSysComNid node)
{
    if (AaStartupGetStartupMode() != EAaStartupMode_Ce || isKeeper || !mayWaitHere(*message, node))
        return false;
    if (!isAnyWaiting && aaSysComTakesNow(*message, node)) [[likely]]
        return false;
    {
        const AaMutexLock held(lock);
        if (!queues.contains(node) && aaSysComTakesNow(*message, node))
            return false;
        if (!keep(node, *message))
            return true;
    }
    AaRtos::uncharge(*message); // a link may have brought it back
    AaSysComMsgDestroy(message);
    if (!isAnyWaiting.exchange(true))
        aaSysComWakeKeeper();
    return true;
}

u64 aaSysComSendWaiting()
{
    if (!isAnyWaiting)
        return aaSecond;
    constexpr u32 most = 256; // for each node in one round, because the keeper has other duties too
    constexpr u64 patience = aaSysComMostPatienceMs * aaMillisecond;
    isKeeper = true;
    bool isAnySent = false;
    std::unique_lock held(lock);
    for (auto i = queues.begin(); i != queues.end();) {
        auto& [node, queue] = *i;
        bool isSent = true;
        for (u32 count = 0; isSent && count < most && !queue.messages.empty(); ++count) {
            const Bytes& first = queue.messages.front();
            const bool hasWaited = count > 0 || aaNow() >= queue.lastSent + patience;
            // It stays there until it is sent, so that no later one overtakes it.
            held.unlock();
            isSent = sendCopy(node, first, hasWaited);
            held.lock();
            if (isSent) {
                isAnySent = true;
                queue.lastSent = aaNow();
                removeFirst(queue);
            }
        }
        i = queue.messages.empty() ? queues.erase(i) : std::next(i);
    }
    isAnyWaiting = !queues.empty();
    return queues.empty() ? aaSecond : isAnySent ? 0 : aaMillisecond;
}
