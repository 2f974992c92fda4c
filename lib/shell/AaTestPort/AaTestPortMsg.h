/* The messages of the test port, in host order. */
#ifndef AA_TEST_PORT_MSG_H
#define AA_TEST_PORT_MSG_H

#include "AaBase.h"

#define AATESTPORT_CONTROLLER_CPID 0x640

#define AATESTPORT_INSTANCE_REQ_MSG 0x462A      /* SAaTestPortInstanceReq: reserves a name */
#define AATESTPORT_INSTANCE_RESP_MSG 0x462B     /* u32 EAaTestPortRet */
#define AATESTPORT_INSTANCE_IND_MSG 0x462C      /* SAaTestPortInstanceInd: frees it */
#define AATESTPORT_INSTCOUNT_REQ_MSG 0x4ECF     /* u32 EAaTestPortInstanceType */
#define AATESTPORT_INSTCOUNT_RESP_MSG 0x4ED0    /* SAaTestPortInstCountResp */
#define AATESTPORT_CLIENT_STATUS_IND_MSG 0x11B3 /* SAaTestPortClientStatusInd */
#define AATESTPORT_SERVER_CONN_IND_MSG 0x4FBA   /* sent to a new tool if AaTestPortServerConnInd is 1 */
#define TCPCONNECT_TERMINATE_IND_MSG 0xDEAD     /* ends the connection of the CPID that receives it */

typedef struct SAaTestPortInstanceInd {
    char name[32];
    u32 type; /* EAaTestPortInstanceType */
} SAaTestPortInstanceInd;

typedef struct SAaTestPortInstanceReq {
    SAaTestPortInstanceInd instance;
    u32 localPort; /* this and the following members are for clients only */
    char localIp[48];
    u32 remotePort;
    char remoteIp[48];
} SAaTestPortInstanceReq;

typedef struct SAaTestPortInstCountResp {
    u32 type;
    u32 count;
} SAaTestPortInstCountResp;

typedef struct SAaTestPortClientStatusInd {
    char name[32];
    char remoteIp[48];
    u32 remotePort;
    u32 status; /* 1 connected, 0 not */
} SAaTestPortClientStatusInd;

#endif
