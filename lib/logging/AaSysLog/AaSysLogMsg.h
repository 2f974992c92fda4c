/* Messages of the logging service. Its address is CPID 0x601 of a node. Words are in host order with payload
   format 0; byte arrays begin with the most significant byte. */
#ifndef AA_SYSLOG_MSG_H
#define AA_SYSLOG_MSG_H

#include "AaBase.h"

#define AASYSLOG_CPID 0x0601
#define AASYSLOG_ROUTER_CPID 0x0619

enum EAaSysLogMessage {
    AASYSLOG_CONTROLS_SET_REQ_MSG = 0x085B,  /* SAaSysLogCtrlParams */
    AASYSLOG_CONTROLS_SET_RESP_MSG = 0x085C, /* SAaSysLogCtrlResp */
    AASYSLOG_CONTROLS_GET_REQ_MSG = 0x085D,
    AASYSLOG_CONTROLS_GET_RESP_MSG = 0x085E,       /* SAaSysLogCtrlResp */
    AASYSLOG_PROCESS_FILTER_ADD_REQ_MSG = 0x085F,  /* SAaSysLogFilterAddReq */
    AASYSLOG_PROCESS_FILTER_ADD_RESP_MSG = 0x08C9, /* SAaSysLogFilterAddResp */
    AASYSLOG_PROCESS_FILTER_REMOVE_ALL_REQ_MSG = 0x0860,
    AASYSLOG_PROCESS_FILTER_REMOVE_ALL_RESP_MSG = 0x08CA, /* status */
    AASYSLOG_LEGACY_REQ_MSG = 0x0861,
    AASYSLOG_LEGACY_RESP_MSG = 0x0862,      /* status 1 and 68 zero bytes */
    AASYSLOG_RUNTIME_LOG_REQ_MSG = 0x096F,  /* AaSysLogRuntimeLogReq */
    AASYSLOG_RUNTIME_LOG_RESP_MSG = 0x0970, /* EAaSysLogConfigureRetVal */
    AASYSLOG_PRINT_DUMP_IND_MSG = 0x0976,   /* print lines, each ended by a NUL; format 2 */
    AASYSLOG_START_RAMDISK_REQ_MSG = 0x0C28,
    AASYSLOG_START_RAMDISK_RESP_MSG = 0x0C29, /* status */
    AASYSLOG_STOP_RAMDISK_REQ_MSG = 0x0C2A,
    AASYSLOG_STOP_RAMDISK_RESP_MSG = 0x0C2B,                  /* status */
    AASYSLOG_PRINT_IND_MSG = 0x0C56,                          /* SAaSysLogPrintInd */
    AASYSLOG_REMOTE_SYSLOG_STREAMING_START_REQ = 0x0F6B,      /* AaSysLogRemoteSyslogStartReq */
    AASYSLOG_REMOTE_SYSLOG_STREAMING_START_RESP_MSG = 0x0F6C, /* status */
    AASYSLOG_REMOTE_SYSLOG_STREAMING_STOP_REQ_MSG = 0x0F6D,
    AASYSLOG_REMOTE_SYSLOG_STREAMING_STOP_RESP_MSG = 0x0F6E, /* status */
    AASYSLOG_DOMAIN_BUFFER_REGISTER_IND_MSG = 0x0FE4,
    AASYSLOG_PRINT_LZ4_DUMP_IND_MSG = 0x102D,              /* AaSysLogPrintLz4DumpInd; format 2 */
    AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG = 0x112E,   /* the text to look for, with its NUL */
    AASYSLOG_SUBSTRING_SEARCH_UNREGISTER_REQ_MSG = 0x112F, /* request id */
    AASYSLOG_SUBSTRING_SEARCH_RESP_MSG = 0x1130,           /* status, request id */
    AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG = 0x1131,      /* client id */
    AASYSLOG_RUNTIME_FREEZE_REQ_MSG = 0x1147,              /* 4 unused bytes */
    AASYSLOG_RUNTIME_UNFREEZE_REQ_MSG = 0x1148,            /* 4 unused bytes */
    AASYSLOG_DEVICE_READY_IND_MSG = 0x1176,                /* EAaSysLogDeviceId */
    AASYSLOG_SYSTEM_TEXT_IND_MSG = 0x11EE,                 /* one ready print text */
    AASYSLOG_SYSTEM_TIME_WINDOW_TIMEOUT_IND_MSG = 0x133B,
    AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_REQ_MSG = 0x1400,  /* SAaSysLogSystemFeatureReq */
    AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_RESP_MSG = 0x1401, /* status */
    AASYSLOG_SYSTEM_PRINT_IND_MSG = 0x1410,                    /* SAaSysLogSystemPrintInd */
    AASYSLOG_CONFIGURATION_IND_MSG = 0x14E0,
    AASYSLOG_CONFIGURATION_TIMER_IND_MSG = 0x154D,
    AASYSLOG_HL_NOTIF_MSG = 0x1F23 /* SAaSysLogHlNotif, on the message broker */
};

/* Messages that the service sends to itself. */
enum EAaSysLogOwnMessage {
    SYSCOM_FULLY_READY_IND_MSG = 0x0C51,
    FILE_SYSTEM_READY_IND_MSG = 0x0C54,
    DEVICE_READY_TIMEOUT_MSG = 0x0C55,
    OWN_NID_READY_IND_MSG = 0x0C58,
    STARTUP_LOG_TIMEOUT_IND_MSG = 0x0C5A, /* SAaSysLogStartupTimeoutInd */
    RAD_PARAMETER_WAIT_IND_MSG = 0x0C5B,
    STARTUP_CONFIG_READY_IND_MSG = 0x0C5C,
    STARTUP_CONFIG_TIMEOUT_IND_MSG = 0x0C5D,
    CE_NAME_CHANGED_IND_MSG = 0x1096
};

/* What must be ready before output begins. */
typedef enum EAaSysLogDeviceId {
    SYSLOG_DEVICE_ID_FILE = 1,
    SYSLOG_DEVICE_ID_UDP = 2,
    SYSLOG_DEVICE_ID_SIC = 4,
    SYSLOG_RAD_SYNCHED = 8,
    SYSLOG_MASTERNID_SET = 16
} EAaSysLogDeviceId;
#define SYSLOG_DEVICES_OK 0x80000000u

typedef enum EAaSysLogConfigureRetVal {
    EAaSysLogConfigureRetVal_Ok = 0,
    EAaSysLogConfigureRetVal_Failed = 1,
    EAaSysLogConfigureRetVal_InvalidRequest = 2,
    EAaSysLogConfigureRetVal_Ongoing = 4
} EAaSysLogConfigureRetVal;

typedef struct SAaSysLogCtrlParams {
    u32 inputLevel;  /* 1 to 6; a freeze does not change it */
    u32 outputLevel; /* 1 to 6 */
    u32 outputMode;  /* 0 to 8 */
    u8 udpAddress[4];
    u32 udpPort;
    u32 sicAddress;
} SAaSysLogCtrlParams;

typedef struct SAaSysLogCtrlResp {
    u32 status;
    SAaSysLogCtrlParams params;
} SAaSysLogCtrlResp;

typedef struct SAaSysLogFilterAddReq {
    u32 euId;
    u32 inputLevel;
    u32 outputLevel;
} SAaSysLogFilterAddReq;

typedef struct SAaSysLogFilterAddResp {
    u32 status; /* 0 added, 1 refused */
    u32 euId;
    u32 inputLevel;
    u32 outputLevel;
} SAaSysLogFilterAddResp;

typedef struct AaSysLogRuntimeLogReq {
    u32 fileSize;          /* 0 everything, otherwise the size in bytes of each domain's newest lines */
    char fileName[240];    /* empty: the default name */
    u32 logDomainCoverage; /* 1 all domains, 0 only logSwDomain */
    u32 logSwDomain;
} AaSysLogRuntimeLogReq;

typedef struct SAaSysLogPrintInd {
    u32 year, month, day, hour, minute, second, millisecond; /* local time */
    u32 euId;
    u32 logDomain;
    u32 severity;
    char text[4]; /* longer in the message: the maximum print length and 4 bytes; ends in a NUL */
} SAaSysLogPrintInd;

typedef struct SAaSysLogStartupTimeoutInd {
    u32 logDomain;
    char deviceName[240];
} SAaSysLogStartupTimeoutInd;

typedef struct AaSysLogRemoteSyslogStartReq {
    u32 logFormat; /* 1 unchanged lines, 2 RFC 5424 */
    char destinationAddress[48];
    u32 destinationPort;
    u32 korvaId;
    u32 dscp;
    char sourceAddress[48]; /* empty: none */
} AaSysLogRemoteSyslogStartReq;

typedef struct AaSysLogPrintLz4DumpInd { /* both sizes big-endian */
    u32 uncompressedSize;
    u32 compressedSize;
    u8 data[4]; /* longer in the message: compressedSize and 3 bytes */
} AaSysLogPrintLz4DumpInd;

typedef struct SAaSysLogSystemFeatureReq {
    u32 featureId;
    u32 logSize;
    u32 logCount;
    u32 responseRequired;
    char fileName[64];
    u8 reserved[176];
} SAaSysLogSystemFeatureReq;

typedef struct SAaSysLogSystemPrintInd {
    u32 severity; /* EAaSysLogSystemSeverity */
    u32 featureId;
    char line[4]; /* longer in the message: the rest of the payload; ends in a NUL */
} SAaSysLogSystemPrintInd;

typedef struct SAaSysLogHlNotif {
    u32 logLoadLevel; /* 1 to 3 */
    u32 cpuLoadLevel; /* 1 while the CPU is overloaded */
} SAaSysLogHlNotif;

#ifdef __cplusplus
static_assert(sizeof(SAaSysLogCtrlParams) == 24 && sizeof(SAaSysLogCtrlResp) == 28);
static_assert(sizeof(AaSysLogRuntimeLogReq) == 252 && sizeof(AaSysLogRemoteSyslogStartReq) == 112);
static_assert(sizeof(SAaSysLogPrintInd) == 44 && sizeof(SAaSysLogStartupTimeoutInd) == 244);
static_assert(sizeof(SAaSysLogSystemFeatureReq) == 256 && sizeof(SAaSysLogSystemPrintInd) == 12);
#endif

#endif
