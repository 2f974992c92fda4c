#include "AaError.h"
#include "AaSysComInternal.h"
#include "AaSysTime.h"
#include "Print.h"
#include <cstdarg>
#include <cstdio>

void AaSysComMsgHeaderPrint(u32 severity, u32 feature, const char* text, const void* message)
{
    if (!sysComHasMessage(message, __func__))
        return;
    char trailer[80] = "";
    const u32 length = aaMsg::length(message);
    if (aaMsg::mef(message) == AaSysComMef_Trailer && length >= aaSysComHeaderSize + aaSysComTrailerSize) {
        const u8* t = static_cast<const u8*>(message) + length - aaSysComTrailerSize;
        std::snprintf(trailer, sizeof trailer, ", Trailer: spare 0x%08x, crc 0x%04x, flags 0x%04x",
                      aaLoadBig<u32>(t), aaLoadBig<u16>(t + 4), t[7]);
    }
    constexpr const char* format =
        "%s Msg header: id 0x%04x, snd 0x%08x, rcv 0x%08x, size %d, flags 0x%04x/0x%04x%s";
    if (severity == Dbg)
        AaLightPrint{feature}.in(__func__).dbg(format, text, aaMsg::id(message), aaMsg::sender(message),
                                               aaMsg::receiver(message), int(length), aaMsg::flags(message),
                                               aaMsg::auxiliary(message), trailer);
    else
        AaSysLogPrintE(severity, feature, format, text, aaMsg::id(message), aaMsg::sender(message),
                       aaMsg::receiver(message), int(length), aaMsg::flags(message),
                       aaMsg::auxiliary(message), trailer);
}

void AaSysComMessageLogV(const void* message, u32 severity, u32 feature, const char* format,
                         va_list arguments)
{
    if (!sysComHasMessage(message, __func__) || !format)
        return;
    char text[256];
    std::vsnprintf(text, sizeof text, format, arguments);
    AaSysLogPrintE(severity, feature, "%s: msgId=0x%04X rcv=0x%08X snd=0x%08X payloadSize=%u", text,
                   aaMsg::id(message), aaMsg::receiver(message), aaMsg::sender(message),
                   AaSysComMsgGetPayloadSizeExt(message));
}
void AaSysComMessageLog(const void* message, u32 severity, u32 feature, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    AaSysComMessageLogV(message, severity, feature, format, arguments);
    va_end(arguments);
}

void AaSysComRaiseNonFatal(u32 code, const char* format, ...)
{
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, i32(code), nullptr, 0, text, "AaSysCom", 0);
}

void AaSysComDummyPrint() {}

// Measures the path of a message: id 0x8877 collects up to 12 time stamps in its payload.
void AaSysComSetPmTimestamp(void* message, u32 point)
{
    constexpr u16 measuredId = 0x8877;
    if (!message || aaMsg::id(message) != measuredId) [[likely]]
        return;
    constexpr u32 capacity = 12;
    constexpr u32 codes = 4; // an offset in the payload (also the next one)
    constexpr u32 stamps = 32;
    if (aaMsg::payloadSize(message) < 128 || aaMsg::isLarge(message))
        return;
    u8* payload = aaMsg::payload(message);
    const u16 mode = aaLoad<u16>(payload);
    const u16 count = aaLoad<u16>(payload + 2);
    const SAaSysComInfo* info = aaSysComInfo();
    const bool onMaster = info && info->ownNid == info->masterNid;
    if (count >= capacity || !(mode == 2 || (mode == 1 && onMaster)))
        return;
    aaStore<u64>(payload + stamps + 8 * count, AaTicks64Get());
    aaStore<u16>(payload + codes + 2 * count, u16(point));
    aaStore<u16>(payload + 2, u16(count + 1));
}
