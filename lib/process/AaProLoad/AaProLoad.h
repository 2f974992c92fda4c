/* CPU load and memory use of the node: supervisions that report when a level is exceeded, and measurements on
   request. Loads are in percent. An overload ends below 95 % of the level. */
#ifndef AA_PRO_LOAD_H
#define AA_PRO_LOAD_H

#include "AaSysComTypes.h"

typedef u32 TAaProMeasurementIdType; /* 1 to 65535; 0 means failure */

typedef enum EAaProMeasurementType {
    EAaProMeasurementType_Normal = 0, /* without background threads */
    EAaProMeasurementType_Irq = 1,
    EAaProMeasurementType_Total = 2
} EAaProMeasurementType;

typedef enum EAaProOverloadStatus {
    EAaProOverloadStatus_Overload = 0,
    EAaProOverloadStatus_NoOverload = 1
} EAaProOverloadStatus;

/* The indications are sent to address, which may belong to any EU. The calls wait at most 10 s for the
   service's answer. interval is in seconds. */
AA_API TAaProMeasurementIdType AaProCeCpuLoadSupervisionRegister(u32 level, u32 interval, u32 type,
                                                                 u32 logging, TAaSysComSicad address);
AA_API void AaProCeCpuLoadSupervisionDeregister(TAaProMeasurementIdType id);
AA_API TAaProMeasurementIdType AaProCeMemorySupervisionRegister(u32 level, TAaSysComSicad address);
AA_API void AaProCeMemorySupervisionDeregister(TAaProMeasurementIdType id);

#define AAPRO_CE_CPULOAD_SUPERVISION_IND_MSG 0x0B49
#define AAPRO_CPU_LOAD_SUPERVISION_IND_MSG AAPRO_CE_CPULOAD_SUPERVISION_IND_MSG
typedef struct SAaProCeCpuloadSupervisionIndMsg {
    u32 measurementId;
    u32 status;          /* EAaProOverloadStatus */
    u32 measurementType; /* EAaProMeasurementType */
    u32 currentNormalCpuLoad;
    u32 currentBackgroundLoad;
    u32 currentIrqCpuLoad;
} SAaProCeCpuloadSupervisionIndMsg;

#define AAPRO_CE_MEMORY_SUPERVISION_IND_MSG 0x0B4A
typedef struct SAaProCeMemorySupervisionIndMsg {
    u32 measurementId;
    u32 status; /* EAaProOverloadStatus */
    u32 currentMemoryUsage;
} SAaProCeMemorySupervisionIndMsg;

/* Measurements by the calling process. Each returns the load since the previous call, or since the start. */
#define AAPRO_MAX_CORES 32
typedef struct SAaProCpuLoadLogData {
    u32 measurementId; /* 0 if the measurement does not exist */
    u32 nodeLoad;
    u32 numberOfCores;             /* the highest number of a core that is on, plus 1 */
    u32 coreLoad[AAPRO_MAX_CORES]; /* by core number; 0 if the core is off, or was off at the previous call */
} SAaProCpuLoadLogData;
AA_API TAaProMeasurementIdType AaProCpuLoadLogInit(void);
AA_API SAaProCpuLoadLogData AaProCpuLoadLogGetData(TAaProMeasurementIdType id);
AA_API void AaProCpuLoadLogTerminate(TAaProMeasurementIdType id);

/* The node's load on request, at CPID 0x618 of each node. The answer's first word is the load since the last
   request of any client. There is no answer unless a measurement is running. */
#define AAPRO_CPULOAD_MEASUREMENT_CPID 0x618
#define AAPRO_CPULOAD_MEASUREMENT_START_MSG 0x0ADD
#define AAPRO_CPULOAD_MEASUREMENT_STOP_MSG 0x0ADE
#define AAPRO_CPULOAD_MEASUREMENT_REQ_MSG 0x0ADF
#define AAPRO_CPULOAD_MEASUREMENT_RESP_MSG 0x0AE0 /* 5 words */

#endif
