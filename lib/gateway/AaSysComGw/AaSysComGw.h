/* SysCom between nodes over IP. A route tells the gateway where messages for an address go; a hop to the link
   AASYSCOM_GW_CPID brings them to the gateway (AaSysComHopRegister).

   The route functions may be called by any thread. Each asks the gateway and waits for it, 6 s at most. */
#ifndef AA_SYS_COM_GW_H
#define AA_SYS_COM_GW_H

#include "AaSysComGwMessages.h"
#include <stdbool.h>

/* Adding gives the route's id, also of a route that was there already; 0 failed. Over TCP the first one waits
   for the peer; the side that connects takes the second, with EAaSysComGwTcpType_Client in its tail. */
AA_API u32 AaSysComGwAddRouteExt(const char* remoteAddress, u32 remotePort, TAaSysComSicad remoteSicad,
                                 const char* localAddress, u32 localPort, TAaSysComSicad localSicad,
                                 ERetainMsgHeader retain, TAaSysComMsgId msgId, EAaSysComGwReliability rel,
                                 EAaSysComGwProtocol protocol, EAaSysComGwIpVer ipVersion);
AA_API u32 AaSysComGwAddRouteLpm(const AaSysComGwRegReqLpm* request); /* with its tail */
/* To a whole node over IPv4, with one port on both sides: UDPCP, and SCTP. */
AA_API u32 AaSysComGwAddRoute(const char* remoteAddress, TAaSysComNid remoteNode, const char* localAddress,
                              int* masterPort);
AA_API u32 AaSysComGwAddRouteSCTP(const char* remoteAddress, TAaSysComNid remoteNode,
                                  const char* localAddress, int* masterPort);
AA_API u32 AaSysComGwRemoveRoute(u32 routeId); /* 1 it is gone or never was, 0 failed */
AA_API u32 AaSysComGwGetIpAddressFromNid(TAaSysComNid node, char* address); /* 16 bytes; 1 found */
AA_API bool AaSysComGwIsGwRouteId(u32 routeId);                             /* false: the kernel gateway's */

/* The subscriber gets AASYSCOM_GW_ROUTE_STATUS_IND_MSG when the route's link changes. UDP has no link. One
   that leaves hundreds of messages unread gets only the newest status, once it has read them. */
AA_API EAaSysComGwStatus AaSysComGwSubscribeForEvents(u32 routeId, TAaSysComSicad subscriber);
AA_API EAaSysComGwStatus AaSysComGwUnsubscribeFromEvents(u32 routeId, TAaSysComSicad subscriber);
/* AASYSCOM_GW_DEF_ROUTE_STATUS_IND_MSG for the connections of a TCP default route. */
AA_API EAaSysComGwStatus AaSysComGwSubscribeForEventsDefRoute(SAaSysComGwIpAddressExt local,
                                                              EAaSysComGwProtocol protocol,
                                                              TAaSysComSicad subscriber, u32 transactionId);
AA_API EAaSysComGwStatus AaSysComGwUnsubscribeFromEventsDefRoute(SAaSysComGwIpAddressExt local,
                                                                 EAaSysComGwProtocol protocol,
                                                                 TAaSysComSicad subscriber,
                                                                 u32 transactionId);

/* All routes as one AaSysComGwRouteInfoReplyExt. own is an address of the calling EU. 0 done, 1 failed. */
AA_API u32 GetRouteListCopy(TAaSysComSicad own, void** copy);
AA_API void FreeRouteListCopy(void** copy);

/* A protocol's name; for a number that is none, "UNKNOWN" and "INVALID". */
AA_API const char* DecodeProtocol(EAaSysComGwProtocol protocol);
AA_API const char* scgw_protocol_to_str(u32 protocol);

/* Of the calling process; in the CE it follows the tag "qox.service.aasyscom.gw.ipv6.enabled". */
AA_API void AaSysComGwSetIPv6Enabled(u32 enabled);
AA_API u32 AaSysComGwIsIPv6Enabled(void);

/* Called by SysCom: the gateway's EU is created at the start of the CE and goes to work once the own node id
   is known. 1 done, 0 failed. */
AA_API i32 AaSysComGwCreate(u32 stackSize, u32 priority, TAaSysComCpid gwCpid);
AA_API i32 AaSysComGwStart(void);
AA_API u32 AaSysComGwCreateLegacy(u32 stackSize, u32 priority, TAaSysComCpid gwCpid);
AA_API u32 AaSysComGwStartLegacy(void);

/* Called by the start-up service only. */
AA_API i32 AaSysComGwAddShellCommands(void);

#endif
