/* The messages that create, remove, list and supervise routes over IP. The IP gateway (AASYSCOM_GW_CPID)
   serves all of them, the kernel gateway those marked "both".

   Words are in host order (payload format 0). IP addresses are numeric texts that end with a NUL. The id of a
   reply is the request's id plus one. A record that ends in protocolData has a tail: its payload is
   sizeof(record) + protocolDataLen bytes, and the tail begins at protocolData. */
#ifndef AA_SYS_COM_GW_MESSAGES_H
#define AA_SYS_COM_GW_MESSAGES_H

#include "AaSysComTypes.h"

#define AASYSCOM_GW_STARTER_CPID 799
#define AASYSCOM_KERNELGW_CPID 0x658

#define AASYSCOM_GW_CREATE_MSG 0x2BD1
#define AASYSCOM_GW_READY_IND_MSG 0x2BD2
#define AASYSCOM_GW_REG_REQ_MSG 0x2BD3
#define AASYSCOM_GW_REG_REPLY_MSG 0x2BD4
#define AASYSCOM_GW_DEREG_REQ_MSG 0x2BD5 /* both */
#define AASYSCOM_GW_DEREG_REPLY_MSG 0x2BD6
#define AASYSCOM_GW_REG_DEF_ROUTE_REQ_MSG 0x2BD9
#define AASYSCOM_GW_REG_DEF_ROUTE_REPLY_MSG 0x2BDA
#define AASYSCOM_GW_REG_EXT_REQ_MSG 0x1172 /* both */
#define AASYSCOM_GW_REG_EXT_RESP_MSG 0x1173
#define AASYSCOM_GW_REG_DEF_ROUTE_EXT_REQ_MSG 0x1188
#define AASYSCOM_GW_REG_DEF_ROUTE_EXT_RESP_MSG 0x1189
#define AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG 0x118A /* both */
#define AASYSCOM_GW_ROUTE_INFO_EXT_REPLY_MSG 0x118B
#define AASYSCOM_GW_REG_LPM_REQ_MSG 0x1289 /* both */
#define AASYSCOM_GW_REG_LPM_RESP_MSG 0x128A
#define AASYSCOM_GW_ROUTE_SUPERVISION_REQ_MSG 0x139C /* both */
#define AASYSCOM_GW_ROUTE_SUPERVISION_RESP_MSG 0x139D
#define AASYSCOM_GW_ROUTE_STATUS_IND_MSG 0x139E
#define AASYSCOM_GW_DEF_ROUTE_SUPERVISION_REQ_MSG 0x1561
#define AASYSCOM_GW_DEF_ROUTE_SUPERVISION_RESP_MSG 0x1562
#define AASYSCOM_GW_DEF_ROUTE_STATUS_IND_MSG 0x1563
#define AASYSCOM_GW_STATS_REQ_MSG 0x1B9E      /* u32: on or off; no reply */
#define AASYSCOM_GW_DEREG_ALL_REQ_MSG 0x1F0E  /* both; no payload */
#define AASYSCOM_GW_DEREG_ALL_RESP_MSG 0x1F0F /* EAaSysComGwStatus */
#define AASYSCOM_GW_ROUTE_INFO_REQ_MSG 0x1F10
#define AASYSCOM_GW_ROUTE_INFO_REPLY_MSG 0x1F11
#define AASYSCOM_GW_REG_TCP_REQ_MSG 0x1F12
#define AASYSCOM_GW_REG_TCP_REPLY_MSG 0x1F13
#define AASYSCOM_GW_STATS_GET_REQ_MSG 0x4ED8              /* a counter's name */
#define AASYSCOM_GW_STATS_GET_RESP_MSG 0x4ED9             /* u32 */
#define AASYSCOM_GW_STATS_RESET_REQ_MSG 0x4EDA            /* a duration's name; no reply */
#define AASYSCOM_GW_STATS_GETMEASUREMENTS_REQ_MSG 0x4EDC  /* a duration's name */
#define AASYSCOM_GW_STATS_GETMEASUREMENTS_RESP_MSG 0x4EDD /* AaSysComGwStatsMeasurements */

/* A peer can send any number, so in C++ the enumerations can contain any number. */
#ifdef __cplusplus
#define AASYSCOM_GW_WORD : u32
#else
#define AASYSCOM_GW_WORD
#endif

typedef enum EAaSysComGwProtocol AASYSCOM_GW_WORD {
    EAaSysComGwProtocol_Unknown = 0,
    EAaSysComGwProtocol_UDP = 1,
    EAaSysComGwProtocol_UDPCP = 2,
    EAaSysComGwProtocol_TCP = 3,
    EAaSysComGwProtocol_SCTP = 4,
    EAaSysComGwProtocol_Last = 5
} EAaSysComGwProtocol;

typedef enum ERetainMsgHeader AASYSCOM_GW_WORD {
    /* Only the payload is sent. The receiving node's route adds a header. */
    ERetainMsgHeader_No = 0,
    ERetainMsgHeader_Yes = 1
} ERetainMsgHeader;

typedef enum EAaSysComGwIpVer AASYSCOM_GW_WORD {
    EAaSysComGwIpVer_IPv4 = 1,
    EAaSysComGwIpVer_IPv6 = 2
} EAaSysComGwIpVer;

typedef u32 EAaSysComGwReliability; /* copied into the reply; not used by the gateways */

typedef enum EAaSysComGwRouteSubReqType AASYSCOM_GW_WORD {
    EAaSysComGwRouteSubReqType_Subscribe = 0,
    EAaSysComGwRouteSubReqType_Unsubscribe = 1
} EAaSysComGwRouteSubReqType;

typedef enum EAaSysComGwRouteStatus AASYSCOM_GW_WORD {
    EAaSysComGwRouteStatus_Up = 0,
    EAaSysComGwRouteStatus_SetupFailed = 1,
    EAaSysComGwRouteStatus_Closed = 2, /* normally */
    EAaSysComGwRouteStatus_Lost = 3,
    EAaSysComGwRouteStatus_Rejected = 4 /* the server only accepts its first peer */
} EAaSysComGwRouteStatus;

typedef enum EAaSysComGwTcpType AASYSCOM_GW_WORD {
    EAaSysComGwTcpType_Server = 1,
    EAaSysComGwTcpType_Client = 2,
    EAaSysComGwTcpType_ServerFirstConnected = 4
} EAaSysComGwTcpType;

typedef enum EClientValidation AASYSCOM_GW_WORD {
    EClientValidation_IpAndPort = 0,
    EClientValidation_IpOnly = 1
} EClientValidation;

typedef enum EAaSysComGwStatus AASYSCOM_GW_WORD {
    EAaSysComGwStatus_Ok = 0,
    EAaSysComGwStatus_Failure = 1,
    EAaSysComGwStatus_RouteNotFound = 2,
    EAaSysComGwStatus_TransportError = 3,
    EAaSysComGwStatus_InvalidProtocol = 4,
    EAaSysComGwStatus_SocketError = 5,
    EAaSysComGwStatus_InvalidIpAddress = 6,
    EAaSysComGwStatus_AlreadyExists = 7, /* the reply has the existing route's id */
    EAaSysComGwStatus_InvalidParameter = 8,
    EAaSysComGwStatus_RouteConflict = 9,
    EAaSysComGwStatus_NoRouteId = 10,
    EAaSysComGwStatus_TransportNotFound = 11,
    EAaSysComGwStatus_SocketInUse = 12,
    EAaSysComGwStatus_InvalidMessageSize = 13,
    EAaSysComGwStatus_InternalError = 14,
    EAaSysComGwStatus_OutOfMemory = 15,
    EAaSysComGwStatus_TcpRouteLimit = 16,
    EAaSysComGwStatus_InvalidIpVersion = 17
} EAaSysComGwStatus;

typedef struct SAaSysComGwIpAddressExt {
    char address[48];
    u32 port;
    EAaSysComGwIpVer ipVersion;
} SAaSysComGwIpAddressExt;

/* The three oldest requests contain these endpoints, for IPv4 only. Their port may also be in the upper half
   of its word. If such a request succeeds, the reply has the port there too, except
   AASYSCOM_GW_REG_TCP_REPLY_MSG. */
typedef struct SAaSysComGwIpAddress {
    char address[16];
    u32 port;
} SAaSysComGwIpAddress;

/* --- The tail of a TCP route: the first of these records, or both. */

#define AASYSCOM_GW_TCP_TRANSPARENT 0xFFFFFFFFu /* msgSizePos of a stream without message sizes */

typedef struct AaSysComGwRegTcpParameters {
    EAaSysComGwTcpType routeType;
    u32 msgSizePos;    /* this and the next two: 12, 2 and 0 with a retained header */
    u32 msgSizeLen;    /* 1, 2 or 4 */
    u32 msgSizeFormat; /* 0 big-endian, 1 little-endian */
    EClientValidation clientValidation;
} AaSysComGwRegTcpParameters;

typedef struct AaSysComGwRegTcpSupervisionParameters {
    u32 keepAliveCnt;
    u32 keepIdle;
    u32 keepIntvl;
} AaSysComGwRegTcpSupervisionParameters;

/* --- Routes. A remote address 0xNNNNFFFF stands for a node, 0xNNFFFFFF for 256 nodes, 0xFFFFFFFF for all. If
   the status is 0, localPort in the IP gateway's reply is the bound port. The kernel gateway returns the
   requested one. */

typedef struct AaSysComGwRegReq {
    TAaSysComSicad localSicad;
    TAaSysComSicad remoteSicad;
    SAaSysComGwIpAddress localIp;
    SAaSysComGwIpAddress remoteIp;
    EAaSysComGwProtocol protocol;
    ERetainMsgHeader retainMsgHeader;
    u32 msgId; /* the id of messages that arrive without a header */
    u32 reserved;
} AaSysComGwRegReq;

typedef struct AaSysComGwRegReply {
    AaSysComGwRegReq request;
    EAaSysComGwStatus status;
    u32 routeId;
    u32 localPort;
} AaSysComGwRegReply;

typedef struct AaSysComGwRegTcpReq {
    AaSysComGwRegReq route;
    AaSysComGwRegTcpParameters parameters;
} AaSysComGwRegTcpReq;

typedef struct AaSysComGwRegTcpReply {
    AaSysComGwRegTcpReq request;
    EAaSysComGwStatus status;
    u32 routeId;
} AaSysComGwRegTcpReply;

#define AASYSCOM_GW_ROUTE_FIELDS                                                                             \
    SAaSysComGwIpAddressExt localIp;                                                                         \
    SAaSysComGwIpAddressExt remoteIp;                                                                        \
    EAaSysComGwProtocol protocol;                                                                            \
    ERetainMsgHeader retainMsgHeader;                                                                        \
    u32 msgId;                                                                                               \
    EAaSysComGwReliability rel

typedef struct AaSysComGwRegReqExt {
    TAaSysComSicad localSicad;
    TAaSysComSicad remoteSicad;
    AASYSCOM_GW_ROUTE_FIELDS;
    u32 protocolDataLen;
    u8 protocolData[4];
} AaSysComGwRegReqExt;

typedef struct AaSysComGwRegRespExt {
    TAaSysComSicad localSicad;
    TAaSysComSicad remoteSicad;
    AASYSCOM_GW_ROUTE_FIELDS;
    EAaSysComGwStatus status;
    u32 routeId;
    u32 localPort;
    u32 protocolDataLen;
    u8 protocolData[4];
} AaSysComGwRegRespExt;

typedef struct AaSysComGwRegReqLpm {
    TAaSysComSicad localSicad;
    TAaSysComSicad remoteSicad;
    u32 remoteSicMaskLen; /* leading bits that are compared, 0 to 32 */
    AASYSCOM_GW_ROUTE_FIELDS;
    u32 protocolDataLen;
    u8 protocolData[4];
} AaSysComGwRegReqLpm;

typedef struct AaSysComGwRegRespLpm {
    TAaSysComSicad localSicad;
    TAaSysComSicad remoteSicad;
    u32 remoteSicMaskLen;
    AASYSCOM_GW_ROUTE_FIELDS;
    EAaSysComGwStatus status;
    u32 routeId;
    u32 localPort;
    u32 protocolDataLen;
    u8 protocolData[4];
} AaSysComGwRegRespLpm;

#undef AASYSCOM_GW_ROUTE_FIELDS

typedef struct AaSysComGwDeRegReq {
    u32 routeId;
} AaSysComGwDeRegReq;

typedef struct AaSysComGwDeRegReply {
    u32 routeId;
    EAaSysComGwStatus status;
} AaSysComGwDeRegReply;

/* --- Default routes: the receivers of data that unknown senders send to a local socket. Over TCP, this
   socket is always a server: a request with EAaSysComGwTcpType_Client adds nothing, although its status is
   0. */

typedef struct AaSysComGwDefRouteRegReq {
    SAaSysComGwIpAddress localIp;
    TAaSysComSicad receiver;
    EAaSysComGwProtocol protocol;
    u32 msgId;
} AaSysComGwDefRouteRegReq;

typedef struct AaSysComGwDefRouteRegReply {
    AaSysComGwDefRouteRegReq request;
    EAaSysComGwStatus status;
    u32 localPort;
} AaSysComGwDefRouteRegReply;

typedef struct AaSysComGwDefRouteRegReqExt {
    SAaSysComGwIpAddressExt localIp;
    TAaSysComSicad receiver;
    EAaSysComGwProtocol protocol;
    u32 msgId;
    u32 protocolDataLen;
    u8 protocolData[4];
} AaSysComGwDefRouteRegReqExt;

typedef struct AaSysComGwDefRouteRegRespExt {
    SAaSysComGwIpAddressExt localIp;
    TAaSysComSicad receiver;
    EAaSysComGwProtocol protocol;
    u32 msgId;
    EAaSysComGwStatus status;
    u32 localPort;
    u32 protocolDataLen;
    u8 protocolData[4];
} AaSysComGwDefRouteRegRespExt;

/* The receiver gets one of these, followed by the data. The Ext form is for default routes of the Ext
   request. These words are big-endian (payload format 2). */
typedef struct AaSysComGwUnknownSenderInd {
    SAaSysComGwIpAddress sender;
} AaSysComGwUnknownSenderInd;

typedef struct AaSysComGwUnknownSenderIndExt {
    SAaSysComGwIpAddressExt sender;
} AaSysComGwUnknownSenderIndExt;

/* --- Supervision. */

typedef struct AaSysComGwRouteSupervisionReq {
    EAaSysComGwRouteSubReqType type;
    u32 routeId;
    TAaSysComSicad subscriber;
} AaSysComGwRouteSupervisionReq;

typedef struct AaSysComGwRouteSupervisionResp {
    AaSysComGwRouteSupervisionReq request;
    EAaSysComGwStatus status;
} AaSysComGwRouteSupervisionResp;

typedef struct AaSysComGwRouteStatusInd { /* UDPCP adds a zero word */
    u32 routeId;
    EAaSysComGwRouteStatus status;
} AaSysComGwRouteStatusInd;

typedef struct AaSysComGwDefRouteSupervisionReq { /* TCP only */
    EAaSysComGwRouteSubReqType type;
    SAaSysComGwIpAddressExt localIp;
    EAaSysComGwProtocol protocol;
    TAaSysComSicad subscriber;
    u32 transactionId;
} AaSysComGwDefRouteSupervisionReq;

typedef struct AaSysComGwDefRouteSupervisionResp {
    u32 transactionId;
    EAaSysComGwStatus status;
} AaSysComGwDefRouteSupervisionResp;

typedef struct AaSysComGwDefRouteStatusInd {
    u32 transactionId;
    EAaSysComGwRouteStatus status;
} AaSysComGwDefRouteStatusInd;

/* --- Lists: routes first, then default routes, whose receiver is in localSicad. */

typedef struct AaSysComGwRouteInfoReq {
    u32 cookie;  /* copied into the reply */
    u32 details; /* 0: no entries */
} AaSysComGwRouteInfoReq;

typedef struct AaSysComGwRouteInfo {
    u32 routeId;
    i32 fd; /* the connection id */
    TAaSysComSicad localSicad;
    TAaSysComSicad remoteSicad;
    SAaSysComGwIpAddress localIp; /* the address is empty if it does not fit, and for default routes */
    SAaSysComGwIpAddress remoteIp;
    EAaSysComGwProtocol protocol;
    ERetainMsgHeader retainMsgHeader;
    u32 msgId;
    u32 reserved;
} AaSysComGwRouteInfo;

typedef struct AaSysComGwRouteInfoReply { /* at most 909 entries; for more, status 15 and no entries */
    u32 cookie;
    u32 details;
    EAaSysComGwStatus status;
    u32 routeCount;
    u32 defaultRouteCount;
    AaSysComGwRouteInfo entries[1];
} AaSysComGwRouteInfoReply;

typedef struct AaSysComGwRouteInfoExt {
    u32 routeId;
    i32 fd;
    TAaSysComSicad localSicad;
    TAaSysComSicad remoteSicad;
    SAaSysComGwIpAddressExt localIp;
    SAaSysComGwIpAddressExt remoteIp;
    EAaSysComGwProtocol protocol;
    ERetainMsgHeader retainMsgHeader;
    u32 msgId;
    u32 reserved;
    AaSysComGwRegTcpParameters tcpParameters;
} AaSysComGwRouteInfoExt;

typedef struct AaSysComGwRouteInfoReplyExt { /* one frame; an empty entry follows the last one */
    u32 cookie;
    u32 details;
    EAaSysComGwStatus status;
    u32 routeCount; /* in this frame, as the next */
    u32 defaultRouteCount;
    u32 lastFrame;
    AaSysComGwRouteInfoExt entries[1];
} AaSysComGwRouteInfoReplyExt;

typedef struct AaSysComGwStatsMeasurements { /* microseconds */
    u64 last;
    u64 min;
    u64 max;
    u64 average;
} AaSysComGwStatsMeasurements;

#endif
