// Detects that a TCP peer vanished while it owes an answer. The kernel then sends no keep-alive probes, and
// goes on retransmitting for a quarter of an hour, with pauses of up to two minutes. This class waits only as
// long as the socket's keep-alive would for an idle peer. (TCP_USER_TIMEOUT would also drop a living peer
// that reads nothing for a while.) Call look() after sending, and then every second while it returns Awaited.
#pragma once
#include "AaClock.h"
#include <algorithm>
#include <cstddef>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

// Makes close() reset the connection. Otherwise the kernel keeps a closed connection for a while, and the
// next one between the same two addresses would fail.
inline void aaTcpResetOnClose(int socket)
{
    const linger atOnce{.l_onoff = 1, .l_linger = 0};
    setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
}

class AaTcpSilence {
public:
    enum Peer { HasAll, Awaited, Lost }; // HasAll: the peer has acknowledged everything

    // After Lost, the caller must close the socket.
    Peer look(int socket)
    {
        int unacknowledged = 0; // bytes, including those for which the peer has no room
        tcp_info info{};
        socklen_t size = sizeof info;
        if (ioctl(socket, SIOCOUTQ, &unacknowledged) || unacknowledged <= 0 ||
            getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) || size < offsetof(tcp_info, tcpi_pmtu)) {
            askedAt_ = 0;
            return HasAll;
        }
        // A peer without room acknowledges no data, but it still answers the kernel's window probes.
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

    // Shortens the pauses between retransmissions, so that a peer that comes back in time is noticed soon.
    // Kernels before 6.15 refuse this option and keep doubling the pauses.
    static void askOften(int socket)
    {
        constexpr int longestPause = 44; // TCP_RTO_MAX_MS, which some headers lack
        constexpr u64 triesInTime = 10;  // with more, the kernel would give up before us
        constexpr u64 least = aaSecond, most = 120 * aaSecond;
        const int ms = int(std::clamp(patience(socket) / triesInTime, least, most) / aaMillisecond);
        setsockopt(socket, IPPROTO_TCP, longestPause, &ms, sizeof ms);
    }

    u64 askedAt_ = 0; // when the peer was first seen to owe an answer; 0 if it owes none
};
