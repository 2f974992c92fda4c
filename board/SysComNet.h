/* Datagram sockets between the nodes of a station: the kernel's SysCom family, here over UNIX sockets.

   An address is a node id and a CPID. The sockets are real descriptors: use the system's recv, poll and
   close. For everything else, call the functions below, which have the arguments, results and errno of the
   system calls that they replace. Nodes that use the same folder $QOX_SYSCOM_NET (default:
   /dev/shm/qox-syscom-UID) form one network. A bound address is the socket file "%04x.%04x" (node id, CPID)
   in that folder. */
#ifndef SYS_COM_NET_H
#define SYS_COM_NET_H

#include "AaBase.h"
#include <sys/socket.h>

#define SYSCOMNET_FAMILY 19
#define SYSCOMNET_ANY 0xFFFF     /* every CPID of a node that has no socket of its own */
#define SYSCOMNET_ORPHANS 0xFFFE /* messages that no other socket gets; as node id: this node */
#define SYSCOMNET_EVENTS 0xFF01  /* receives the gateways' events, and no messages */

/* Options at the level of the family. */
#define SYSCOMNET_STATS 3        /* SSysComNetStats, read only */
#define SYSCOMNET_RECV_FULLHDR 4 /* int: received data begins with the 16-byte message header */
#define SYSCOMNET_SEND_FULLHDR 5 /* int: sent data begins with it, and it names the receiver */

typedef struct SSysComNetAddress { /* a sockaddr; only the first 6 bytes are required */
    u16 family;
    u16 nodeId;
    u16 cpid;
    u8 zero[10];
} SSysComNetAddress;

typedef struct SSysComNetStats {
    u32 queuedBytes;   /* size of the next datagram */
    u32 receiveBuffer; /* bytes */
    u32 sendBuffer;
    u32 reserved[3];
} SSysComNetStats;

/* An event. name is the gateway, or the gateway that a route uses. SYSCOMNET_GW_ADDED is followed by
   SSysComNetAdded, SYSCOMNET_GW_BOUND and _CONNECTED by a big-endian u16 count and that many sockaddr_in or
   sockaddr_in6. This board reports no gateway that is removed quietly or with its parent. */
#define SYSCOMNET_ROUTE_ADDED 0x80
#define SYSCOMNET_ROUTE_REMOVED 0x81
#define SYSCOMNET_GW_ADDED 0x82
#define SYSCOMNET_GW_BOUND 0x83
#define SYSCOMNET_GW_CONNECTED 0x84
#define SYSCOMNET_GW_REMOVED 0x85
#define SYSCOMNET_NAME_SIZE 20

typedef struct SSysComNetEvent {
    u16 type; /* big-endian */
    u16 reserved;
    u32 number;
    u8 zero[12];
    char name[SYSCOMNET_NAME_SIZE];
} SSysComNetEvent;

#define SYSCOMNET_AFTER_ACCEPT 1
#define SYSCOMNET_WITH_NEW_NAME 2

typedef struct SSysComNetAdded {
    char oldName[SYSCOMNET_NAME_SIZE];
    u32 flags;
} SSysComNetAdded;

AA_API i32 SysComNetSocket(i32 type); /* SOCK_DGRAM or SOCK_RAW, with SOCK_NONBLOCK and SOCK_CLOEXEC */
AA_API i32 SysComNetBind(i32 socket, const struct sockaddr* address, socklen_t length);
AA_API i32 SysComNetGetSockName(i32 socket, struct sockaddr* address, socklen_t* length);
AA_API i32 SysComNetSetSockOpt(i32 socket, i32 level, i32 name, const void* value, socklen_t length);
AA_API i32 SysComNetGetSockOpt(i32 socket, i32 level, i32 name, void* value, socklen_t* length);

/* Sends to the node and CPID in the data's header: to the CPID's own socket, otherwise to the node's
   SYSCOMNET_ANY or SYSCOMNET_ORPHANS, otherwise through a gateway. Fails with EHOSTUNREACH if there is no
   way, and with ENOBUFS while the receiver has no room. */
AA_API ssize_t SysComNetSend(i32 socket, const void* data, size_t length, i32 flags);
AA_API ssize_t SysComNetSendTo(i32 socket, const void* data, size_t length, i32 flags,
                               const struct sockaddr* address, socklen_t addressLength);

/* Opens the table "syscom" (the sockets), "syscom_gw" or "syscom_route" for reading, like a file in
   /proc/net. The text describes this node and is up to 0.2 s old. */
AA_API i32 SysComNetOpenTable(const char* name);

/* Each process calls this as soon as it knows this node's id. */
AA_API void SysComNetSetLocalNode(u16 nodeId);

#endif
