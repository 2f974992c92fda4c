/* Keeps frame time in step between the nodes of a base station.

   An application asks the master node's synchronisation task to synchronise or poll a node. This task sends
   the number and the UTC of the next frame to the node's BCN task, which sets its frame clock. All tasks are
   EU entry functions that applications start. Payloads are in host order. */
#ifndef AA_SYS_TIME_SYNC_H
#define AA_SYS_TIME_SYNC_H

#include "AaSysTime.h"

#define AASYSTIME_BTS_SYNC_CPID 0x617
#define AASYSTIME_BCN_CPID 0x62E

#define SYSTEM_TIME_SYNC_REQ_MSG 0x0A9F /* sent to the synchronisation task */
#define SYSTEM_TIME_SYNC_RESP_MSG 0x0AA0
#define SYNC_NODE_REQ_MSG 0x0AA1 /* sent to the BCN task */
#define SYNC_NODE_RESP_MSG 0x0AA2
#define AASYSTIME_SLAVE_UTC_GET_REQ_MSG 0x0888  /* sent to the BCN task */
#define AASYSTIME_SLAVE_UTC_GET_RESP_MSG 0x0889 /* SAaTimeOptimized: the UTC at the next frame start */

typedef enum EAaSysTimeSyncStatus {
    EAaSysTimeSyncStatus_Ok = 0,
    EAaSysTimeSyncStatus_Failure = 1,
    EAaSysTimeSyncStatus_NoTime = 2, /* no frames, no valid UTC, or the time service is not started */
    EAaSysTimeSyncStatus_NotResponding = 3
} EAaSysTimeSyncStatus;

typedef struct SAaSysTimeSyncReq {
    u32 syncBcn; /* 1: synchronise, 0: poll */
    u32 trId;
    u32 nodeId;
} SAaSysTimeSyncReq;

typedef struct SAaSysTimeSyncResp {
    u32 status;
    u32 appStatus; /* 1: the node's supervision reports a problem */
    u32 trId;
    u32 nodeId;
} SAaSysTimeSyncResp;

typedef struct SAaSysTimeBcnWords {
    u32 high;
    u32 low;
} SAaSysTimeBcnWords;

typedef struct __attribute__((packed, aligned(4))) SAaSysTimeSyncNodeReq {
    u32 syncBcn;
    SAaSysTimeBcnWords bcn; /* the next frame's */
    SAaTime utc;            /* when that frame starts */
    u32 trId;
    u32 utcZone; /* signed minutes east of UTC, in the low 16 bits */
    u64 cdmaTimeOffset;
    u32 cdmaTimeInvalid;
    u32 cdmaSyncMode;
    u32 ppsTimingOffset;
} SAaSysTimeSyncNodeReq;

typedef struct SAaSysTimeSyncNodeResp {
    SAaSysTimeBcnWords bcnAtRequest;
    SAaSysTimeBcnWords bcnAtReply;
    u32 tickRate;
    u32 status;
    u32 appStatus;
    u32 trId;
} SAaSysTimeSyncNodeResp;

AA_API u32 AaSysTimeBtsSync(void* unused AA_DEFAULT(NULL));   /* runs on the master */
AA_API u32 AaSysTime_bcn_task(void* unused AA_DEFAULT(NULL)); /* runs on every node */
/* These tasks update the software BCN in every frame. */
AA_API u32 api_sfn_int_master_task(void* unused AA_DEFAULT(NULL));
AA_API u32 api_sfn_int_slave_task(void* unused AA_DEFAULT(NULL));
AA_API u32 AaSysTime_pps_polling_task(void* unused AA_DEFAULT(NULL));

/* Sets the system clock if it differs from the service's UTC by more than 200 ms. Returns 0: done. */
AA_API u32 AaSysTimeOsTimeSyncImp(void);
AA_API void btsRtcAdd10ms(SAaTime* time);
/* Returns when the frame number was initialised, as an NTP time stamp. */
AA_API u64 AaSysTimeSfnInitializationTimeGet(void);

/* Not available on this platform: they report a non-fatal error and return 0. */
AA_API u64 AaSysTimeCreateBcnFromSfn(u32 sfn);
AA_API u32 CalculateGpsTime(u32 sfn);
AA_API u32 AaSysTimeRtcSync(void);
AA_API u32 AaSysTimeSetHwClock(void);
AA_API u32 AaSysTimeSyncCb(void);

/* The command "systime"; the start-up service adds it. */
AA_API void AaSysTimeAddShellCommands(u32 enable);
AA_API i32 AaSysTimeShellCommand(i32 argc, char** argv);

#ifdef __cplusplus
static_assert(sizeof(SAaSysTimeSyncReq) == 12 && sizeof(SAaSysTimeSyncResp) == 16);
static_assert(sizeof(SAaSysTimeSyncNodeReq) == 68 && offsetof(SAaSysTimeSyncNodeReq, cdmaTimeOffset) == 48);
static_assert(sizeof(SAaSysTimeSyncNodeResp) == 32);
#endif

#endif
