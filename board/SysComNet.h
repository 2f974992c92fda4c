/* Datagram sockets between the nodes of a station: the kernel's SysCom family, here over UNIX sockets.

   An address is a node id and a CPID. Descriptors are real ones: recv, poll, close and SOL_SOCKET options are
   the system's own calls; for the rest there are these, with the arguments, results and errno of the calls
   that they stand for. Nodes with the same folder $QOX_SYSCOM_NET (else /dev/shm/qox-syscom-UID) form one
   network; a bound address is the socket file "%04x.%04x" (node id, CPID) in it. */
#ifndef SYS_COM_NET_H
#define SYS_COM_NET_H

#include "AaBase.h"
#include <sys/socket.h>

#define SYSCOMNET_FAMILY 19
#define SYSCOMNET_ANY 0xFFFF     /* every CPID of a node that has no socket of its own */
#define SYSCOMNET_ORPHANS 0xFFFE /* what nobody else takes; as node id: the own node */
#define SYSCOMNET_EVENTS 0xFF01  /* who binds it hears the gateways' events, and no message */

/* Options at the level of the family. */
#define SYSCOMNET_STATS 3        /* SSysComNetStats, read only */
#define SYSCOMNET_RECV_FULLHDR 4 /* int: received data begins with the 16-byte message header */
#define SYSCOMNET_SEND_FULLHDR 5 /* int: sent data begins with it, and it tells the receiver */

typedef struct SSysComNetAddress { /* as sockaddr; at least the first 6 bytes */
    u16 family;
    u16 nodeId;
    u16 cpid;
    u8 zero[10];
} SSysComNetAddress;

typedef struct SSysComNetStats {
    u32 queuedBytes;   /* the next datagram's */
    u32 receiveBuffer; /* bytes */
    u32 sendBuffer;
    u32 reserved[3];
} SSysComNetStats;

/* An event; the name is the gateway's, or that of the one a route leads through. Behind that of an added
   gateway follows SSysComNetAdded; behind that of a bound or a connected one a big-endian u16 count and so
   many sockaddr_in or sockaddr_in6. This board does not tell of a gateway that is removed quietly or with its
   parent. */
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

/* Sends to the node and CPID in the data's header: to the CPID's own socket, else to the node's others, else
   along a gateway's route. Fails with EHOSTUNREACH when there is none, with ENOBUFS while the receiver has no
   room. */
AA_API ssize_t SysComNetSend(i32 socket, const void* data, size_t length, i32 flags);
AA_API ssize_t SysComNetSendTo(i32 socket, const void* data, size_t length, i32 flags,
                               const struct sockaddr* address, socklen_t addressLength);

/* Stands for opening "syscom" (the sockets), "syscom_gw" or "syscom_route" in /proc/net to read it. The text
   is the own node's, and up to 0.2 s old. */
AA_API i32 SysComNetOpenTable(const char* name);

/* The own node's id, which each process tells once it knows it. */
AA_API void SysComNetSetLocalNode(u16 nodeId);

#endif
