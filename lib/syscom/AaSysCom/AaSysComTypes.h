/* Addresses, identifiers and message numbers of SysCom. */
#ifndef AA_SYS_COM_TYPES_H
#define AA_SYS_COM_TYPES_H

#include "AaBase.h"

typedef u32 TAaSysComSicad; /* address: node id in the high half, CPID in the low half */
typedef u16 TAaSysComNid;   /* node id, 1 to 0xFFFD */
typedef u16 TAaSysComCpid;  /* communication point id, 1 to 0xFFFD */
typedef u16 TAaSysComMsgId;

#define AASYSCOM_ADDRESS_INVALID 0u
#define AASYSCOM_ADDRESS_NONE 0xFFFEFFFEu
#define AASYSCOM_ADDRESS_ANY 0xFFFFFFFFu

#define AASYSCOM_NODE_LOCAL 0x0F01  /* this node, also before its id is known; others cannot reply to it */
#define AASYSCOM_NODE_MASTER 0x0FF0 /* replaced by the master's node id when a message is routed */

#define AASYSCOM_CP_INVALID 0 /* result of a failed registration */
#define AASYSCOM_CP_RCVONLY 0xFFFD

#define AASYSCOM_WAIT_FOREVER 0xFFFFFFFFu

/* Well-known CPIDs. */
#define AASYSCOM_GW_CPID 798
#define AASYSCOM_CONTROL_ECHO_CPID 0x610  /* sends every message back */
#define AASYSCOM_CONTROL_DRAIN_CPID 0x612 /* destroys every message */
#define AASYSCOM_CONTROL_CPID 0x613       /* management requests */
#define AASYSCOM_LMSGGW_CPID 0x646        /* large-message gateway */
#define AASYSCOM_UDS_SERVER_LINK_CPID 0x647
#define AASYSCOM_UDS_CLIENT_LINK_CPID 0x648
#define AASYSCOM_SOCKET_LINK_CPID 0x649
#define AASYSCOM_INTERNAL_CONTROL_CPID 0x64B /* link changes of the node */
#define AASYSCOM_EU_SHUTDOWN_CPID 0xFFFE     /* sender of AASYSCOM_EU_SHUTDOWN_MSG */

/* Messages. A response has the id of its request plus one. */
#define AASYSCOM_ECHO_ROUTE_REQ_MSG 0x0AD6
#define AASYSCOM_USER_LIST_REQ_MSG 0x0AD7
#define AASYSCOM_USER_LIST_RESP_MSG 0x0AD8
#define AASYSCOM_CONTROL_SCHED_CHANGE_REQ_MSG 0x0B04
#define AASYSCOM_CONTROL_SCHED_CHANGE_RESP_MSG 0x0B05
#define AASYSCOM_COMM_ERROR_NOTIF_MSG 0x0BD0
#define AASYSCOM_USER_REGISTER_REQ_MSG 0x0BD1
#define AASYSCOM_USER_REGISTER_RESP_MSG 0x0BD2
#define AASYSCOM_USER_DEREGISTER_REQ_MSG 0x0BD3
#define AASYSCOM_USER_DEREGISTER_RESP_MSG 0x0BD4
#define AASYSCOM_HOP_REGISTER_REQ_MSG 0x0BDC
#define AASYSCOM_HOP_REGISTER_RESP_MSG 0x0BDD
#define AASYSCOM_HOP_DEREGISTER_REQ_MSG 0x0BDE
#define AASYSCOM_HOP_DEREGISTER_RESP_MSG 0x0BDF
#define AASYSCOM_EU_SHUTDOWN_MSG 0x0C0A /* the process stops: the EU has to end */

/* The header that every message begins with, in the pool and on the wire: big-endian bytes. Read and write it
   through the accessors of AaSysCom.h. */
typedef struct SAaSysComMsgHeader {
    u16 auxiliary; /* bit 3 delivery order; bit 5 DSCP present, bits 6 to 11 its value */
    u16 id;
    u32 receiver;
    u32 sender;
    u16 length; /* header, payload and trailer */
    u16 flags;  /* bits 0, 1 MEF; bits 2, 3 APF; bit 4 MTM; bit 12 trace */
} SAaSysComMsgHeader;

/* Payload of AASYSCOM_COMM_ERROR_NOTIF_MSG. */
typedef struct SAaSysComCommErrorNotif {
    u32 reporter;
    u32 errorCode;
    u32 messageId; /* this and the next three describe the lost message */
    u32 receiver;
    u32 sender;
    u32 payloadSize;
} SAaSysComCommErrorNotif;

/* The kinds of drop records. */
typedef enum EAaSysComMsgDropHistoryError {
    EAaSysComMsgDropHistoryError_System = 0,
    EAaSysComMsgDropHistoryError_Gateway = 1,
    EAaSysComMsgDropHistoryError_LargeGw = 2,
    EAaSysComMsgDropHistoryError_Udpcp = 3,
    EAaSysComMsgDropHistoryError_Appl = 4,
    EAaSysComMsgDropHistoryError_Undefined = 5
} EAaSysComMsgDropHistoryError;

/* One record of the drop history. */
typedef struct SAaSysComMsgDropHistoryElement {
    u8 header[16]; /* of the message, big-endian bytes */
    u16 year;      /* UTC */
    u8 month;
    u8 day;
    u8 hour;
    u8 minute;
    u16 second;
    u32 microsecond;
    u16 cpid; /* of the service that dropped it, 0: SysCom itself */
    u16 reserved;
    u32 kind; /* EAaSysComMsgDropHistoryError */
    u32 major;
    i32 minor;
} SAaSysComMsgDropHistoryElement;

/* A hop in use, as AaSysComHopGetAddedHopsCopy returns it. */
typedef struct SAaSysComHop {
    u32 metric;
    u32 linkId;
    u32 hopId;
    u16 cpid; /* of the destination, 0xFFFF any */
    u16 nid;
    u32 qos;
    u32 state;
} SAaSysComHop;

#endif
