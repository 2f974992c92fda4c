// Every EU handles echo-route requests in its receive calls: it adds a time stamp and forwards them.
#include "EchoRoute.h"
#include "AaReport.h"
#include "AaSysTime.h"
#include "Print.h"

namespace {

// The application's buffer for the latest forwarded requests, and the index of the last one.
constexpr u32 ringSize = 5, ringRecordSize = 20; // {u64 time sent, u64 0, u8 sequence number}
constinit std::atomic<u8*> ring{nullptr};
constinit std::atomic<u8> ringIndex{ringSize};

void notePassed(const EchoRoute& route)
{
    u8* const buffer = ring;
    if (!buffer)
        return;
    const u8 at = ringIndex < ringSize - 1 ? u8(ringIndex + 1) : 0;
    ringIndex = at;
    u8* record = buffer + at * ringRecordSize;
    aaStore(record, route.sendTime());
    aaStore(record + 8, u64(0));
    record[16] = route.sequence();
}

void AaSysComControlUpdateRouteReq(const void* message, EchoRoute& route)
{
    const u32 receiver = aaMsg::receiver(message);
    const u32 index = route.index();
    if (index < route.count()) {
        print.in(__func__).dbg("receiver(%d) CPID(0x%04X) updating request '%02x'.", int(index), receiver,
                               route.sequence());
        route.setReceiveTime(index, AaSysTimeBcnGet());
        route.setIndex(index + 1);
        return;
    }
    if (!aaSysComShouldLogRefusal(message))
        return;
    controlPrintHeader(Wrn, "AaSysComControlUpdateRouteReq(): Corrupt Echo route;", message);
    AaSysComControlPrintRouteReq(message);
    print.wrn("%s(): receiver(%d) CPID(0x%04X) - no space to update", __func__, int(index), receiver);
}

} // namespace

u32 AaSysComControlHandleEchoRouteReq(void** message)
{
    const u32 receiver = aaMsg::receiver(*message);
    const u16 ownNid = aaSysComOwnNid();
    if (aaMsg::isLarge(*message) ||
        !EchoRoute::isWhole(aaMsg::payload(*message), aaMsg::payloadSize(*message))) {
        if (aaSysComShouldLogRefusal(*message))
            controlPrintHeader(Wrn, "AaSysComControlUpdateRouteReq(): Corrupt Echo route;", *message);
        return 0;
    }
    EchoRoute route(aaMsg::payload(*message));
    if (aaSysComNid(receiver) != AASYSCOM_NODE_LOCAL && (!ownNid || aaSysComNid(receiver) != ownNid)) {
        print.in(__func__).dbg("Gateway node %04X received Echo for target(%d) Cpid 0x%08x.", ownNid,
                               int(route.index()), receiver);
        return 0;
    }
    if (aaSysComCpidOwner(aaSysComCpid(receiver)) != AaProEuCurrent()) {
        print.in(__func__).dbg("Echo received on Local Router relay node.");
        return 0;
    }
    AaSysComControlUpdateRouteReq(*message, route);
    const u32 next = route.index();
    if (aaSysComCpid(receiver) == AASYSCOM_CONTROL_DRAIN_CPID || next >= route.count())
        return 0;
    aaMsg::setSender(*message, receiver);
    aaMsg::setReceiver(*message, route.receiver(next));
    notePassed(route);
    if (const u32 link = route.link(next))
        AaSysComMsgSendViaLink(message, 0, link);
    else
        AaSysComMsgSend(message);
    aaSysComCount(AaSysComStatistic_HandledEchos);
    return 1;
}

void AaSysComControlPrintRouteReq(const void* message)
{
    if (!message)
        return AaSysComRaiseNonFatal(aaCodeSysComInvalid, "NULL payload pointer");
    if (!EchoRoute::isWhole(aaMsg::payload(message), aaMsg::payloadSize(message)))
        return;
    const EchoRoute route(const_cast<u8*>(aaMsg::payload(message)));
    const auto high = [](u64 time) { return u32(time >> 32); };
    print.inf("Received RouteReq(): senderTimeStamp MSW(0x%04X) LSW(0x%04X), echoDataSize(0x%04X), "
              "receiverIndex(0x%02X), receiverCount(0x%02X), sequenceNumber(0x%02X)",
              high(route.sendTime()), u32(route.sendTime()), route.dataSize(), route.index(), route.count(),
              route.sequence());
    for (u32 i = 0; i < route.count(); ++i)
        print.inf("receiverAddr[%d].sicad(0x%08X), linkId(0x%08X)", int(i), route.receiver(i), route.link(i));
    for (u32 i = 0; i < route.count(); ++i) {
        const u64 time = route.receiveTime(i);
        const u32 us =
            u32(AaSysTime64ScaleToLogicalTime(time - route.sendTime(), EAaSysTimeScale_Microseconds));
        print.inf("Received RouteReq(): receiverTimeStamp[%d] MSW(0x%04X) LSW(0x%04X) %5.3f ms", int(i),
                  high(time), u32(time), us / 1000.0);
    }
}

void AaSysComControlInitializeEPDebugDataBuffer(void* buffer)
{
    ring = static_cast<u8*>(buffer);
}

void AaSysComControlPrintEPDebugInfo()
{
    const u8* buffer = ring;
    for (u32 i = 0; buffer && i < ringSize; ++i, buffer += ringRecordSize)
        print.dbg(
            "AaSysComControlPrintEPDebugInfo:senderTimestamp:0x%llx, receiverTimestamp at                 "
            " reply:0x%llx for sequenceNumber:%d",
            static_cast<unsigned long long>(aaLoad<u64>(buffer)),
            static_cast<unsigned long long>(aaLoad<u64>(buffer + 8)), buffer[16]);
}
