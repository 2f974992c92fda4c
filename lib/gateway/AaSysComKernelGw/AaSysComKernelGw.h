/* SysCom between nodes over IP, through the kernel's SysCom sockets. A route needs no hop, because messages
   without a hop use these sockets. There can be one route for each prefix of node ids, over UDP, TCP or SCTP.

   Any thread may call the route functions after the CE has set the tag "qox.service.aasyscomkernelgw.online".
   They send a request to the gateway and wait at most 1 s for the reply. AaSysComGwSubscribeForEvents also
   works for these routes. */
#ifndef AA_SYS_COM_KERNEL_GW_H
#define AA_SYS_COM_KERNEL_GW_H

#include "AaSysComGwMessages.h"
#include <stdbool.h>

/* For the CE's own threads; ignored if they come from elsewhere. */
#define AASYSCOM_KERNELGW_RECONNECT_MSG 0x1522 /* u32 route id */
#define AASYSCOM_KERNELGW_EXIT_MSG 0x1523

/* Adding returns the route's id, also if the route already exists, or 0 on failure. */
AA_API u32 AaSysComKernelGwAddRouteExt(const char* remoteAddress, u32 remotePort, TAaSysComSicad remoteSicad,
                                       const char* localAddress, u32 localPort, TAaSysComSicad localSicad,
                                       ERetainMsgHeader retain, TAaSysComMsgId msgId,
                                       EAaSysComGwReliability rel, EAaSysComGwProtocol protocol,
                                       EAaSysComGwIpVer ipVersion);
AA_API u32 AaSysComKernelGwAddRouteLpm(const AaSysComGwRegReqLpm* request); /* with its tail */
AA_API bool AaSysComKernelGwRemoveRoute(u32 routeId); /* true: removed, or it did not exist */

/* Called by the start-up service only. The gateway starts when the node's id is known. */
AA_API u32 AaSysComKernelGwInitCe(void);
AA_API void AaSysComKernelGwExitCe(void);
AA_API i32 AaSysComKernelGwAddShellCommands(void);

/* The two steps of this start. */
AA_API bool AaSysComKernelGwCreate(void);
AA_API void AaSysComKernelGwRegisterRouteInfoFile(void);

#endif
