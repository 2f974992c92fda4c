// Sets and gets socket options within the gateway's limits. Failures are printed.
#pragma once
#include <cstddef>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace AaSysComGw::Common {

constexpr int firstSocket = 3; // lower numbers are the standard descriptors

// Without this limit, peers could use up the daemon's descriptors, or its memory with receive buffers.
size_t mostConnections();

enum ESocketOptionStatus {
    ESocketOptionStatus_Success = 0,
    ESocketOptionStatus_InvalidSocket = 1,
    ESocketOptionStatus_InvalidSize = 2,
    ESocketOptionStatus_GetFailed = 3,
    ESocketOptionStatus_SetFailed = 4,
    ESocketOptionStatus_OptionError = 5
};

// A numeric option, with the names of the option and of its value in prints.
struct SocketOption {
    int level, name;
    const char *text, *valueText;
};
struct SocketOptionSetter {
    const char* function;
    SocketOption option;
    ESocketOptionStatus operator()(int sd, unsigned value) const;
};
struct SocketOptionGetter {
    const char* function;
    SocketOption option;
    ESocketOptionStatus operator()(int sd, unsigned& value) const;
    template <class T>
    ESocketOptionStatus operator()(int sd, T& value) const
    {
        unsigned number = unsigned(value);
        const ESocketOptionStatus status = (*this)(sd, number);
        value = T(number);
        return status;
    }
};

struct SocketOptions {
    static constexpr int leastBuffSize = 65408; // the longest message

    static constexpr SocketOption keepAlive{SOL_SOCKET, SO_KEEPALIVE, "keep alive", "value"};
    static constexpr SocketOption addrReuse{SOL_SOCKET, SO_REUSEADDR, "address reuse value", "value"};
    static constexpr SocketOptionSetter setKeepAlive{"setKeepAlive", keepAlive};
    static constexpr SocketOptionGetter getKeepAlive{"getKeepAlive", keepAlive};
    static constexpr SocketOptionSetter setAddrReuse{"setAddrReuse", addrReuse};
    static constexpr SocketOptionGetter getAddrReuse{"getAddrReuse", addrReuse};
    static ESocketOptionStatus setNonBlocking(int sd);

    static ESocketOptionStatus setBuffSize(int sd, int optionName, int size);
    static ESocketOptionStatus setSendBuffSize(int sd, int size, bool force)
    {
        return setBuffSize(sd, force ? SO_SNDBUFFORCE : SO_SNDBUF, size);
    }
    static ESocketOptionStatus setRecvBuffSize(int sd, int size, bool force)
    {
        return setBuffSize(sd, force ? SO_RCVBUFFORCE : SO_RCVBUF, size);
    }
    // The kernel returns twice the size that was set. If kernel is true, returns this doubled size.
    static ESocketOptionStatus getBuffSize(int sd, int& size, int optionName, bool kernel);
    static ESocketOptionStatus getSendBuffSize(int sd, int& size, bool kernel)
    {
        return getBuffSize(sd, size, SO_SNDBUF, kernel);
    }
    static ESocketOptionStatus getRecvBuffSize(int sd, int& size, bool kernel)
    {
        return getBuffSize(sd, size, SO_RCVBUF, kernel);
    }
    // Sets the largest buffer up to size that the system allows, but never a smaller one than before.
    static ESocketOptionStatus setBuffSizeMaxAllowed(int sd, int optionName, int size);
    static ESocketOptionStatus setSendBuffSizeMaxAllowed(int sd, int size, bool force)
    {
        return setBuffSizeMaxAllowed(sd, force ? SO_SNDBUFFORCE : SO_SNDBUF, size);
    }
    static ESocketOptionStatus setRecvBuffSizeMaxAllowed(int sd, int size, bool force)
    {
        return setBuffSizeMaxAllowed(sd, force ? SO_RCVBUFFORCE : SO_RCVBUF, size);
    }

    static bool isSocketValid(int sd);
    static bool isSizeValid(int size);
    static const char* optionName2string(int optionName); // empty: no buffer option
};

struct TcpSocketOptions {
    static constexpr SocketOption keepCnt{IPPROTO_TCP, TCP_KEEPCNT, "TCP_KEEPCNT", "count"};
    static constexpr SocketOption keepIdle{IPPROTO_TCP, TCP_KEEPIDLE, "TCP_KEEPIDLE", "timeSec"};
    static constexpr SocketOption keepIntvl{IPPROTO_TCP, TCP_KEEPINTVL, "TCP_KEEPINTVL", "timeSec"};
    static constexpr SocketOption noDelay{IPPROTO_TCP, TCP_NODELAY, "TCP_NODELAY", "isSet"};
    static constexpr SocketOptionSetter setKeepCnt{"setKeepCnt", keepCnt};
    static constexpr SocketOptionSetter setKeepIdle{"setKeepIdle", keepIdle};
    static constexpr SocketOptionSetter setKeepIntvl{"setKeepIntvl", keepIntvl};
    static constexpr SocketOptionSetter setSynCnt{"setSynCnt",
                                                  {IPPROTO_TCP, TCP_SYNCNT, "TCP_SYNCNT", "count"}};
    static constexpr SocketOptionSetter setNoDelay{"setNoDelay", noDelay};
    static constexpr SocketOptionSetter setMostUnsent{
        "setMostUnsent", {IPPROTO_TCP, TCP_NOTSENT_LOWAT, "TCP_NOTSENT_LOWAT", "bytes"}};
    static constexpr SocketOptionGetter getKeepCnt{"getKeepCnt", keepCnt};
    static constexpr SocketOptionGetter getKeepIdle{"getKeepIdle", keepIdle};
    static constexpr SocketOptionGetter getKeepIntvl{"getKeepIntvl", keepIntvl};
    static constexpr SocketOptionGetter getNoDelay{"getNoDelay", noDelay};
};

} // namespace AaSysComGw::Common
