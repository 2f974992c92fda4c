// Timers until they are there: none can be created.
#include "AaSysTimer.h"

#define WEAK __attribute__((weak))

WEAK EAaSysTimeRetVal AaSysTimermCreate(TAaSysTimerId*, TAaMicroSecond, TAaMicroSecond, void*) {
    return 1;
}
WEAK EAaSysTimeRetVal AaSysTimermCreateLong(TAaSysTimerId*, u32, u32, void*) {
    return 1;
}
WEAK EAaSysTimeRetVal AaSysTimercCreate(TAaSysTimerId*, TAaMicroSecond, TAaMicroSecond, u32,
                                        TAaSysTimerCallback, void*, u32) {
    return 1;
}
WEAK EAaSysTimeRetVal AaSysTimercCreateLong(TAaSysTimerId*, u32, u32, u32, TAaSysTimerCallback, void*, u32) {
    return 1;
}
WEAK EAaSysTimeRetVal AaSysTimerDelete(TAaSysTimerId) {
    return 1;
}
WEAK void* AaSysTimermDelete(TAaSysTimerId) {
    return nullptr;
}
WEAK EAaSysTimeRetVal AaSysTimerReset(TAaSysTimerId, TAaMicroSecond) {
    return 2;
}
WEAK EAaSysTimeRetVal AaSysTimerGetTime(TAaSysTimerId, u32*) {
    return 1;
}
WEAK void AaSysTimeDeleteEUsMTimers(void) {}
WEAK void AaSysTimeBlockSignals(void) {}
WEAK u32 AaSysTimeCeStartup(void) {
    return 0;
}
WEAK u32 AaSysTimeEeStartup(void) {
    return 0;
}
WEAK u32 AaSysTimeEeShutdown(void) {
    return 0;
}
