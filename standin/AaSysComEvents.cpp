// Until events and statistics come: nobody listens.
#include "AaSysComInternal.h"

#define WEAK __attribute__((weak))

WEAK u32 AaSysComEventListenerMsgSet(u32 event, TAaSysComMsgEventListener listener)
{
    return {};
}
WEAK u32 AaSysComEventListenerMsgRemove(u32 event, TAaSysComMsgEventListener listener)
{
    return {};
}
WEAK u32 AaSysComEventListenerStatisticSet(TAaSysComStatisticListener listener)
{
    return {};
}
WEAK u32 AaSysComEventListenerStatisticRemove(TAaSysComStatisticListener listener)
{
    return {};
}
WEAK void AaSysComStatsEnable() {}
WEAK void AaSysComStatsDisable() {}
WEAK void AaSysComCountStatisticsEnable() {}
WEAK void AaSysComGwStatsEnable() {}
WEAK void AaSysComGwStatsDisable() {}
WEAK void AaSysComHandleMsgEvent(u32 event, void* message) {}
WEAK void AaSysComHandleStatisticsEvent(u32 event, u32 value) {}
