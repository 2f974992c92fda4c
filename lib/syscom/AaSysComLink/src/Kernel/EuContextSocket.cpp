#include "EuContextSocket.h"
#include "AaAssert.h"
#include "AaPEXO.h"
#include "AaSysComInternal.h"
#include "AaSysComPacing.h"
#include "Print.h"
#include "Retries.h"
#include "SysComNet.h"

namespace AaSysComLink {

std::atomic<bool> EuContextSocket::m_allowSendingInEuContext{true};

// Not a thread_local object: exit() destroys those before the exit handlers run, which may still send.
EuContextSocket& EuContextSocket::ofThisThread()
{
    static constinit thread_local EuContextSocket* own = nullptr;
    if (!own) [[unlikely]] {
        static const pthread_key_t atThreadEnd = [] {
            pthread_key_t key;
            const int error = pthread_key_create(&key, [](void*) { delete std::exchange(own, nullptr); });
            AA_ASSERT(error == 0);
            return key;
        }();
        own = new EuContextSocket;
        pthread_setspecific(atThreadEnd, own);
    }
    return *own;
}

void EuContextSocket::create()
{
    SysComNetSetLocalNode(aaSysComOwnNid());
    try {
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

void EuContextSocket::send(void** message)
{
    if (!message || !*message)
        return print.err("%s(): Passing GLO_NULL as message!", __func__);
    if (socket_.getHandle() < 0) // the first time, or there was no descriptor
        create();
    const auto sent = Retries::run(
        aaSysComNid(aaMsg::receiver(*message)),
        [&](i32 flags) {
            socket_.send(AaSysComMsgGetBulkMsg(*message), AaSysComSicMsgGetLength(*message), flags);
        },
        [](bool isFirst) {
            if (isFirst)
                dropAllCaches();
            return !aaSysComIsLate();
        });
    if (const auto& e = sent.failure) {
        if (aaSysComIsLossTold(*message))
            print.wrn("%s(): Failed to send on EU context socket %d, reason=%s errno=%u (%s)! msgId=%#x, "
                      "sender=%#x, receiver=%#x",
                      __func__, e->handle, e->what(), u32(e->error), strerrordesc_np(e->error),
                      aaMsg::id(*message), aaMsg::sender(*message), aaMsg::receiver(*message));
        return dropUnsent(message, e->error);
    }
    AaSysComMsgDestroy(message);
    if (sent.isLate())
        print.wrn("EuContextSocket::%s: Finally sent a message, retries left: %u", __func__, sent.left);
}

} // namespace AaSysComLink
