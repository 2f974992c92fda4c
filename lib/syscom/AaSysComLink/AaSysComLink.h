/* The link layer of SysCom: kernel SysCom sockets and UNIX sockets towards other nodes.

   The links are in the CE process, and only its internal control EU changes them. Any EU of the node may call
   the functions below. They send a request to this EU and wait at most 5 s for the answer. */
#ifndef AA_SYS_COM_LINK_H
#define AA_SYS_COM_LINK_H

#include "AaSysComTypes.h"

/* A u32. 0: each hop of the UNIX-socket link adds a route, and AaSysComUdsLinkAddRoute and
   AaSysComUdsLinkRemoveRoute fail. Not 0: only these functions add routes. */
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

/* A route sends a message to the peer if the first remoteSicValidBits bits of the receiver are those of
   remoteSicAddr. If several routes match, the one with the fewest bits is used. */
typedef struct SAaSysComUdsLinkRouteRegReq {
    u32 localSicAddr;
    u32 remoteSicAddr;
    u32 remoteSicValidBits;
    u32 peerSicAddr;
    u32 routeType; /* EAaSysComUdsLinkRouteType */
} SAaSysComUdsLinkRouteRegReq;

/* Returns the new route's id, or 0 and the reason in status (may be NULL). */
AA_API u32 AaSysComUdsLinkAddRoute(const SAaSysComUdsLinkRouteRegReq* route, EAaSysComUdsLinkStatus* status);
AA_API EAaSysComUdsLinkStatus AaSysComUdsLinkRemoveRoute(u32 routeId);

/* Gets the statistics of the kernel socket that receives for a node id. Returns 1 if there is one. */
struct SAaPEXOSysComSocketStats;
AA_API u32 AaSysComLinkSendSocketStatsRequest(TAaSysComNid nodeId, struct SAaPEXOSysComSocketStats* stats);

/* Start, called by the start-up service only. */
AA_API void AaSysComLinkInitCE(void);
AA_API u32 AaSysComLinkAddShellCommands(void);

#endif
