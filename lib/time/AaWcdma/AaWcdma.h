/* WCDMA frame time, timers that expire at frame starts, and channel numbers. A frame lasts 10 ms and has 5
   subframes; frame numbers run from 0 to 4095. The service runs in the daemon. An application that needs it
   calls AaWcdmaTimeEeStartup. */
#ifndef AA_WCDMA_H
#define AA_WCDMA_H

#include "AaSysComTypes.h"

#define AAWCDMATIME_TIMEOUT_IND_MSG 0x0BE8
#define AAWCDMATIME_TIMER_START_IND_MSG 0x0973 /* used only within the service */

typedef struct SAaWcdmaTimeoutInd {
    u32 hyperframe; /* 0 if the frame counter has 12 bits */
    u32 frame;
    u32 unused[3];
    u32 timerId;
} SAaWcdmaTimeoutInd;

typedef enum EAaWcdmaTimeRet {
    EAaWcdmaTimeRet_Ok = 0,
    EAaWcdmaTimeRet_Error = 1,
    EAaWcdmaTimeRet_InvalidParameter = 2,
    EAaWcdmaTimeRet_NotStarted = 3
} EAaWcdmaTimeRet;

/* The first expiry of a timer. */
typedef enum EAaWcdmaSyncTo {
    EAaWcdmaSyncTo_GivenFrame = 0,
    EAaWcdmaSyncTo_FrameZero = 1,
    EAaWcdmaSyncTo_NextFrame = 2
} EAaWcdmaSyncTo;

AA_API u32 AaWcdmaTimeCeStartup(void);
AA_API u32 AaWcdmaTimeEeStartup(void);
AA_API u32 AaWcdmaTimeEeShutdown(void);
AA_API u32 AaWcdmaTimeIsEeActive(void);

/* One pointer may be NULL. This platform doesn't know slots and basic time units. */
AA_API u32 AaWcdmaTimeGet(u32* frame, u32* subframe);
AA_API u32 AaWcdmaTimeGetMcu(u32* frame, u32* subframe, u32* slot, u32* basicTimeUnit);

/* The receiver gets a time-out message at the first expiry and then every periodFrames (at most 4096; 0:
   once). Slots and chips are checked but not used. A process has at most 5000 timers. */
AA_API u32 AaWcdmaBtsTimeTimermCreate(u32* timerId, TAaSysComSicad receiver, u32 syncTo, u32 frame, u32 slot,
                                      u32 chip, u32 periodFrames, u32 periodSlots, u32 periodChips);
/* The timer's id becomes free at the frame of its next expiry. */
AA_API u32 AaWcdmaTimerDelete(u32 timerId);

/* Convert channel numbers (UARFCN) and carrier frequencies in kHz, as in 3GPP TS 25.101. Return 0 when there
   is none. They work without a start of the service. */
AA_API i32 AaWcdmaUarfcnUplinkFrequencyGet(u32 uarfcn);
AA_API i32 AaWcdmaUarfcnDownlinkFrequencyGet(u32 uarfcn);
AA_API u32 AaWcdmaUarfcnUplinkChannelGet(i32 band, u32 frequencyKhz);
AA_API u32 AaWcdmaUarfcnDownlinkChannelGet(i32 band, u32 frequencyKhz);
AA_API u32 AaWcdmaUarfcnUplinkDuplexChannelGet(u32 downlinkUarfcn);
AA_API u32 AaWcdmaUarfcnDownlinkDuplexChannelGet(u32 uplinkUarfcn);
AA_API i32 AaWcdmaUarfcnGetBandUplink(u32 uplinkUarfcn);
AA_API i32 AaWcdmaUarfcnGetBandDownlink(u32 downlinkUarfcn);

#ifdef __cplusplus
static_assert(sizeof(SAaWcdmaTimeoutInd) == 24);
#endif

#endif
