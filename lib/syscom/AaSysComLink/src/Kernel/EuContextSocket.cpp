/*
 * Sends a message straight from the calling thread, through a socket that each thread creates at
 * its first use and that is closed when the thread ends. The state that threads share is the
 * account of the receiving node: its takes flag decides whether a full node is retried for about a
 * second or tried just once, and isDetoured keeps messages in order while others still go through
 * the link's EU. A message is used up here unless send() returns false.
 */
#include "EuContextSocket.h"
#include "AaAssert.h"
#include "AaClock.h"
#include "AaPEXO.h"
#include "AaRTOSAccounts.h"
#include "AaStartupMode.h"
#include "AaSysComInternal.h"
#include "AaSysComPacing.h"
#include "Print.h"
#include "SysComNet.h"
#include <sys/socket.h>
#include <unistd.h>

namespace AaSysComLink {

std::atomic<bool> EuContextSocket::m_allowSendingInEuContext{true};

// Not a thread_local object: exit() destroys those before the exit handlers run, which may still send.
EuContextSocket& EuContextSocket::ofThisThread()
{
    static constinit thread_local EuContextSocket* own = nullptr;
    if (!own) [[unlikely]] {
        // One key serves the whole process, as a static is initialized only once; each thread
        // stores its own pointer under it.
        static const pthread_key_t atThreadEnd = [] {
            pthread_key_t key;
            // Clearing own lets a later destructor of the same thread send again: it gets a new
            // socket instead of the deleted one.
            const int error = pthread_key_create(&key, [](void*) { delete std::exchange(own, nullptr); });
            AA_ASSERT(error == 0);
            return key;
        }();
        own = new EuContextSocket;
        // The handler runs only for threads that stored a value other than null.
        pthread_setspecific(atThreadEnd, own);
    }
    return *own;
}

void EuContextSocket::create()
{
    SysComNetSetLocalNode(aaSysComOwnNid());
    try {
        // setFullHeader() handles its own exception, so the handler below sees only a failed
        // creation. The handle then stays -1 and send() calls this again for the next message.
        socket_.create();
        setFullHeader();
    } catch (const SocketCreateException& e) {
        print.err("%s(): Failed to create socket, reason=%s errno=%u (%s)!", __func__, e.what(), u32(e.error),
                  strerrordesc_np(e.error));
    }
}

void EuContextSocket::setFullHeader()
{
    try {
        constexpr int on = 1;
        socket_.setsockopt(AaPEXO_syscom_af(), AaPEXO_syscom_so_send_fullhdr(), &on, sizeof on);
    } catch (const SocketSetSockOptException& e) {
        print.err("%s(): Failed to set SYSCOM_SO_SEND_FULLHDR on %u socket, reason=%s errno=%u (%s)!",
                  __func__, u32(e.handle), e.what(), u32(e.error), strerrordesc_np(e.error));
    }
}

void EuContextSocket::dropAllCaches()
{
    if (const i32 reason = AaPEXO_mem_dropAllCaches(1))
        print.err("%s(): Failed to drop all caches, reason=%d", __func__, reason);
    else
        print.inf("%s(): Dropped all caches, will try again to send...", __func__);
}

void EuContextSocket::giveUp(void** message, const SocketSendException& e)
{
    if (aaSysComShouldLogLoss(*message))
        print.wrn("%s(): Failed to send on EU context socket %d, reason=%s errno=%u (%s)! msgId=%#x, "
                  "sender=%#x, receiver=%#x",
                  "send", e.handle, e.what(), u32(e.error), strerrordesc_np(e.error), aaMsg::id(*message),
                  aaMsg::sender(*message), aaMsg::receiver(*message));
    // Comes last, because it destroys the message that the log line reads.
    dropUnsent(message, e.error);
}

// If a node stays full during all retries, it may hang. Until it accepts a message again, each message gets
// only one try, so that the senders don't hang too.
bool EuContextSocket::send(void** message)
{
    constexpr u32 retries = 100;
    constexpr u64 apart = 10 * aaMillisecond;
    // The result is true, as there is nothing that the caller could pass to the link's EU.
    if (!message || !*message) {
        print.err("%s(): Passing GLO_NULL as message!", __func__);
        return true;
    }
    if (socket_.getHandle() < 0) // for the first message, or if no descriptor was free
        create();
    AaRtos::Account& node = AaRtos::accountOf(aaSysComNid(aaMsg::receiver(*message)));
    const bool takes = node.takes, mayWait = AaStartupGetStartupMode() != EAaStartupMode_Ce;
    if (!mayWait && node.isDetoured) { // this message must not overtake those that wait for the link's EU
        // The message itself may be part of the count. If it is, a count of 1 means that no other
        // is ahead and the detour ends, while with 2 it must still follow the detour.
        if (node.messages > i32(AaRtos::isChargedTo(*message, node)))
            return false;
        node.isDetoured = false;
    }
    u32 left = retries;
    for (u64 next = aaNow() + apart;;) { // a try itself may take this long
        try {
            socket_.send(AaSysComMsgGetBulkMsg(*message), AaSysComSicMsgGetLength(*message),
                         takes && mayWait ? 0 : MSG_DONTWAIT);
            break;
        } catch (const SocketSendException& e) {
            // Before the end of the period, an interrupted try is repeated at once and uses up no
            // retry. After it, EINTR counts as a full node.
            if (e.error == EINTR && aaNow() < next) // a signal, for example from the profiler
                continue;
            const bool isFull = e.error == ENOBUFS || e.error == EINTR;
            if (isFull && !mayWait) {
                node.isDetoured = true;
                return false;
            }
            // A node that did not take messages before leaves below with left still at 100, so
            // this is reached only after all retries.
            if (isFull && left == 0)
                node.giveUp();
            if (!isFull || !takes || left == 0 || aaSysComIsLate()) {
                giveUp(message, e);
                return true;
            }
        }
        // Only the first refusal drops the caches. It also leaves 99 retries, so the try with 0
        // left is the 101st and last.
        if (left-- == retries)
            dropAllCaches();
        // A signal can end usleep() early, hence the loop. Adding 1 rounds up: a rest of 500
        // sleeps for 1 instead of spinning with 0.
        for (u64 now; (now = aaNow()) < next;)
            usleep(u32((next - now) / 1000 + 1));
        next = aaNow() + apart;
    }
    if (!takes)
        node.take();
    AaSysComMsgDestroy(message);
    if (left < retries)
        print.wrn("EuContextSocket::%s: Finally sent a message, retries left: %u", __func__, left);
    return true;
}

} // namespace AaSysComLink
