/* SysCom between nodes over IP, carried by the kernel's SysCom sockets. A route needs no hop: what has none
   takes those sockets. There is one route for each prefix of node ids, over UDP, TCP or SCTP.

   The route functions may be called by any thread once the CE has set the tag
   "qox.service.aasyscomkernelgw.online". Each asks the gateway and waits for it, 1 s at most. Routes are
   supervised with AaSysComGwSubscribeForEvents. */
#ifndef AA_SYS_COM_KERNEL_GW_H
#define AA_SYS_COM_KERNEL_GW_H

#include "AaSysComGwMessages.h"
#include <stdbool.h>

/* Of the CE's own threads; from anybody else they do nothing. */
#define AASYSCOM_KERNELGW_RECONNECT_MSG 0x1522 /* u32 route id */
#define AASYSCOM_KERNELGW_EXIT_MSG 0x1523

/* Adding gives the route's id, also of a route that was there already; 0 failed. */
AA_API u32 AaSysComKernelGwAddRouteExt(const char* remoteAddress, u32 remotePort, TAaSysComSicad remoteSicad,
                                       const char* localAddress, u32 localPort, TAaSysComSicad localSicad,
                                       ERetainMsgHeader retain, TAaSysComMsgId msgId,
                                       EAaSysComGwReliability rel, EAaSysComGwProtocol protocol,
                                       EAaSysComGwIpVer ipVersion);
AA_API u32 AaSysComKernelGwAddRouteLpm(const AaSysComGwRegReqLpm* request); /* with its tail */
AA_API bool AaSysComKernelGwRemoveRoute(u32 routeId); /* true: it is gone or never was */

/* Called by the start-up service only. The gateway goes to work once the own node id is known. */
AA_API u32 AaSysComKernelGwInitCe(void);
AA_API void AaSysComKernelGwExitCe(void);
AA_API i32 AaSysComKernelGwAddShellCommands(void);

/* The two steps of going to work. */
AA_API bool AaSysComKernelGwCreate(void);
AA_API void AaSysComKernelGwRegisterRouteInfoFile(void);

#endif
