// How applications build an echo-route request and read its echo data.
#include "AaReport.h"
#include "AaSysComInternal.h"
#include "AaSysTime.h"
#include "EchoRoute.h"
#include "IPC.h"
#include <algorithm>

namespace {

bool isGiven(const void* routeReq)
{
    if (!routeReq)
        AaSysComRaiseNonFatal(aaCodeSysComInvalid, "NULL pointer");
    return routeReq;
}

EchoRoute routeOf(const void* routeReq)
{
    return EchoRoute(const_cast<void*>(routeReq));
}

// The size of the echo data that the request really contains.
u32 heldData(const void* routeReq)
{
    const EchoRoute route = routeOf(routeReq);
    if (!IPC_isMsgInPool(routeReq))
        return route.dataSize();
    const u32 size = aaMsg::payloadSize(static_cast<const u8*>(routeReq) - aaSysComHeaderSize);
    const u32 before = EchoRoute::head + EchoRoute::perReceiver * route.count();
    return size > before ? std::min<u32>(route.dataSize(), size - before) : 0;
}

} // namespace

u32 AaSysComControlCalculateEchoRouteMsgLen(u32 receiverCount, u32 echoDataSize)
{
    return EchoRoute::head + EchoRoute::perReceiver * receiverCount + (echoDataSize + 3) / 4 * 4;
}

void AaSysComControlSetReceiverCountToEchoRouteReqMsg(void* routeReq, u32 count)
{
    if (!isGiven(routeReq))
        return;
    EchoRoute route(routeReq);
    route.setCount(count);
    route.setIndex(0);
}
void AaSysComControlSetSequenceNumberToEchoRouteReqMsg(void* routeReq, u32 number)
{
    if (isGiven(routeReq))
        EchoRoute(routeReq).setSequence(number);
}
void AaSysComControlSetReceiverAddressToEchoRouteReqMsg(void* routeReq, u32 index, TAaSysComSicad address)
{
    if (!isGiven(routeReq))
        return;
    EchoRoute route(routeReq);
    route.setReceiver(index, address);
    route.setLink(index, 0);
}
void AaSysComControlSetLinkForReceiverToEchoRouteReqMsg(void* routeReq, u32 index, u32 linkId)
{
    if (isGiven(routeReq))
        EchoRoute(routeReq).setLink(index, linkId);
}
void AaSysComControlSetReceiverTimeStampToEchoRouteReqMsg(void* routeReq, u32 index)
{
    if (isGiven(routeReq))
        EchoRoute(routeReq).setReceiveTime(index, AaSysTimeBcnGet());
}
void AaSysComControlSetEchoDataSizeToEchoRouteReqMsg(void* routeReq, u32 size)
{
    if (isGiven(routeReq))
        EchoRoute(routeReq).setDataSize(size);
}

void AaSysComControlSetEchoDataToEchoRouteReqMsg(void* routeReq, const void* data, u32 size)
{
    if (!routeReq || !data)
        return AaSysComRaiseNonFatal(
            aaCodeSysComInvalid, "at least one NULL pointer: routeReq(%p), echoDataPtr(%p)", routeReq, data);
    EchoRoute route(routeReq);
    route.setDataSize(size);
    if (size)
        AaSysComSetRawData(route.data(), data, size);
}

u32 AaSysComControlGetEchoDataSizeFromEchoRouteReqMsg(const void* routeReq, u32* size)
{
    if (!routeReq || !size) {
        AaSysComRaiseNonFatal(aaCodeSysComInvalid,
                              "at least one NULL pointer: routeReq(%p), echoDataSizePtr(%p)", routeReq,
                              static_cast<void*>(size));
        return 0;
    }
    return *size = routeOf(routeReq).dataSize();
}

void AaSysComControlGetEchoDataFromEchoRouteReqMsg(const void* routeReq, void* data, u32* size)
{
    if (!routeReq || !data || !size)
        return AaSysComRaiseNonFatal(
            aaCodeSysComInvalid,
            "at least one NULL pointer: routeReq(%p), echoDataPtr(%p), echoDataSizePtr(%p)", routeReq, data,
            static_cast<void*>(size));
    *size = std::min(*size, heldData(routeReq));
    if (*size)
        AaSysComGetRawData(routeOf(routeReq).data(), data, *size);
}

void AaSysComControlSendEchoRouteReqMsg(void** message, u32 linkId)
{
    if (!isGiven(message) || !isGiven(*message))
        return;
    EchoRoute route(aaMsg::payload(*message));
    route.clearReserved();
    route.setSendTime(AaSysTimeBcnGet());
    if (linkId)
        AaSysComMsgSendViaLink(message, 0, linkId);
    else
        AaSysComMsgSend(message);
}
