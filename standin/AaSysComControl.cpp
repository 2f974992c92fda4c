// Until the control EU comes: echo-route requests stay with whoever receives them.
#include "AaSysComInternal.h"

#define WEAK __attribute__((weak))

WEAK u32 AaSysComControlCalculateEchoRouteMsgLen(u32 receiverCount, u32 echoDataSize)
{
    return {};
}
WEAK void AaSysComControlSetReceiverCountToEchoRouteReqMsg(void* routeReq, u32 count) {}
WEAK void AaSysComControlSetSequenceNumberToEchoRouteReqMsg(void* routeReq, u32 number) {}
WEAK void AaSysComControlSetReceiverAddressToEchoRouteReqMsg(void* routeReq, u32 index,
                                                             TAaSysComSicad address)
{
}
WEAK void AaSysComControlSetLinkForReceiverToEchoRouteReqMsg(void* routeReq, u32 index, u32 linkId) {}
WEAK void AaSysComControlSetReceiverTimeStampToEchoRouteReqMsg(void* routeReq, u32 index) {}
WEAK void AaSysComControlSetEchoDataSizeToEchoRouteReqMsg(void* routeReq, u32 size) {}
WEAK void AaSysComControlSetEchoDataToEchoRouteReqMsg(void* routeReq, const void* data, u32 size) {}
WEAK u32 AaSysComControlGetEchoDataSizeFromEchoRouteReqMsg(const void* routeReq, u32* size)
{
    return {};
}
WEAK void AaSysComControlGetEchoDataFromEchoRouteReqMsg(const void* routeReq, void* data, u32* size) {}
WEAK void AaSysComControlSendEchoRouteReqMsg(void** message, u32 linkId) {}
WEAK void AaSysComControlInitializeEPDebugDataBuffer(void* buffer) {}
WEAK void AaSysComControlPrintEPDebugInfo() {}
WEAK u32 AaSysComControlHandleEchoRouteReq(void** message)
{
    return 0;
}
