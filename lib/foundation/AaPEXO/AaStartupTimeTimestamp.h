/* A moment during the start-up, read from both clocks at the same time. */
#ifndef AA_STARTUP_TIME_TIMESTAMP_H
#define AA_STARTUP_TIME_TIMESTAMP_H

#include "AaBase.h"

#pragma pack(push, 4) /* lies at offsets 4 and 12 of messages */
typedef struct SAaStartupTimeTimestamp {
    u64 cpuMs;
    u64 bcn;
} SAaStartupTimeTimestamp;
#pragma pack(pop)

#endif
