/* Boot checkpoints: time-stamped records that software reports while a node starts. The daemon keeps them
   until a collector fetches them. The shell command "checkpoints" shows them. The service runs only if the
   tag "qox.service.aastartuptime.checkpoints.max.runtime.quota" gives it memory (KiB). */
#ifndef AA_STARTUP_TIME_H
#define AA_STARTUP_TIME_H

#include "AaStartupTimeTimestamp.h"
#include <assert.h>

typedef enum EAaStartupTimeRet {
    EAaStartupTimeRet_Ok = 0,
    EAaStartupTimeRet_ServiceDisabled = 1,
    EAaStartupTimeRet_InvalidParameter = 2,
    EAaStartupTimeRet_Error = 3,
    EAaStartupTimeRet_NoSpace = 4,
    EAaStartupTimeRet_ShutdownMode = 5
} EAaStartupTimeRet;

#define AASTARTUPTIME_MAX_ATTRIBUTES 10

/* May be called in any thread. They wait at most a second for the daemon's answer. */
AA_API EAaStartupTimeRet AaStartupTimeReportCheckpoint(u32 checkpointId, u16 attributesCount,
                                                       const u32* attributes);
AA_API EAaStartupTimeRet AaStartupTimeReportCheckpointForNode(u32 checkpointId, u16 attributesCount,
                                                              const u32* attributes, u16 nodeId);

/* The collector's messages, in host order. The service publishes its address (u32) on the message broker. It
   answers a request with any number of indications and one response. The list request also returns the
   platform's own checkpoints and then deletes the stored ones; the shell's request does neither. */
#define AASTARTUPTIME_CPID 0x65B
#define AASTARTUPTIME_CHECKPOINTS_LIST_GET_REQ_MSG 0x1533
#define AASTARTUPTIME_CHECKPOINTS_LIST_GET_RESP_MSG 0x1534
#define AASTARTUPTIME_SERVICE_AVAILABLE_IND_MSG 0x1535
#define AASTARTUPTIME_SERVICE_UNAVAILABLE_IND_MSG 0x1536
#define AASTARTUPTIME_CHECKPOINTS_LIST_GET_IND_MSG 0x156A
#define AASTARTUPTIME_CHECKPOINT_STORE_REQ_MSG 0x159C
#define AASTARTUPTIME_CHECKPOINT_STORE_RESP_MSG 0x159D
#define AASTARTUPTIME_CHECKPOINTS_SHELL_GET_REQ_MSG 0x159E

/* The attributes follow; each is a u32. */
typedef struct SAaStartupTimeCheckpoint {
    u32 id;
    SAaStartupTimeTimestamp timestamp;
    u16 attributesCount;
    u16 nodeId;
} SAaStartupTimeCheckpoint;
static_assert(sizeof(SAaStartupTimeCheckpoint) == 24, "attributes begin at 24");

typedef SAaStartupTimeCheckpoint SAaStartupTimeStoreCheckpointReq;
typedef struct SAaStartupTimeStoreCheckpointResp {
    u32 status;
} SAaStartupTimeStoreCheckpointResp;

typedef struct SAaStartupTimeGetCheckpointsReq {
    u32 transactionId;
} SAaStartupTimeGetCheckpointsReq;

/* count checkpoints follow, without gaps. */
typedef struct SAaStartupTimeGetCheckpointsInd {
    u32 transactionId;
    u16 reserved1;
    u16 nodeId;
    u16 reserved2;
    u16 count;
} SAaStartupTimeGetCheckpointsInd;
static_assert(sizeof(SAaStartupTimeGetCheckpointsInd) == 12, "checkpoints begin at 12");

typedef struct SAaStartupTimeGetCheckpointsResp {
    u32 transactionId;
    u32 status;
    u16 count; /* checkpoints in all indications */
    u16 nodeId;
    SAaStartupTimeTimestamp timestamp; /* now; zero unless the status is Ok */
} SAaStartupTimeGetCheckpointsResp;
static_assert(sizeof(SAaStartupTimeGetCheckpointsResp) == 28, "the time stamp stands at 12");

/* Start and stop, called by the start-up service only. */
AA_API void AaStartupTimeCeInit(void);
AA_API void AaStartupTimeEeInit(void);
AA_API void AaStartupTimeCePrepareToShutdown(void);
AA_API void AaStartupTimeCeUninit(void);
AA_API void AaStartupTimeEeUninit(void);
AA_API void AaStartupTimeAddShellCommands(void);

#endif
