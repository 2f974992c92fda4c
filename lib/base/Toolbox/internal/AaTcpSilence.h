// Notices that a TCP peer went without a word while it owes an answer. The kernel's keep-alive rests then,
// and its retransmissions go on for a quarter of an hour, with pauses of up to two minutes. Here the peer
// gets as long as the socket's keep-alive gives one that has nothing to answer: its idle time and its probes.
// (TCP_USER_TIMEOUT would also end a peer that lives and reads nothing for a while.)
//
// Ask after sending, and then every second as long as the answer is Awaited.
#pragma once
#include "AaClock.h"
#include <algorithm>
#include <cstddef>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

// Nothing of the connection stays behind to refuse the next one.
inline void aaTcpResetOnClose(int socket)
{
    const linger atOnce{.l_onoff = 1, .l_linger = 0};
    setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
}

class AaTcpSilence {
public:
    enum Peer { HasAll, Awaited, Lost }; // what was sent

    // A lost one's socket has to be closed now.
    Peer look(int socket)
    {
        int unacknowledged = 0; // bytes, also those that the peer has no room for
        tcp_info info{};
        socklen_t size = sizeof info;
        if (ioctl(socket, SIOCOUTQ, &unacknowledged) || unacknowledged <= 0 ||
            getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) || size < offsetof(tcp_info, tcpi_pmtu)) {
            askedAt_ = 0;
            return HasAll;
        }
        // A peer without room acknowledges nothing, but it answers whenever it is asked for some.
        const bool owesAnswer =
            info.tcpi_probes > 1 || (info.tcpi_unacked && info.tcpi_last_data_sent < info.tcpi_last_ack_recv);
        const u64 now = aaNow();
        if (!owesAnswer) {
            askedAt_ = 0;
        } else if (!askedAt_) {
            askedAt_ = now;
            askOften(socket);
        } else if (std::min(now - askedAt_, info.tcpi_last_ack_recv * aaMillisecond) > patience(socket)) {
            aaTcpResetOnClose(socket);
            return Lost;
        }
        return Awaited;
    }

private:
    static u64 patience(int socket)
    {
        const auto get = [socket](int level, int option) {
            int value = 0;
            socklen_t size = sizeof value;
            return getsockopt(socket, level, option, &value, &size) ? 0 : u64(value);
        };
        if (!get(SOL_SOCKET, SO_KEEPALIVE))
            return UINT64_MAX;
        return (get(IPPROTO_TCP, TCP_KEEPIDLE) +
                get(IPPROTO_TCP, TCP_KEEPCNT) * get(IPPROTO_TCP, TCP_KEEPINTVL)) *
               aaSecond;
    }

    // A peer that returns in time is found soon. Kernels before 6.15 refuse this, and double their pauses on.
    static void askOften(int socket)
    {
        constexpr int longestPause = 44; // TCP_RTO_MAX_MS, which not all headers have
        constexpr u64 triesInTime = 10;  // with more of them the kernel would give up first
        constexpr u64 least = aaSecond, most = 120 * aaSecond;
        const int ms = int(std::clamp(patience(socket) / triesInTime, least, most) / aaMillisecond);
        setsockopt(socket, IPPROTO_TCP, longestPause, &ms, sizeof ms);
    }

    u64 askedAt_ = 0; // when the peer was first seen to owe an answer; 0: it does not
};
