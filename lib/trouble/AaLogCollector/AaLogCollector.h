/* Streams a node's log lines and traced messages into the files of one directory, which stays within a size
   that the client grants: "/rpram/syslog/", or that of the tag "qox.service.aalogcollector.dirpath". */
#ifndef AA_LOG_COLLECTOR_H
#define AA_LOG_COLLECTOR_H

#include "AaBase.h"

#define AALOG_COLLECTOR_CPID 0x638
#define AALOG_COLLECTOR_START_RAMDISK_REQ_MSG 0x0F49  /* SAaLogCollectorStartReq */
#define AALOG_COLLECTOR_START_RAMDISK_RESP_MSG 0x0F4A /* u32 EAaLogCollectorStatus */
#define AALOG_COLLECTOR_STOP_RAMDISK_REQ_MSG 0x0F4B
#define AALOG_COLLECTOR_STOP_RAMDISK_RESP_MSG 0x0F4C /* u32 EAaLogCollectorStatus */

/* Traces are those of the trace clients whose target is AATRACE_LOG_COLLECTOR_CPID. */
enum EAaLogCollectorType {
    EAaLogCollectorType_Lines = 0,
    EAaLogCollectorType_Traces = 1,
    EAaLogCollectorType_Both = 2
};

enum EAaLogCollectorStatus {
    EAaLogCollectorStatus_Ok = 0,
    EAaLogCollectorStatus_FeedFailed = 1,
    EAaLogCollectorStatus_InvalidParameter = 2,
    EAaLogCollectorStatus_NoDirectory = 3,
    EAaLogCollectorStatus_AlreadyStarted = 5,
    EAaLogCollectorStatus_NotStarted = 6
};

typedef struct SAaLogCollectorStartReq {
    u32 dirSize; /* bytes: for each feed 26214400, or 2.5 times the R&D parameter "AaLogCollectorFileSize" */
    u32 type;    /* EAaLogCollectorType */
} SAaLogCollectorStartReq;

/* length bytes of log lines, each ended by a NUL. The length when they were streamed, else 0. */
AA_API u32 AaLogCollectorSyslogWrite(const char* lines, u32 length);
/* An AATRACE_MON_IND_MSG. The length of the traced message when it was streamed, else 0. */
AA_API u32 AaLogCollectorTraceWrite(void* indication);

/* Start and stop, called by the start-up service only. */
AA_API void AaLogCollectorInitCe(void);
AA_API void AaLogCollectorExitCe(void);
AA_API void AaLogCollectorInitEe(void);
AA_API void AaLogCollectorExitEe(void);

#endif
