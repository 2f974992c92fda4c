/* Timers that send a message or run a function, once or periodically. */
#ifndef AA_SYS_TIMER_H
#define AA_SYS_TIMER_H

#include "AaBase.h"
#include "AaSysTime.h"

typedef u32 TAaSysTimerId; /* never 0 */
typedef u32 TAaMicroSecond;
typedef u32 (*TAaSysTimerCallback)(void* parameter); /* the result is not used */

/* A message timer: sends the message, which must carry its receiver and sender, when latency has passed and
   then every period (0: once). On success the message belongs to the timer. */
AA_API EAaSysTimeRetVal AaSysTimermCreate(TAaSysTimerId* timerIdPtr, TAaMicroSecond latency,
                                          TAaMicroSecond period, void* messagePtr);
AA_API EAaSysTimeRetVal AaSysTimermCreateLong(TAaSysTimerId* timerIdPtr, u32 latencySeconds,
                                              u32 periodSeconds, void* messagePtr);

/* A callback timer: each expiry runs the function in a new EU of its own, also while an earlier run goes on.
   Deleting the timer does not wait for one either. priority is 0 to 3, 3 the most urgent. With a size the
   function gets a copy of the parameter block as it was at the creation, else the pointer. */
AA_API EAaSysTimeRetVal AaSysTimercCreate(TAaSysTimerId* timerIdPtr, TAaMicroSecond latency,
                                          TAaMicroSecond period, u32 priority, TAaSysTimerCallback funcPtr,
                                          void* funcParamPtr, u32 sizeOfParam);
AA_API EAaSysTimeRetVal AaSysTimercCreateLong(TAaSysTimerId* timerIdPtr, u32 latencySeconds,
                                              u32 periodSeconds, u32 priority, TAaSysTimerCallback funcPtr,
                                              void* funcParamPtr, u32 sizeOfParam);

/* Deletes a timer of either kind, with the message it still holds. 1 when there is no such timer (any more).
 */
AA_API EAaSysTimeRetVal AaSysTimerDelete(TAaSysTimerId timerId);
/* Deletes a message timer and hands back its message; NULL when there is no such timer (any more). */
AA_API void* AaSysTimermDelete(TAaSysTimerId timerId);
/* The next expiry comes after latency (0: none until the next reset), the period stays. 2: no such timer. */
AA_API EAaSysTimeRetVal AaSysTimerReset(TAaSysTimerId timerId, TAaMicroSecond latency);
/* Microseconds to the next expiry; 0xFFFFFFFF when they don't fit. */
AA_API EAaSysTimeRetVal AaSysTimerGetTime(TAaSysTimerId timerId, u32* latencyPtr);

/* Removes the message timers of the calling EU. SysCom calls it when an EU gives up its message queue. */
AA_API void AaSysTimeDeleteEUsMTimers(void);
/* Blocks the timers' signals in the calling thread. Must run before the process has other threads. */
AA_API void AaSysTimeBlockSignals(void);

/* Start and stop of the time service; the start-up service calls them. */
AA_API u32 AaSysTimeCeStartup(void);
AA_API u32 AaSysTimeEeStartup(void);
AA_API u32 AaSysTimeEeShutdown(void);

#endif
