// The public accessors of a message's header, trailer and payload.
#include "AaReport.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "Print.h"

namespace {

constexpr u32 ttlNone = 15; // the TTL of a message without one
constexpr u8 ttlPresentBit = 0x01;

// The last 8 bytes of a message with trailer, NULL for any other.
u8* trailerOf(const void* message)
{
    const u32 length = aaMsg::length(message);
    if (aaMsg::mef(message) != AaSysComMef_Trailer || length < aaSysComHeaderSize + aaSysComTrailerSize)
        return nullptr;
    return const_cast<u8*>(static_cast<const u8*>(message)) + length - aaSysComTrailerSize;
}

// The trailer's flags byte, or NULL if it contains no TTL.
u8* ttlByte(const void* message, const char* function)
{
    if (aaMsg::mef(message) != AaSysComMef_Trailer) [[likely]]
        return nullptr;
    u8* trailer = trailerOf(message);
    if (!trailer) {
        print.wrn("%s: trailer is NULL", function);
        return nullptr;
    }
    return trailer[7] & ttlPresentBit ? trailer + 7 : nullptr;
}

} // namespace

TAaSysComMsgId AaSysComMsgGetId(const void* message)
{
    return sysComHasMessage(message, __func__) ? aaMsg::id(message) : 0;
}
void AaSysComMsgSetId(void* message, TAaSysComMsgId id)
{
    if (!sysComHasMessage(message, __func__) || aaMsg::id(message) == id)
        return;
    if (aaMsg::isLarge(message) && !sysComMayBeLarge(id, __func__))
        return;
    aaMsg::setId(message, id);
    AaSysComMsgResetTraceFlag(message);
}

TAaSysComSicad AaSysComMsgGetReceiver(const void* message)
{
    return sysComHasMessage(message, __func__) ? aaMsg::receiver(message) : 0;
}
void AaSysComMsgSetReceiver(void** message, TAaSysComSicad receiver)
{
    if (sysComHasMessage(message ? *message : nullptr, __func__))
        aaMsg::setReceiver(*message, receiver);
}
TAaSysComSicad AaSysComMsgGetSender(const void* message)
{
    return sysComHasMessage(message, __func__) ? aaMsg::sender(message) : 0;
}
void AaSysComMsgSetSender(void* message, TAaSysComSicad sender)
{
    if (sysComHasMessage(message, __func__))
        aaMsg::setSender(message, sender);
}

void* AaSysComMsgGetPayload(void* message)
{
    if (!sysComHasMessage(message, __func__))
        return nullptr;
    return aaMsg::isLarge(message) ? aaSysComLargePayload(message, __func__) : aaMsg::payload(message);
}

u32 AaSysComMsgGetPayloadSize(const void* message)
{
    if (!sysComHasMessage(message, __func__))
        return 0;
    if (!aaMsg::isLarge(message)) [[likely]]
        return aaMsg::payloadSize(message);
    AaSysComRaiseNonFatal(
        aaCodeSysComUnsupported,
        "%s(): large message, returning payload size zero, id=0x%04X, rcv=0x%08X, snd=0x%08X, "
        "actual payload size=%u",
        __func__, aaMsg::id(message), aaMsg::receiver(message), aaMsg::sender(message),
        aaSysComLargePayloadSize(message));
    return 0;
}

u32 AaSysComMsgGetPayloadSizeExt(const void* message)
{
    if (!sysComHasMessage(message, __func__))
        return 0;
    return aaMsg::isLarge(message) ? aaSysComLargePayloadSize(message) : aaMsg::payloadSize(message);
}

u32 AaSysComMsgIsLarge(const void* message)
{
    return sysComHasMessage(message, __func__) && aaMsg::isLarge(message);
}

void* AaSysComMsgGetBulkMsg(void* message)
{
    return message;
}
u32 AaSysComMsgGetBulkMsgLength(const void* message)
{
    return sysComHasMessage(message, __func__) ? aaMsg::length(message) : 0;
}

static bool hasSicLayout(const void* message, const char* function)
{
    if (!sysComHasMessage(message, function))
        return false;
    if (!aaMsg::isLarge(message)) [[likely]]
        return true;
    AaSysComRaiseNonFatal(aaCodeSysComUnsupported,
                          "%s(): no SIC layout specified for large messages,  id=0x%04X, rcv=0x%08X, "
                          "snd=0x%08X, payload size=%u",
                          function, aaMsg::id(message), aaMsg::receiver(message), aaMsg::sender(message),
                          aaSysComLargePayloadSize(message));
    return false;
}
void* AaSysComSicMsgGetMessage(void* message)
{
    return hasSicLayout(message, __func__) ? message : nullptr;
}
u32 AaSysComSicMsgGetLength(const void* message)
{
    return hasSicLayout(message, __func__) ? aaMsg::length(message) : 0;
}

void* AaSysComMsgGetPtrFromPayload(void* payload)
{
    return payload ? static_cast<u8*>(payload) - aaSysComHeaderSize : nullptr;
}
u32 AaSysComMsgGetMaxPayload()
{
    return aaSysComMaxPayload;
}
u32 AaSysComMsgGetMaxHeaderSize()
{
    return aaSysComHeaderSize;
}

u32 AaSysComMsgGetMef(const void* message)
{
    return sysComHasMessage(message, __func__) ? aaMsg::mef(message) : 0;
}
void AaSysComMsgSetMef(void* message, u32 mef)
{
    if (!sysComHasMessage(message, __func__))
        return;
    if (mef != AaSysComMef_Normal) {
        const char* text = mef == 1   ? "%s: MEF Reserved not allowed"
                           : mef == 2 ? "%s: MEF Reserved2 not allowed"
                                      : "%s: MEF with trailer not allowed";
        print.wrn(text, __func__);
        return;
    }
    if (trailerOf(message))
        aaMsg::setLength(message, u16(aaMsg::length(message) - aaSysComTrailerSize));
    aaMsg::setMef(message, mef);
}

u32 AaSysComMsgGetApf(const void* message)
{
    return sysComHasMessage(message, __func__) ? aaMsg::apf(message) : 0;
}
void AaSysComMsgSetApf(void* message, u32 apf)
{
    if (sysComHasMessage(message, __func__))
        aaMsg::setApf(message, apf & 3);
}
void AaSysComMsgSetApf2B(void* message)
{
    if (sysComHasMessage(message, __func__))
        aaMsg::setApf(message, AaSysComApf_Big);
}

u32 AaSysComMsgGetMtm(const void* message)
{
    return sysComHasMessage(message, __func__) && (aaMsg::flags(message) & aaMsg::mtmBit);
}
void AaSysComMsgSetMtm(void* message, u32 mtm)
{
    if (!sysComHasMessage(message, __func__) || mtm > 1)
        return;
    aaMsg::setFlags(message, u16((aaMsg::flags(message) & ~aaMsg::mtmBit) | (mtm ? aaMsg::mtmBit : 0)));
}

void AaSysComMsgResetTraceFlag(void* message)
{
    if (sysComHasMessage(message, __func__))
        aaMsg::setFlags(message, aaMsg::flags(message) & u16(~aaMsg::traceBit));
}

void* AaSysComMsgGetTrailer(void* message)
{
    return sysComHasMessage(message, __func__) ? trailerOf(message) : nullptr;
}

u32 AaSysComMsgGetTtlValue(const void* message)
{
    const u8* flags = sysComHasMessage(message, __func__) ? ttlByte(message, __func__) : nullptr;
    return flags ? *flags >> 4 : ttlNone;
}
void AaSysComMsgSetTtlValue(void* message, u32 ttl)
{
    if (u8* flags = sysComHasMessage(message, __func__) ? ttlByte(message, __func__) : nullptr)
        *flags = u8((*flags & 0x0F) | (ttl & 0x0F) << 4);
}
u32 AaSysComMsgCheckTtl(void* message)
{
    u8* flags = sysComHasMessage(message, __func__) ? ttlByte(message, __func__) : nullptr;
    if (!flags) [[likely]]
        return ttlNone;
    if (*flags >> 4)
        *flags -= 0x10;
    return *flags >> 4;
}

u32 AaSysComMsgIsCrcOk(const void* message)
{
    if (sysComHasMessage(message, __func__) && aaMsg::mef(message) == AaSysComMef_Trailer &&
        !trailerOf(message))
        print.wrn("%s: trailer is NULL", __func__);
    return 1;
}

// The delivery-order bit and the DSCP value are for the transports that carry the message to other nodes.

static bool isValid(const void* message, const char* function)
{
    if (message) [[likely]]
        return true;
    print.in(function).wrn("Invalid argument - message is null");
    return false;
}

void AaSysComMsgSetDscp(void* message, u32 dscp)
{
    constexpr u32 largest = 63;
    if (!isValid(message, __func__))
        return;
    if (dscp > largest) {
        print.in(__func__).wrn("Improper dscp value %u (allowed value %d or less)", dscp, int(largest));
        return;
    }
    const u16 before = aaMsg::auxiliary(message);
    aaMsg::setAuxiliary(message, u16((before & ~aaMsg::dscpMask) | dscp << 6 | aaMsg::dscpPresentBit));
    print.in(__func__).dbg("New DSCP value set up 0x%04x (was 0x%04x)", aaMsg::auxiliary(message), before);
}
u32 AaSysComMsgGetDscp(const void* message, u8* dscp)
{
    if (!isValid(message, __func__))
        return 1;
    if (!dscp) {
        print.in(__func__).wrn("Invalid argument - dscp is null");
        return 1;
    }
    const u16 auxiliary = aaMsg::auxiliary(message);
    if (!(auxiliary & aaMsg::dscpPresentBit))
        return 1;
    *dscp = u8(auxiliary >> 6 & 63);
    return 0;
}
void AaSysComMsgClearDscp(void* message)
{
    if (!isValid(message, __func__))
        return;
    const u16 before = aaMsg::auxiliary(message);
    aaMsg::setAuxiliary(message, before & u16(~aaMsg::dscpMask));
    print.in(__func__).dbg("DSCP value cleaned up 0x%04x (was 0x%04x)", aaMsg::auxiliary(message), before);
}

void AaSysComMsgSetDeliveryOrderBit(void* message)
{
    if (!isValid(message, __func__))
        return;
    aaMsg::setAuxiliary(message, aaMsg::auxiliary(message) | aaMsg::deliveryOrderBit);
    print.in(__func__).dbg("Message delivery order bit turned on");
}
void AaSysComMsgClearDeliveryOrderBit(void* message)
{
    if (!isValid(message, __func__))
        return;
    aaMsg::setAuxiliary(message, aaMsg::auxiliary(message) & u16(~aaMsg::deliveryOrderBit));
    print.in(__func__).dbg("Message delivery order bit cleaned");
}
u32 AaSysComMsgIsDeliveryOrderBitActive(const void* message)
{
    return isValid(message, __func__) && (aaMsg::auxiliary(message) & aaMsg::deliveryOrderBit);
}

void AaSysComMsgSetIdGroup(void*, u32)
{
    print.wrn("AaSysComMsgSetIdGroup called, not implemented");
}
u32 AaSysComMsgGetIdGroup(const void*)
{
    print.wrn("AaSysComMsgGetIdGroup called, not implemented");
    return 0;
}
