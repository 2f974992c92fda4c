#include "Sockets.h"
#include "Print.h"
#include <netinet/ip.h>

namespace AaSysComGw::Sctp {

using Common::asSockaddr;

namespace {

template <class Value>
bool set(int sd, int level, int option, const Value& value, socklen_t length = sizeof(Value))
{
    return setsockopt(sd, level, option, &value, length) == 0;
}

template <class Value>
bool get(int sd, int level, int option, Value& value, socklen_t length = sizeof(Value))
{
    return getsockopt(sd, level, option, &value, &length) == 0;
}

bool setTimeout(int sd, int option, const char* name, const char* direction)
{
    constexpr long SOCKET_TIMEOUT_US = 1;
    timeval timeout{0, SOCKET_TIMEOUT_US};
    if (!set(sd, SOL_SOCKET, option, timeout)) {
        print.err("%s(): Failed to set %s socket option, sd=%d, value=%ld, errno=%d (%s)!\n", __func__, name,
                  sd, SOCKET_TIMEOUT_US, errno, strerror(errno));
        return false;
    }
    if (get(sd, SOL_SOCKET, option, timeout))
        print.in(__func__).dbg("%s timeout for %d socket set: %lds %ldus, SOCKET_TIMEOUT_US=%ld.", direction,
                               sd, long(timeout.tv_sec), long(timeout.tv_usec), SOCKET_TIMEOUT_US);
    else
        print.err("%s(): Failed to get %s socket option, sd=%d, errno=%d (%s)!\n", __func__, name, sd, errno,
                  strerror(errno));
    return true;
}

// Sets the options that associations inherit.
bool updateListeningOptions(int sd, const Config& config)
{
    constexpr linger abortOnClose{.l_onoff = 1, .l_linger = 0};
    constexpr sctp_event_subscribe events{.sctp_association_event = 1};
    constexpr socklen_t eventsOfEveryKernel = 10; // a kernel refuses a record that is longer than its own
    constexpr int noDelay = 1;
    if (!set(sd, SOL_SOCKET, SO_LINGER, abortOnClose))
        print.err("%s(): Failed to set SO_LINGER socket option, sd=%d, errno=%d (%s)", __func__, sd, errno,
                  strerror(errno));
    else if (!setTimeout(sd, SO_RCVTIMEO, "SO_RCVTIMEO", "Receiving") ||
             !setTimeout(sd, SO_SNDTIMEO, "SO_SNDTIMEO", "Sending"))
        return false;
    else if (!set(sd, IPPROTO_SCTP, SCTP_EVENTS, events, eventsOfEveryKernel))
        print.err("%s(): Failed to set SCTP_EVENTS socket option, sd=%d errno=%d (%s)!\n", __func__, sd,
                  errno, strerror(errno));
    else if (!set(sd, IPPROTO_SCTP, SCTP_NODELAY, noDelay))
        print.err("%s(): Failed to set SCTP_NODELAY socket option, sd=%d no_delay=%d errno=%d (%s)!\n",
                  __func__, sd, noDelay, errno, strerror(errno));
    else
        return increaseBufferSize(sd, SO_SNDBUFFORCE, int(config.sndBufSize)) &&
               increaseBufferSize(sd, SO_RCVBUFFORCE, int(config.rcvBufSize)) &&
               socketSetDscp(sd, config.dscp);
    return false;
}

struct AssociationOptions {
    int sd;
    sctp_assoc_t assocId;

    template <class Record>
    void write(int option, const char* name, const Record& record, socklen_t length = sizeof(Record)) const
    {
        if (!set(sd, IPPROTO_SCTP, option, record, length))
            complain("set", name);
    }

    // Fields that edit does not change keep the kernel's value.
    template <class Record>
    void change(int option, const char* name, auto edit, socklen_t length = sizeof(Record)) const
    {
        Record record{};
        if (!get(sd, IPPROTO_SCTP, option, record, length))
            complain("get", name);
        edit(record);
        write(option, name, record, length);
    }

    void complain(const char* verb, const char* name) const
    {
        print.err("%s(): Could not %s the %s option, sd=%d assocId=%d errno=%d (%s)!", "socketUpdateOptions",
                  verb, name, sd, assocId, errno, strerror(errno));
    }
};

u16 shortened(u32 count)
{
    return u16(std::min<u32>(count, UINT16_MAX));
}

} // namespace

AaDescriptor createAndBindSocket(sockaddr_storage& local, const Config& config)
{
    constexpr int backlog = 1;
    if (!Common::Endpoint(local).isIp()) {
        print.in(__func__, &local).err("Invalid address family, family=%d!", local.ss_family);
        return {};
    }
    AaDescriptor listening(
        socket(local.ss_family, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_SCTP));
    const int sd = listening.get();
    socklen_t length = sizeof local;
    if (!listening) {
        print.in(__func__, &local).err("Socket creation failed, errno=%d (%s)!", errno, strerror(errno));
    } else if (!updateListeningOptions(sd, config)) {
        print.in(__func__, &local).err("Failed to update %d socket options!", sd);
    } else if (bind(sd, asSockaddr(local), sizeof local) != 0) {
        print.in(__func__, &local)
            .err("Failed to assign address to socket sd=%d, errno=%d (%s)!", sd, errno, strerror(errno));
    } else if (listen(sd, backlog) != 0) {
        print.in(__func__, &local)
            .err("Failed to listen on socket sd=%d, errno=%d (%s)", sd, errno, strerror(errno));
    } else if (getsockname(sd, asSockaddr(local), &length) != 0) {
        print.in(__func__, &local)
            .err("Failed to get the current address on socket sd=%d, errno=%d (%s)", sd, errno,
                 strerror(errno));
    } else {
        socketUpdateOptions(sd, SCTP_FUTURE_ASSOC, config); // they also apply to attempts to connect
        print.in(__func__, &local).inf("Socket sd=%d for peer created", sd);
        return listening;
    }
    return {};
}

void socketUpdateOptions(int csd, sctp_assoc_t assocId, const Config& config)
{
    constexpr socklen_t pathUpToItsFlags = 152; // the size that every kernel accepts
    print.in(__func__).dbg(
        "Assoc params for %d sd (assocId=%d): associationMaxInitRetrans %u hbIntervals %u "
        "maxInitRetransmission %u rtoInitial %u rtoMax %u rtoMin %u sackTimeout %u pmtudDisable %d maxSeg %u "
        "pathMtu %u dscp %u",
        csd, assocId, config.associationMaxRetrans, config.hbInterval, config.maxInitRetransmission,
        config.rtoInitial, config.rtoMax, config.rtoMin, config.sackTimeout, config.pmtudDisable,
        config.maxSeg, config.pathMtu, config.dscp);
    const bool fixesMtu = config.pmtudDisable || config.pathMtu;
    if (fixesMtu)
        print.in(__func__).dbg("Disable PMTU discovery for %d association", assocId);
    const auto editPath = [&](sctp_paddrparams& path) {
        path.spp_assoc_id = assocId;
        path.spp_hbinterval = config.hbInterval;
        path.spp_pathmtu = config.pathMtu;
        path.spp_flags = SPP_HB_ENABLE | (fixesMtu ? SPP_PMTUD_DISABLE : 0);
    };
    const AssociationOptions options{csd, assocId};
    options.write(SCTP_RTOINFO, "SCTP_RTOINFO",
                  sctp_rtoinfo{assocId, config.rtoInitial, config.rtoMax, config.rtoMin});
    options.change<sctp_paddrparams>(SCTP_PEER_ADDR_PARAMS, "SCTP_PEER_ADDR_PARAMS", editPath,
                                     pathUpToItsFlags);
    options.change<sctp_initmsg>(SCTP_INITMSG, "SCTP_INITMSG", [&](auto& init) {
        init.sinit_max_attempts = shortened(config.maxInitRetransmission);
    });
    options.change<sctp_assocparams>(SCTP_ASSOCINFO, "SCTP_ASSOCINFO socket", [&](auto& association) {
        association.sasoc_assoc_id = assocId;
        association.sasoc_asocmaxrxt = shortened(config.associationMaxRetrans);
    });
    options.change<sctp_sack_info>(SCTP_DELAYED_SACK, "SCTP_DELAYED_SACK socket", [&](auto& sack) {
        sack.sack_assoc_id = assocId;
        sack.sack_delay = config.sackTimeout;
    });
    options.write(SCTP_MAXSEG, "SCTP_MAXSEG socket", sctp_assoc_value{assocId, config.maxSeg});
    socketSetDscp(csd, config.dscp);
    increaseBufferSize(csd, SO_SNDBUFFORCE, int(config.sndBufSize));
    increaseBufferSize(csd, SO_RCVBUFFORCE, int(config.rcvBufSize));
}

bool increaseBufferSize(int sd, int option, int size)
{
    constexpr int step = 1000;
    const bool sends = option == SO_SNDBUF || option == SO_SNDBUFFORCE;
    if (!sends && option != SO_RCVBUF && option != SO_RCVBUFFORCE) {
        print.wrn("%s: invalid argument for socket %d so_buf=%d", __func__, sd, option);
        return false;
    }
    const char* name = sends ? "SO_SNDBUF" : "SO_RCVBUF";
    if (size <= 0) {
        print.inf("%s: default value is used for socket %d", name, sd);
        return true;
    }
    int current = 0;
    if (!get(sd, SOL_SOCKET, sends ? SO_SNDBUF : SO_RCVBUF, current)) {
        print.wrn("%s: getsockopt failed on socket %d - errno=%d (%s)", name, sd, errno, strerror(errno));
        return false;
    }
    if (current <= 0) {
        print.wrn("%s: invalid params for socket %d: new size=%d curr size=%d", name, sd, size, current);
        return false;
    }
    const int before = current / 2; // the kernel returns twice the size that was set
    int now = size, tries = 0;
    while (before < now && (++tries, !set(sd, SOL_SOCKET, option, now)))
        now -= step;
    print(now == size ? Inf : Wrn, "%s: finished on socket %d, size before=%d, now=%d tries=%d", name, sd,
          before, now, tries);
    return true;
}

bool socketSetDscp(int sd, unsigned dscp)
{
    constexpr unsigned highest = 63, ecnBits = 2;
    if (!dscp) {
        print.inf("%s(): Default DSCP value will be used for %d socket.", __func__, sd);
        return true;
    }
    if (dscp > highest) {
        print.wrn(
            "%s(): DSCP within range <0; %u> is acceptable (stored on 6 bits), sd=%d, passed=%u. Please, "
            "check if \"%s\" configuration tag was set properly!",
            __func__, highest, sd, dscp, dscpTag);
        return false;
    }
    unsigned before = 0;
    if (!get(sd, IPPROTO_IP, IP_TOS, before)) {
        print.wrn("%s(): Failed to get IP_TOS socket option, sd=%d, errno=%d (%s)!", __func__, sd, errno,
                  strerror(errno));
        return false;
    }
    const unsigned tos = dscp << ecnBits | IPTOS_ECN(before);
    if (!set(sd, IPPROTO_IP, IP_TOS, tos)) {
        print.wrn("%s(): Failed to set IP_TOS socket option, sd=%d, value=%u, errno=%d (%s)!", __func__, sd,
                  tos, errno, strerror(errno));
        return false;
    }
    print.inf("%s(): IP_TOS field set for %d socket from %u to %u, dscp=%u", __func__, sd, before, tos, dscp);
    return true;
}

} // namespace AaSysComGw::Sctp
