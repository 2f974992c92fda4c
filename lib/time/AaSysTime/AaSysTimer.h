/* Timers that send a message or run a function, once or periodically. On a busy machine, a periodic timer
   may skip expiries: don't measure time by counting them. */
#ifndef AA_SYS_TIMER_H
#define AA_SYS_TIMER_H

#include "AaBase.h"
#include "AaSysTime.h"

typedef u32 TAaSysTimerId; /* never 0 */
typedef u32 TAaMicroSecond;
typedef u32 (*TAaSysTimerCallback)(void* parameter); /* the result is ignored */

/* Creates a message timer. It sends the message after latency and then every period (0: once). The message
   must have a receiver and a sender. On success, the timer owns the message. */
AA_API EAaSysTimeRetVal AaSysTimermCreate(TAaSysTimerId* timerIdPtr, TAaMicroSecond latency,
                                          TAaMicroSecond period, void* messagePtr);
AA_API EAaSysTimeRetVal AaSysTimermCreateLong(TAaSysTimerId* timerIdPtr, u32 latencySeconds,
                                              u32 periodSeconds, void* messagePtr);

/* Creates a callback timer. Each expiry runs the function in a new EU, even while an earlier run continues;
   deleting the timer doesn't wait for them. priority is 0 to 3; 3 is the most urgent. If sizeOfParam isn't 0,
   the function gets a copy of the parameter block, made at the creation; otherwise it gets the pointer. */
AA_API EAaSysTimeRetVal AaSysTimercCreate(TAaSysTimerId* timerIdPtr, TAaMicroSecond latency,
                                          TAaMicroSecond period, u32 priority, TAaSysTimerCallback funcPtr,
                                          void* funcParamPtr, u32 sizeOfParam);
AA_API EAaSysTimeRetVal AaSysTimercCreateLong(TAaSysTimerId* timerIdPtr, u32 latencySeconds,
                                              u32 periodSeconds, u32 priority, TAaSysTimerCallback funcPtr,
                                              void* funcParamPtr, u32 sizeOfParam);

/* Deletes a timer of either kind, and the message it still owns. Returns 1 when the timer doesn't exist. */
AA_API EAaSysTimeRetVal AaSysTimerDelete(TAaSysTimerId timerId);
/* Deletes a message timer and returns its message, or NULL when the timer doesn't exist or no longer owns the
   message. */
AA_API void* AaSysTimermDelete(TAaSysTimerId timerId);
/* Sets the next expiry to latency from now (0: none until the next reset); keeps the period. Returns 2 when
   the timer doesn't exist. */
AA_API EAaSysTimeRetVal AaSysTimerReset(TAaSysTimerId timerId, TAaMicroSecond latency);
/* Returns the microseconds until the next expiry; 0xFFFFFFFF when they don't fit. */
AA_API EAaSysTimeRetVal AaSysTimerGetTime(TAaSysTimerId timerId, u32* latencyPtr);

/* Deletes the calling EU's message timers. SysCom calls it when an EU gives up its message queue. */
AA_API void AaSysTimeDeleteEUsMTimers(void);
/* Blocks the timers' signals in the calling thread. Call it before the process starts other threads. */
AA_API void AaSysTimeBlockSignals(void);

/* Start and stop; only the start-up service calls these. */
AA_API u32 AaSysTimeCeStartup(void);
AA_API u32 AaSysTimeEeStartup(void);
AA_API u32 AaSysTimeEeShutdown(void);

#endif
