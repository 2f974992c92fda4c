/* The messages of the trace controller, which serves four clients a node. A client is identified by its
   address. If a message carries a password, its payload is traced as zeros. */
#ifndef AA_TRACE_MESSAGES_H
#define AA_TRACE_MESSAGES_H

#include "AaBase.h"

#define AATRACE_CONTROLLER_CPID 0x60A
#define AATRACE_LOG_COLLECTOR_CPID 0x639 /* as a target: writes to the log collector's files */

#define AATRACE_MON_CTRL_REQ_MSG 0x1819  /* SAaTraceMonCtrlReq */
#define AATRACE_MON_CTRL_RESP_MSG 0x1813 /* u32 EAaTraceStatus */
#define AATRACE_MON_IND_MSG 0x2991       /* SAaTraceMonInd and the traced message; big-endian */
#define AATRACE_AGG_MON_IND_MSG 0x0BF9   /* u32 count, u32 length, payloads of MON_IND; big-endian */
#define AATRACE_STOP_ALL_INSTANCES_REQ_MSG 0x1466
#define AATRACE_STOP_ALL_INSTANCES_IND_MSG 0x1467 /* sent to the requester and to every client */
#define AATRACE_STATUS_REQ_MSG 0x1468
#define AATRACE_STATUS_RESP_MSG 0x1469 /* u32 0, u32 count, SAaTraceStatusRecord; big-endian */
#define AATRACE_START_RAMDISK_REQ_MSG 0x0F58
#define AATRACE_START_RAMDISK_RESP_MSG 0x0F59 /* u32 0, or 1 if it was already on */
#define AATRACE_STOP_RAMDISK_REQ_MSG 0x0F5A
#define AATRACE_STOP_RAMDISK_RESP_MSG 0x0F5B /* u32 0, or 1 if it was already off */
#define API_OM_TEST_MSG 0x2B83               /* u32 loop type 105, then any bytes */
#define API_OM_TEST_RESP_MSG 0x2B85          /* the same payload */

enum EAaTraceMode {
    EAaTraceMode_Off = 0,
    EAaTraceMode_Both = 1,
    EAaTraceMode_Sent = 2,
    EAaTraceMode_Received = 3
};
enum EMonitorType { EMonitorType_None = 0, EMonitorType_Raw = 1 };
enum EAaTraceFormat {
    EAaTraceFormat_Single = 0,
    EAaTraceFormat_Aggregated = 1,
    EAaTraceFormat_Log = 2,
    EAaTraceFormat_None = 3
};

/* InvalidTarget, TypeNotSet and InvalidParameter also end the client's trace. */
enum EAaTraceStatus {
    EAaTraceStatus_Ok = 0,
    EAaTraceStatus_NotSupported = 5,
    EAaTraceStatus_InvalidTarget = 17,
    EAaTraceStatus_TypeNotSet = 18,
    EAaTraceStatus_InvalidParameter = 19,
    EAaTraceStatus_NoFreeClient = 20
};

#define AATRACE_MAX_IDS 128
#define AATRACE_MAX_RANGES 64
#define AATRACE_MAX_HEAVY_IDS 8

/* Numbers have the byte order of the message's payload format. Indications go to the target, an address in
   three parts (AaSysComNmapGetBoard, -Cpu and -Task). With payload format 0 or 1, the sender's CPID replaces
   targetTask. */
typedef struct SAaTraceMonCtrlReq {
    u32 mode; /* EAaTraceMode */
    u32 type; /* EMonitorType; None with mode Off ends the trace */
    u32 ids[AATRACE_MAX_IDS];
    u8 isRange[AATRACE_MAX_RANGES];      /* 1: this pair of ids is a range */
    u32 heavyIds[AATRACE_MAX_HEAVY_IDS]; /* of n messages with this id, only one is traced */
    u32 heavyDividers[AATRACE_MAX_HEAVY_IDS];
    u8 targetBoard;
    u8 targetCpu;
    u16 targetTask;
    u32 format; /* EAaTraceFormat */
} SAaTraceMonCtrlReq;

typedef struct SAaTraceStatusRecord {
    SAaTraceMonCtrlReq configuration;
    u32 client;
    u32 tracingMode; /* 0 or 2 */
} SAaTraceStatusRecord;

typedef struct SAaTraceMonInd {
    u32 type;      /* EMonitorType_Raw */
    u32 direction; /* 2 sent, 3 received */
    u32 sequence;  /* counts this client's indications from 1; a gap: the node had no room for some */
    u8 time[8];    /* u64 microseconds since 1970 */
    u32 frame;
    u32 reserved;
    u32 length; /* of the rest: the traced message's header and its payload, cut if it doesn't fit */
} SAaTraceMonInd;

#define AATRACE_MON_MSG_LEN_MIN 48

#ifdef __cplusplus
static_assert(sizeof(SAaTraceMonCtrlReq) == 656 && offsetof(SAaTraceMonCtrlReq, targetBoard) == 648);
static_assert(sizeof(SAaTraceStatusRecord) == 664 && sizeof(SAaTraceMonInd) == 32);
#endif

#endif
