// SCTP. The parent's one-to-many socket listens and connects, so two nodes that connect to each other at the
// same time get one association. Each new association is peeled off to its child. A record is a message.
#include "Carrier.h"
#include "Connection.h"
#include <cerrno>
#include <cstring>
#include <netinet/sctp.h>
#include <sys/epoll.h>
#include <unistd.h>

namespace pexo {
namespace {

struct Piece {
    Piece(int socket, std::span<u8> buffer)
    {
        iovec place{buffer.data(), buffer.size()};
        msghdr message{&from.storage, from.length, &place, 1};
        size = recvmsg(socket, &message, MSG_DONTWAIT);
        from.length = message.msg_namelen;
        isNotification = size > 0 && message.msg_flags & MSG_NOTIFICATION;
        endsRecord = message.msg_flags & MSG_EOR;
        if (isNotification)
            memcpy(&change, buffer.data(), std::min(sizeof change, size_t(size)));
    }
    bool isChange() const { return change.sac_type == SCTP_ASSOC_CHANGE; }
    bool isEnd() const
    {
        return isChange() && change.sac_state != SCTP_COMM_UP && change.sac_state != SCTP_RESTART;
    }

    ssize_t size;
    IpAddress from;
    bool isNotification, endsRecord;
    sctp_assoc_change change{};
};

class Association : public Connection {
public:
    using Connection::Connection;

private:
    bool receive() override
    {
        const Piece piece(socket_, room());
        if (piece.size <= 0)
            return piece.size < 0 && errno == EAGAIN;
        if (piece.isNotification) {
            filled_ = 0; // after a restart of the association, the rest of a record never comes
            return !piece.isEnd();
        }
        filled_ += size_t(piece.size);
        isWhole_ = piece.endsRecord;
        return filled_ <= longestMessage;
    }
    bool cut(Bytes input, size_t& size) override
    {
        size = isWhole_ ? input.size() : 0;
        return true;
    }

    bool isWhole_ = false;
};

class SctpGateway : public Parent {
public:
    using Parent::Parent;

private:
    const char* protocol() const override { return "SCTP"; }
    int bind() override
    {
        constexpr int on = 1;
        constexpr u32 longestRetryMs = 3000; // a peer that returns is noticed after this time at the latest
        sctp_event_subscribe events{.sctp_association_event = 1};
        const sctp_rtoinfo retry{.srto_initial = longestRetryMs / 3, .srto_max = longestRetryMs};
        socket_ = boundSocket(SOCK_SEQPACKET, IPPROTO_SCTP);
        if (socket_ < 0)
            return socket_;
        setsockopt(socket_, IPPROTO_SCTP, SCTP_NODELAY, &on, sizeof on);
        setsockopt(socket_, IPPROTO_SCTP, SCTP_RTOINFO, &retry, sizeof retry);
        // Passes only the fields that every kernel knows.
        constexpr socklen_t known = offsetof(sctp_event_subscribe, sctp_address_event);
        return setsockopt(socket_, IPPROTO_SCTP, SCTP_EVENTS, &events, known) == 0 && watch(EPOLLIN) ? 0
                                                                                                     : -errno;
    }
    int listen(u32 backlog) override
    {
        if (::listen(socket_, SOMAXCONN))
            return -errno;
        backlog_ = backlog;
        return 0;
    }
    int connect(const std::string& childName, const IpAddress& remote) override
    {
        if (::connect(socket_, remote.generic(), remote.length) && errno != EINPROGRESS)
            // The peer has connected before, or the last association is still closing. No event will follow.
            return errno == EISCONN || errno == EALREADY || errno == EADDRNOTAVAIL ? -EAGAIN : -errno;
        carrier_.addChild(std::make_shared<Association>(carrier_, *this, remote), childName);
        return -EINPROGRESS;
    }
    void onReady(u32) override
    {
        for (int turn = 0; turn < Carrier::turns; ++turn) {
            const Piece piece(socket_, carrier_.scratch());
            if (piece.size < 0)
                return;
            Association* child = piece.isChange() ? waitingFor(piece.from) : nullptr;
            if (piece.isChange() && !piece.isEnd())
                peelOff(piece.change.sac_assoc_id, child, piece.from);
            else if (child)
                carrier_.lost(*child);
        }
    }
    Association* waitingFor(const IpAddress& remote) const
    {
        Child* child = childAt(remote);
        return child && !child->isConnected ? static_cast<Association*>(child) : nullptr;
    }
    void peelOff(sctp_assoc_t association, Association* child, const IpAddress& remote)
    {
        sctp_peeloff_flags_arg_t peeled{{association}, SOCK_CLOEXEC | SOCK_NONBLOCK};
        socklen_t size = sizeof peeled;
        const bool isPeeled =
            (child || mayAccept()) &&
            getsockopt(socket_, IPPROTO_SCTP, SCTP_SOCKOPT_PEELOFF_FLAGS, &peeled, &size) >= 0;
        const int socket = peeled.p_arg.sd;
        if (!isPeeled) {
            const sctp_sndrcvinfo abort{.sinfo_flags = SCTP_ABORT, .sinfo_assoc_id = association};
            sctp_send(socket_, nullptr, 0, &abort, MSG_NOSIGNAL);
            if (child)
                carrier_.lost(*child);
        } else if (child) {
            child->adopt(socket);
            carrier_.connected(*child);
        } else {
            const auto accepted = std::make_shared<Association>(carrier_, *this, remote);
            accepted->adopt(socket);
            carrier_.accepted(accepted);
        }
    }
};

} // namespace

std::shared_ptr<Parent> makeSctpGateway(Carrier& carrier, const IpAddress& local, bool noHeader)
{
    return std::make_shared<SctpGateway>(carrier, local, noHeader);
}

} // namespace pexo
