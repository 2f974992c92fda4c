/* The link layer of SysCom: kernel SysCom sockets and UNIX sockets towards other nodes.

   The links live in the CE process and are changed only by its internal control EU. The request calls below
   may be made by any EU of the node; they send a request there and wait for the answer, at most 5 s. */
#ifndef AA_SYS_COM_LINK_H
#define AA_SYS_COM_LINK_H

#include "AaSysComTypes.h"

/* A u32. Not 0: the routes of the UNIX-socket link come from the calls below. Else each of its hops makes
 * one. */
#define AASYSCOM_CONFIG_TAG_SOCKETLINK_UDS_ROUTING "qox.service.aasyscom.socketlink.uds_routing"

typedef enum EAaSysComUdsLinkStatus {
    EAaSysComUdsLinkStatus_Ok = 0,
    EAaSysComUdsLinkStatus_NotFound = 1,
    EAaSysComUdsLinkStatus_InvalidParam = 3,
    EAaSysComUdsLinkStatus_Conflict = 5,
    EAaSysComUdsLinkStatus_NoAnswer = 6,
    EAaSysComUdsLinkStatus_Failed = 7
} EAaSysComUdsLinkStatus;

typedef enum EAaSysComUdsLinkRouteType {
    EAaSysComUdsLinkRouteType_Server = 0,
    EAaSysComUdsLinkRouteType_Client = 1
} EAaSysComUdsLinkRouteType;

/* A route: messages whose receiver agrees with remoteSicAddr in its first remoteSicValidBits bits go to the
 * peer. */
typedef struct SAaSysComUdsLinkRouteRegReq {
    u32 localSicAddr;
    u32 remoteSicAddr;
    u32 remoteSicValidBits;
    u32 peerSicAddr;
    u32 routeType; /* EAaSysComUdsLinkRouteType */
} SAaSysComUdsLinkRouteRegReq;

/* The new route's id, or 0 with the reason in status (may be NULL). */
AA_API u32 AaSysComUdsLinkAddRoute(const SAaSysComUdsLinkRouteRegReq* route, EAaSysComUdsLinkStatus* status);
AA_API EAaSysComUdsLinkStatus AaSysComUdsLinkRemoveRoute(u32 routeId);

/* Statistics of the kernel socket that receives for a node id. 1 when there is one. */
struct SAaPEXOSysComSocketStats;
AA_API u32 AaSysComLinkSendSocketStatsRequest(TAaSysComNid nodeId, struct SAaPEXOSysComSocketStats* stats);

/* Start, called by the start-up service only. */
AA_API void AaSysComLinkInitCE(void);
AA_API u32 AaSysComLinkAddShellCommands(void);

#endif
