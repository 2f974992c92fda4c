// The message broker until it is there: nobody subscribes, publications go nowhere.
#include "AaSysMb.h"
#include <cstdlib>

#define WEAK __attribute__((weak))

WEAK SAaSysMbLocalInfo* localSysMbInfo = nullptr;
WEAK void* AaSysMbPrepare(u32 size, TAaSysComMsgId, TAaSysComSicad, EAaSysMbPublMode, EAaSysMbZone) {
    return calloc(1, size + 1);
}
WEAK EAaSysMbRetVal AaSysMbPublish(void** publication) {
    free(*publication);
    return 0;
}
WEAK u32 AaSysMbRecall(void** publication) {
    free(*publication);
    *publication = nullptr;
    return 0;
}
WEAK u32 AaSysMbSetApf(void**, u32) {
    return 0;
}
WEAK EAaSysMbRetVal AaSysMbSubscribe(TAaSysComMsgId, TAaSysComSicad, EAaSysMbPublMode, EAaSysMbZone) {
    return 0;
}
WEAK EAaSysMbRetVal AaSysMbUnsubscribe(TAaSysComMsgId, TAaSysComSicad, EAaSysMbZone) {
    return 0;
}
WEAK EAaSysMbRetVal AaSysMbUnpublish(TAaSysComMsgId, TAaSysComSicad, EAaSysMbZone) {
    return 0;
}
WEAK EAaSysMbRetVal AaSysMbFlush(TAaSysComSicad, EAaSysMbFlushMode, EAaSysMbZone) {
    return 0;
}
WEAK void AaSysMbLocalInit(void) {}
WEAK void AaSysMbLocalExit(void) {}
WEAK void AaSysMbInitEe(void) {}
WEAK void AaSysMbExitEe(void) {}
