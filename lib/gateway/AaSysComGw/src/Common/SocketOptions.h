// Socket options within the gateway's limits. Whatever fails is printed.
#pragma once
#include <cstddef>

namespace AaSysComGw::Common {

constexpr int firstSocket = 3; // the standard descriptors are never taken for sockets

// Peers must not be able to use up the daemon's descriptors, or its memory with their receive buffers.
size_t mostConnections();

enum ESocketOptionStatus {
    ESocketOptionStatus_Success = 0,
    ESocketOptionStatus_InvalidSocket = 1,
    ESocketOptionStatus_InvalidSize = 2,
    ESocketOptionStatus_GetFailed = 3,
    ESocketOptionStatus_SetFailed = 4,
    ESocketOptionStatus_OptionError = 5
};

struct SocketOptions {
    static constexpr int leastBuffSize = 65408; // the longest message

    static ESocketOptionStatus setKeepAlive(int sd, bool on);
    static ESocketOptionStatus getKeepAlive(int sd, int& value);
    static ESocketOptionStatus setAddrReuse(int sd, bool on);
    static ESocketOptionStatus getAddrReuse(int sd, int& value);
    static ESocketOptionStatus setNonBlocking(int sd);

    static ESocketOptionStatus setBuffSize(int sd, int optionName, int size);
    static ESocketOptionStatus setSendBuffSize(int sd, int size, bool force);
    static ESocketOptionStatus setRecvBuffSize(int sd, int size, bool force);
    // The kernel tells twice of what was set.
    static ESocketOptionStatus getBuffSize(int sd, int& size, int optionName, bool kernel);
    static ESocketOptionStatus getSendBuffSize(int sd, int& size, bool kernel);
    static ESocketOptionStatus getRecvBuffSize(int sd, int& size, bool kernel);
    // As much of size as the system takes; never less than the socket has.
    static ESocketOptionStatus setBuffSizeMaxAllowed(int sd, int optionName, int size);
    static ESocketOptionStatus setSendBuffSizeMaxAllowed(int sd, int size, bool force);
    static ESocketOptionStatus setRecvBuffSizeMaxAllowed(int sd, int size, bool force);

    static bool isSocketValid(int sd);
    static bool isSizeValid(int size);
    static const char* optionName2string(int optionName); // empty: no buffer option
};

struct TcpSocketOptions {
    static ESocketOptionStatus setKeepCnt(int sd, unsigned count);
    static ESocketOptionStatus setKeepIdle(int sd, unsigned seconds);
    static ESocketOptionStatus setKeepIntvl(int sd, unsigned seconds);
    static ESocketOptionStatus setSynCnt(int sd, unsigned count);
    static ESocketOptionStatus setNoDelay(int sd, bool on);
    static ESocketOptionStatus getKeepCnt(int sd, unsigned& count);
    static ESocketOptionStatus getKeepIdle(int sd, unsigned& seconds);
    static ESocketOptionStatus getKeepIntvl(int sd, unsigned& seconds);
    static ESocketOptionStatus getNoDelay(int sd, bool& on);
};

} // namespace AaSysComGw::Common
