/* Writes a node's log lines and traced messages to files in one directory: "/rpram/syslog/", or that of the
   tag "qox.service.aalogcollector.dirpath". The client limits the total size of these files. */
#ifndef AA_LOG_COLLECTOR_H
#define AA_LOG_COLLECTOR_H

#include "AaBase.h"

#define AALOG_COLLECTOR_CPID 0x638
#define AALOG_COLLECTOR_START_RAMDISK_REQ_MSG 0x0F49  /* SAaLogCollectorStartReq */
#define AALOG_COLLECTOR_START_RAMDISK_RESP_MSG 0x0F4A /* u32 EAaLogCollectorStatus */
#define AALOG_COLLECTOR_STOP_RAMDISK_REQ_MSG 0x0F4B
#define AALOG_COLLECTOR_STOP_RAMDISK_RESP_MSG 0x0F4C /* u32 EAaLogCollectorStatus */

/* Traces come from the trace clients whose target is AATRACE_LOG_COLLECTOR_CPID. */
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
    /* In bytes. At least 2.5 times the R&D parameter "AaLogCollectorFileSize", so normally 26214400; for
       Both, twice as much. */
    u32 dirSize;
    u32 type; /* EAaLogCollectorType */
} SAaLogCollectorStartReq;

/* Writes length bytes of log lines, each ended by a NUL. Returns length, or 0 if they were not written. */
AA_API u32 AaLogCollectorSyslogWrite(const char* lines, u32 length);
/* Writes an AATRACE_MON_IND_MSG. Returns the length of the traced message, or 0 if it was not written. */
AA_API u32 AaLogCollectorTraceWrite(void* indication);

/* Start and stop; only the start-up service calls these. */
AA_API void AaLogCollectorInitCe(void);
AA_API void AaLogCollectorExitCe(void);
AA_API void AaLogCollectorInitEe(void);
AA_API void AaLogCollectorExitEe(void);

#endif
