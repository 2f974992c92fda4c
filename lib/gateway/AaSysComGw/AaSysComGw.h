/* SysCom between nodes over IP. A route contains the IP endpoint for messages to an address. A hop to the
   link AASYSCOM_GW_CPID passes these messages to the gateway (AaSysComHopRegister).

   Any thread may call the route functions. Each waits at most 6 s for the gateway's reply. */
#ifndef AA_SYS_COM_GW_H
#define AA_SYS_COM_GW_H

#include "AaSysComGwMessages.h"
#include <stdbool.h>

/* Adding returns the route's id, also if the route already exists, or 0 on failure. Over TCP,
   AaSysComGwAddRouteExt adds a server, which waits for its peer. The side that connects uses
   AaSysComGwAddRouteLpm with EAaSysComGwTcpType_Client in the tail. */
AA_API u32 AaSysComGwAddRouteExt(const char* remoteAddress, u32 remotePort, TAaSysComSicad remoteSicad,
                                 const char* localAddress, u32 localPort, TAaSysComSicad localSicad,
                                 ERetainMsgHeader retain, TAaSysComMsgId msgId, EAaSysComGwReliability rel,
                                 EAaSysComGwProtocol protocol, EAaSysComGwIpVer ipVersion);
AA_API u32 AaSysComGwAddRouteLpm(const AaSysComGwRegReqLpm* request); /* with its tail */
/* Routes to a whole node over IPv4, with the same port on both sides: over UDPCP, and over SCTP. */
AA_API u32 AaSysComGwAddRoute(const char* remoteAddress, TAaSysComNid remoteNode, const char* localAddress,
                              int* masterPort);
AA_API u32 AaSysComGwAddRouteSCTP(const char* remoteAddress, TAaSysComNid remoteNode,
                                  const char* localAddress, int* masterPort);
/* Only for routes of the IP gateway. 1: the route was removed, or did not exist; 0: failed. */
AA_API u32 AaSysComGwRemoveRoute(u32 routeId);
/* Writes the IP address of the route to this node, at most 16 bytes, and returns 1. An IPv6 address that is
   too long becomes an empty text. Returns 0 if no route was found. */
AA_API u32 AaSysComGwGetIpAddressFromNid(TAaSysComNid node, char* address);
AA_API bool AaSysComGwIsGwRouteId(u32 routeId); /* false: the kernel gateway has it */

/* The subscriber gets AASYSCOM_GW_ROUTE_STATUS_IND_MSG when the route's link changes. The kernel gateway also
   sends the present status at once, if it is known. UDP routes of the IP gateway have no link, so subscribing
   fails. A subscriber with hundreds of unread messages only gets the newest status, when it has read them. */
AA_API EAaSysComGwStatus AaSysComGwSubscribeForEvents(u32 routeId, TAaSysComSicad subscriber);
AA_API EAaSysComGwStatus AaSysComGwUnsubscribeFromEvents(u32 routeId, TAaSysComSicad subscriber);
/* The same for the connections of a TCP default route, with AASYSCOM_GW_DEF_ROUTE_STATUS_IND_MSG. */
AA_API EAaSysComGwStatus AaSysComGwSubscribeForEventsDefRoute(SAaSysComGwIpAddressExt local,
                                                              EAaSysComGwProtocol protocol,
                                                              TAaSysComSicad subscriber, u32 transactionId);
AA_API EAaSysComGwStatus AaSysComGwUnsubscribeFromEventsDefRoute(SAaSysComGwIpAddressExt local,
                                                                 EAaSysComGwProtocol protocol,
                                                                 TAaSysComSicad subscriber,
                                                                 u32 transactionId);

/* Sets *copy to the list of all routes: an AaSysComGwRouteInfoReplyExt with the counts of the whole list.
   own: an address of the calling EU, which gets the list in up to ten messages and waits at most 1 s for
   each. Returns 0 on success. */
AA_API u32 GetRouteListCopy(TAaSysComSicad own, void** copy);
AA_API void FreeRouteListCopy(void** copy);

/* The name of a protocol. For an invalid number, they return "UNKNOWN" and "INVALID". */
AA_API const char* DecodeProtocol(EAaSysComGwProtocol protocol);
AA_API const char* scgw_protocol_to_str(u32 protocol);

/* Per process. In the CE, the setting follows the tag "qox.service.aasyscom.gw.ipv6.enabled". */
AA_API void AaSysComGwSetIPv6Enabled(u32 enabled);
AA_API u32 AaSysComGwIsIPv6Enabled(void);

/* Called by SysCom only. The gateway's EU is created at the start of the CE and started when the node's id is
   known. They return 1 on success. */
AA_API i32 AaSysComGwCreate(u32 stackSize, u32 priority, TAaSysComCpid gwCpid);
AA_API i32 AaSysComGwStart(void);
AA_API u32 AaSysComGwCreateLegacy(u32 stackSize, u32 priority, TAaSysComCpid gwCpid);
AA_API u32 AaSysComGwStartLegacy(void);

/* Called by the start-up service only. */
AA_API i32 AaSysComGwAddShellCommands(void);

#endif
