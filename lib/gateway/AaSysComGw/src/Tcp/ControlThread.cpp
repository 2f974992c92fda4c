#include "ControlThread.h"
#include "AaFormat.h"
#include "Common/UniqueId.h"

namespace AaSysComGw::Tcp {

bool ControlThread::startExecutorThreads(Receiver& receiver)
{
    for (u32 i = 0, amount = Settings::threadsAmount(); i < amount; ++i) {
        const std::string euName = aaFormat("%s_%u", name, i);
        auto executor = std::make_unique<ExecutorThread>(receiver, subscribers);
        if (const u32 result = executor->start(euName.c_str())) {
            tcpPrint.wrn("%s(): Failed to create TCP executor thread %d (%s), result=%d.", __func__, int(i),
                         euName.c_str(), int(result));
            continue;
        }
        tcpPrint.inf("%s(): Successfully created TCP executor thread %d (%s), euid=0x%X, m_gwEuId=0x%X.",
                     __func__, int(i), euName.c_str(), u32(executor->euId()), u32(AaProEuCurrent()));
        executors_.push_back(std::move(executor));
    }
    return !executors_.empty();
}

bool ControlThread::stopExecutorThreads()
{
    tcpPrint.in(__func__).dbg("ACTION ExecutorAction_Shutdown");
    bool all = true;
    for (const auto& executor : executors_)
        all &= executor->stop();
    return all;
}

void ControlThread::obey(Common::SocketOrder<Listener>& order)
{
    resting_.erase(order.socket->sd);
    SocketThread::obey(order);
}

void ControlThread::handleSocketEvent(u32, const std::shared_ptr<Listener>& listener)
{
    constexpr u64 rest = 100 * aaMillisecond;
    tcpPrint.in(__func__).dbg("SOCKET EPOLLIN: incoming connection sd=%d.", listener->sd);
    sockaddr_storage remote{};
    socklen_t length = sizeof remote;
    AaDescriptor socket(accept4(listener->sd, Common::asSockaddr(remote), &length, SOCK_CLOEXEC));
    if (socket)
        return handleNewConnection(listener, std::move(socket), remote);
    if (errno == EAGAIN || errno == ECONNABORTED)
        return;
    tcpPrint.in(__func__).wrn("Failed to accept, psd=%d, uniqueId=%d, errno=%d (%s).", listener->sd,
                              listener->uniqueId, errno, strerror(errno));
    // If no descriptor is free, the connection stays pending and would wake this thread again at once.
    rewatch(listener->sd, 0);
    resting_.insert(listener->sd);
    restEndsAt_ = aaNow() + rest;
}

int ControlThread::finishRound()
{
    if (resting_.empty())
        return -1;
    if (const u64 now = aaNow(); now < restEndsAt_)
        return int((restEndsAt_ - now) / aaMillisecond + 1);
    for (const int sd : std::exchange(resting_, {}))
        rewatch(sd, EPOLLIN);
    return -1;
}

void ControlThread::handleNewConnection(const std::shared_ptr<Listener>& listener, AaDescriptor socket,
                                        const sockaddr_storage& remote)
{
    const int sd = socket.get();
    tcpPrint.in(__func__).dbg("IN: parent sd=%d, uniqueId=%d", listener->sd, listener->uniqueId);
    tcpPrint.in(__func__, &remote)
        .inf("Successfully accepted connection, parentSd=%d, child sd=%d, uniqueId=%d.", listener->sd, sd,
             listener->uniqueId);
    EAaSysComGwRouteStatus status = EAaSysComGwRouteStatus_SetupFailed;
    if (const auto parameters = listener->parametersFor(remote)) {
        if (!Utils::updateOptions(sd) || !Utils::updateSupervision(sd, parameters->supervision))
            return;
        // A peer that closes and connects again at once must not meet its own old connections. All are asked
        // before any is waited for, because there may be hundreds.
        std::vector<std::future<void>> answers;
        for (const Peer& rival : listener->getRivals(remote))
            answers.push_back(rival->executor.catchUp(rival));
        for (const std::future<void>& answer : answers)
            answer.wait_for(patience);
        status = listener->admit(std::make_shared<PeerData>(
            Common::PeerState{PeerData::lifeTimeMs}, Common::UniqueId::getInstance().getId(),
            listener->uniqueId, remote, *parameters, getNextExecutor(), listener, std::move(socket)));
    }
    if (status == EAaSysComGwRouteStatus_SetupFailed)
        tcpPrint.in(__func__, &remote)
            .wrn("Not allowed peer. Connection will be dropped. Application shall ensure that proper route "
                 "was added, CHILD_SD=%d, psd=%d.",
                 sd, listener->sd);
    if (status != EAaSysComGwRouteStatus_Up)
        subscribers.notify(remote, listener->uniqueId, status);
}

} // namespace AaSysComGw::Tcp
