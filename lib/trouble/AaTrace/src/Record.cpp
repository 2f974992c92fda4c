#include "AaSysComMsg.h"
#include "AaTraceRecord.h"
#include "Trace.h"
#include <cstdio>

namespace {

template <size_t Size>
AA_PRINTF(2, 3)
void fill(SAaTraceRecordHeader::Text<Size>& field, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(field.text, Size, format, arguments);
    va_end(arguments);
    aaStore(field.length, aaLittle(u16(Size)));
}

void fillAddress(SAaTraceRecordHeader::Text<22>& field, u32 address)
{
    fill(field, "0x%02X/0x%02X/Task:0x%04X", u8(address >> 24), u8(address >> 16), u16(address));
}

} // namespace

void AaTraceRuvo2FillHeader(SAaTraceRecordHeader& header, const void* message, u64 value,
                            const SAaTraceTimestamp* timestamp, u32 frame, u32 length)
{
    header = {.time = timestamp ? *timestamp : header.time};
    fill(header.source, "nmap");
    fillAddress(header.sender, aaMsg::sender(message));
    fillAddress(header.receiver, aaMsg::receiver(message));
    fill(header.name, "N/A");
    fill(header.id, "0x%04x", aaMsg::id(message));
    aaStoreBig(header.value, value);
    std::ranges::reverse(header.time.microsecond);
    aaStore(header.frame, aaLittle(frame));
    aaStore(header.length, aaLittle(length));
}

SAaTraceTimestamp aaTraceTimestampOf(u64 microsecondsSince1970)
{
    constexpr u32 perSecond = 1'000'000;
    const u64 seconds = microsecondsSince1970 / perSecond;
    SAaTraceTimestamp stamp{'{', u8(seconds / 3600 % 24), u8(seconds / 60 % 60), u8(seconds % 60)};
    aaStoreBig(stamp.microsecond, u32(microsecondsSince1970 % perSecond));
    return stamp;
}

SAaTraceTimestamp AaTraceRuvo2GetTargetTimestamp()
{
    return aaTraceTimestampOf(aaTrace::AaTraceGetTime());
}
