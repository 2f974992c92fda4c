/* Watches the node's memory, file systems, CPU and message pool. Samples go into rotating CSV files, which
   every snapshot contains. When a limit of "/ram/SysinfoQuota.xml" is exceeded, an indication is published to
   all nodes; the broker keeps the last one of each id and publisher. The indications for the begin and the
   end of an overload have the same measurementId. */
#ifndef AA_SYS_INFO_H
#define AA_SYS_INFO_H

#include "AaBase.h"

#define AASYSINFO_CPU_OVERLOAD_IND_MSG 0x1321
#define AASYSINFO_CPU_CORE_SET_OVERLOAD_IND_MSG 0x1322
#define AASYSINFO_MEMORY_OVERLOAD_IND_MSG 0x1323
#define AASYSINFO_APPLICATION_OVERLOAD_IND_MSG 0x1669
#define AASYSINFO_FS_OVERLOAD_IND_MSG 0x166A

typedef enum EAaSysInfoOverloadStatus {
    EAaSysInfoOverloadStatus_Begin = 0,
    EAaSysInfoOverloadStatus_End = 1
} EAaSysInfoOverloadStatus;

typedef enum EAaSysInfoCPUMeasurementType {
    EAaSysInfoCPUMeasurementType_Total = 0,
    EAaSysInfoCPUMeasurementType_Normal = 1 /* without niced time */
} EAaSysInfoCPUMeasurementType;

typedef struct SAaSysInfoCpuOverloadIndMsg {
    u32 measurementId;
    u32 overloadStatus;
    u32 measurementType;
    u32 currentLoad; /* percent, like the threshold */
    u32 definedThreshold;
} SAaSysInfoCpuOverloadIndMsg;

#define AASYSINFO_MAX_CORES_IN_SET 64
typedef struct SAaSysInfoCpuCoreSetOverloadIndMsg {
    u32 measurementId;
    u32 overloadStatus;
    u32 measurementType;
    u32 currentLoad; /* percent, the average of the set's cores */
    u32 definedThreshold;
    u32 coreSetIndex;  /* the set's place in the quota file, from 0 */
    u32 numberOfCores; /* may be more than fit into cores */
    u32 cores[AASYSINFO_MAX_CORES_IN_SET];
} SAaSysInfoCpuCoreSetOverloadIndMsg;

typedef struct SAaSysInfoMemoryOverloadIndMsg {
    u32 measurementId;
    u32 overloadStatus;
    u32 currentLoad; /* percent, like the threshold */
    u32 definedThreshold;
} SAaSysInfoMemoryOverloadIndMsg;

typedef struct SAaSysInfoApplicationOverloadIndMsg {
    u32 measurementId;
    u32 overloadStatus;
    i32 pid;
    u32 reserved;
    u64 pssUsage; /* KiB, like the limit; 0 when the process is gone */
    u64 pssLimit;
    char applicationName[16];
} SAaSysInfoApplicationOverloadIndMsg;

typedef struct SAaSysInfoFsOverloadIndMsg {
    u32 measurementId;
    u32 overloadStatus;
    u64 currentLoad; /* KiB, like the threshold */
    u64 definedThreshold;
    char fsPath[240]; /* a native path */
} SAaSysInfoFsOverloadIndMsg;

/* Start and stop, called by the start-up service. Only the monitors that have a files quota are started. */
AA_API void AaSysInfoInitCe(void);
AA_API void AaSysInfoUnInitCe(void);
AA_API void AaSysInfoInitEe(void);
AA_API void AaSysInfoUnInitEe(void);
AA_API i32 AaSysInfoAddShellCommands(void);

/* Each call starts or stops one thread. The daemon has three; the fourth runs in every process and measures
   that process. A thread that is starting counts as active. */
AA_API void AaSysInfoInitMemoryCe(void);
AA_API void AaSysInfoInitCpuCe(void);
AA_API void AaSysInfoInitSyscomCe(void);
AA_API void AaSysInfoInitMemoryEe(void);
AA_API void AaSysInfoUnInitMemoryCe(void);
AA_API void AaSysInfoUnInitCpuCe(void);
AA_API void AaSysInfoUnInitSyscomCe(void);
AA_API void AaSysInfoUnInitMemoryEe(void);
AA_API u32 AaSysInfoMemoryCeIsActive(void);
AA_API u32 AaSysInfoCpuCeIsActive(void);
AA_API u32 AaSysInfoSyscomCeIsActive(void);
AA_API u32 AaSysInfoMemoryEeIsActive(void);

#endif
