/* The messages of the network time service. Payloads are in host order. A response is one u32, the result,
   unless a struct is named. */
#ifndef AA_SNTP_MSG_H
#define AA_SNTP_MSG_H

#include "AaSNTP.h"

#define AASNTP_CPID 0x62C

#define AASNTP_BASE_CONFIGUREANDSTART_REQ_MSG 0x44F4 /* SAaSNTPConfiguration */
#define AASNTP_BASE_CONFIGUREANDSTART_RESP_MSG 0x44F5
#define AASNTP_BASE_STOP_REQ_MSG 0x44F6 /* answered in base mode only */
#define AASNTP_BASE_STOP_RESP_MSG 0x44F7
#define AASNTP_BASE_STATES_REQ_MSG 0x44F8  /* answered in base mode only */
#define AASNTP_BASE_STATES_RESP_MSG 0x44F9 /* SAaSNTPStatesResp */
/* Used only within the service: the wait status of an ntpd run. */
#define AASNTP_BASE_ONESHOT_EXITSTATUS_NOTIF_MSG 0x44FC
#define AASNTP_BASE_NTPD_EXITSTATUS_NOTIF_MSG 0x44FD

#define AASNTP_START_REQ_MSG 0x1F00
#define AASNTP_START_RESP_MSG 0x1F01
#define AASNTP_STOP_REQ_MSG 0x1F02
#define AASNTP_STOP_RESP_MSG 0x1F03
#define AASNTP_STATUS_REQ_MSG 0x1F04
#define AASNTP_STATUS_RESP_MSG 0x1F05
#define AASNTP_CONFIGURE_SYLK_REQ_MSG 0x1F06 /* SAaSNTPConfigureSylkReq */
#define AASNTP_CONFIGURE_SYLK_RESP_MSG 0x1F07
#define AASNTP_GET_SERVER_IP_REQ_MSG 0x1F0A
#define AASNTP_GET_SERVER_IP_RESP_MSG 0x1F0B /* SAaSNTPServerIpResp */
#define AASNTP_GET_PEERS_STATUS_REQ_MSG 0x1F0C
#define AASNTP_GET_PEERS_STATUS_RESP_MSG 0x1F0D /* SAaSNTPPeersStatusResp */

typedef struct SAaSNTPStatesResp {
    u32 result;
    u32 reserved;
    SAaSNTPStates states;
} SAaSNTPStatesResp;

typedef struct SAaSNTPConfigureSylkReq {
    char path[AASNTP_SHORT_ADDRESS_SIZE];
    u32 pathDscp;
    char servers[3][AASNTP_SHORT_ADDRESS_SIZE];
    char internalAddress[AASNTP_SHORT_ADDRESS_SIZE];
} SAaSNTPConfigureSylkReq;

typedef struct SAaSNTPServerIpResp {
    char serverIp[AASNTP_SHORT_ADDRESS_SIZE];
    u32 result;
} SAaSNTPServerIpResp;

typedef struct SAaSNTPPeersStatusResp {
    u32 result;
    SAaSNTPPeersStatus status;
} SAaSNTPPeersStatusResp;

#ifdef __cplusplus
static_assert(sizeof(SAaSNTPStatesResp) == 1824 && sizeof(SAaSNTPConfigureSylkReq) == 504);
static_assert(sizeof(SAaSNTPServerIpResp) == 104 && sizeof(SAaSNTPPeersStatusResp) == 660);
#endif

#endif
