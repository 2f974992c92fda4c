/* WCDMA frame time, timers that expire at frame starts, and channel numbers. A frame lasts 10 ms and has 5
   subframes; frame numbers run from 0 to 4095. The daemon runs the service; an application that wants it
   calls AaWcdmaTimeEeStartup itself. */
#ifndef AA_WCDMA_H
#define AA_WCDMA_H

#include "AaSysComTypes.h"

#define AAWCDMATIME_TIMEOUT_IND_MSG 0x0BE8
#define AAWCDMATIME_TIMER_START_IND_MSG 0x0973 /* within the service */

typedef struct SAaWcdmaTimeoutInd {
    u32 hyperframe; /* 0 with a frame counter of 12 bits */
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

/* When a timer expires first. */
typedef enum EAaWcdmaSyncTo {
    EAaWcdmaSyncTo_GivenFrame = 0,
    EAaWcdmaSyncTo_FrameZero = 1,
    EAaWcdmaSyncTo_NextFrame = 2
} EAaWcdmaSyncTo;

AA_API u32 AaWcdmaTimeCeStartup(void);
AA_API u32 AaWcdmaTimeEeStartup(void);
AA_API u32 AaWcdmaTimeEeShutdown(void);
AA_API u32 AaWcdmaTimeIsEeActive(void);

/* One of the two may be NULL. Slots and basic time units are not known on this platform. */
AA_API u32 AaWcdmaTimeGet(u32* frame, u32* subframe);
AA_API u32 AaWcdmaTimeGetMcu(u32* frame, u32* subframe, u32* slot, u32* basicTimeUnit);

/* The receiver gets a time-out message at the first expiry and then every periodFrames (0: once, at most
   4096). Slots and chips are checked and not used. A process has at most 5000 timers. */
AA_API u32 AaWcdmaBtsTimeTimermCreate(u32* timerId, TAaSysComSicad receiver, u32 syncTo, u32 frame, u32 slot,
                                      u32 chip, u32 periodFrames, u32 periodSlots, u32 periodChips);
/* Its id is free again when the frame of its next expiry has come. */
AA_API u32 AaWcdmaTimerDelete(u32 timerId);

/* Channel numbers (UARFCN) and carrier frequencies in kHz, after 3GPP TS 25.101. 0: there is none. These need
   no start. */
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
