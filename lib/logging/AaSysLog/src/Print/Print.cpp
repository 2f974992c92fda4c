// The print calls. Each one checks the guard, fills the feature's ring buffer, applies the rule for debug
// prints and uses the Pipeline of the process's print mode. A debug print that is switched off returns before
// any of this.
#include "AaConfigRad.h"
#include "Storage/CSyslogFilter.h"
#include "FeatureBuffers.h"
#include "Pipeline.h"
#include "PrintGuard.h"
#include "PrintText.h"
#include "Node/ProcessState.h"
#include <algorithm>
#include <cstring>
#include <optional>

constinit thread_local u32 PrintGuard::depth = 0;

namespace {

inline void keepInFeatureBuffer(u32 severity, u32 featureId, const char* format, va_list arguments)
{
    if (!aaFeatureBuffersInUse() || aaSyslogIsShutdownMode())
        return;
    va_list copy; // a va_list can be read only once
    va_copy(copy, arguments);
    AaSysLogAddPrintToFeatureRingBuffer(severity, featureId, format, copy);
    va_end(copy);
}

// fill(buffer, size) writes the text, through a PrintText or by hand, and returns its length.
template <class Fill>
void log(u32 severity, u32 priority, u32 featureId, u32 timeout, Fill&& fill)
{
    PrintersInside inside;
    // Read after this thread is counted, because CSyslogStorage::lock() only waits for counted threads.
    const Pipeline* pipeline = aaPipeline.load();
    if (!pipeline->usesLogs)
        inside.leave();
    u32 room = pipeline->room(severity, priority);
    if (room == 0)
        return;
    TextBuffer buffer(room);
    u32 length = fill(buffer.data(), buffer.size());
    pipeline->process(severity, length, buffer.data(), featureId, timeout);
}

void logText(u32 severity, u32 priority, std::optional<u32> prefixFeature, u32 storedFeature, u32 timeout,
             const char* format, va_list arguments)
{
    log(severity, priority, storedFeature, timeout, [&](char* buffer, u32 size) {
        PrintText text(buffer, size);
        if (prefixFeature)
            text.feature(*prefixFeature);
        return text.format(format, arguments).length();
    });
}

void printFeature(u32 limit, u32 severity, u32 featureId, u32 timeout, const char* format, va_list arguments)
{
    if (aaDebugIsOff(severity, featureId) && !aaFeatureBuffersInUse())
        return;
    PrintGuard guard(limit);
    if (!guard.isPrintAllowed())
        return;
    keepInFeatureBuffer(severity, featureId, format, arguments);
    if (!aaDebugIsOff(severity, featureId))
        logText(severity, CSyslogFilter::getPrintPriority(severity), featureId, 0, timeout, format,
                arguments);
}

void printWithoutBuffer(u32 severity, std::optional<u32> prefixFeature, const char* format, va_list arguments)
{
    PrintGuard guard;
    if (guard.isPrintAllowed())
        logText(severity, CSyslogFilter::getPrintPriority(severity), prefixFeature, 0, printNoTimeout, format,
                arguments);
}

} // namespace

#define WITH_ARGUMENTS(call)                                                                                 \
    do {                                                                                                     \
        va_list arguments;                                                                                   \
        va_start(arguments, format);                                                                         \
        call;                                                                                                \
        va_end(arguments);                                                                                   \
    } while (0)

void AaSysLogPrintE(u32 severity, u32 featureId, const char* format, ...)
{
    if (aaDebugIsOff(severity, featureId) && !aaFeatureBuffersInUse())
        return;
    WITH_ARGUMENTS(printFeature(1, severity, featureId, printNoTimeout, format, arguments));
}

void AaSysLogVPrintE(u32 severity, u32 featureId, const char* format, va_list arguments)
{
    printFeature(1, severity, featureId, printNoTimeout, format, arguments);
}

void AaSysLogPrintETmo(u32 severity, u32 featureId, u32 timeout, const char* format, ...)
{
    WITH_ARGUMENTS(printFeature(1, severity, featureId, timeout, format, arguments));
}

void AaSysLogVPrintETmo(u32 severity, u32 featureId, u32 timeout, const char* format, va_list arguments)
{
    printFeature(1, severity, featureId, timeout, format, arguments);
}

void AaSysLogPrintInternal(u32 severity, u32 featureId, const char* format, ...)
{
    WITH_ARGUMENTS(printFeature(5, severity, featureId, printNoTimeout, format, arguments));
}

void AaSysLogVPrintL(u32 severity, u32 featureId, u32 priority, const char* format, va_list arguments)
{
    PrintGuard guard;
    if (!guard.isPrintAllowed())
        return;
    keepInFeatureBuffer(severity, featureId, format, arguments);
    if (u32(severity) >= (AaConfigRadGetValue(featureId) & 0xFFFF))
        logText(severity, priority, featureId, featureId, printNoTimeout, format, arguments);
}

void AaSysLogPrintL(u32 severity, u32 featureId, u32 priority, const char* format, ...)
{
    WITH_ARGUMENTS(AaSysLogVPrintL(severity, featureId, priority, format, arguments));
}

void AaSysLogPrintF(u32 severity, u32 featureId, u32 level, const char* format, ...)
{
    if (severity == Dbg)
        if (u32 value = AaConfigRadGetValue(featureId); value == 0 || level < value)
            return;
    WITH_ARGUMENTS(printWithoutBuffer(severity, featureId, format, arguments));
}

void AaSysLogPrintM(u32 severity, u32 featureId, u32 mask, const char* format, ...)
{
    if (severity == Dbg && (AaConfigRadGetValue(featureId) & mask) == 0)
        return;
    WITH_ARGUMENTS(printWithoutBuffer(severity, featureId, format, arguments));
}

void AaSysLogVPrint(u32 severity, const char* format, va_list arguments)
{
    printWithoutBuffer(severity, std::nullopt, format, arguments);
}

void AaSysLogPrint(u32 severity, const char* format, ...)
{
    WITH_ARGUMENTS(AaSysLogVPrint(severity, format, arguments));
}

void AaSysLogPrintD(u32 severity, i32 line, const char* file, const char* format, ...)
{
    PrintGuard guard;
    if (!guard.isPrintAllowed())
        return;
    va_list arguments;
    va_start(arguments, format);
    log(severity, CSyslogFilter::getPrintPriority(severity), 0, printNoTimeout, [&](char* buffer, u32 size) {
        return PrintText(buffer, size)
            .formatArgs("File: %s, line %d: ", file ? file : "(null)", line)
            .format(format, arguments)
            .length();
    });
    va_end(arguments);
}

void AaSysLogPrintHD(u32 severity, const void* address, u32 size, const char* format, ...)
{
    PrintGuard guard;
    if (!guard.isPrintAllowed() || !address)
        return;
    u32 priority = CSyslogFilter::getPrintPriority(severity);
    va_list arguments;
    va_start(arguments, format);
    log(severity, priority, 0, printNoTimeout, [&](char* buffer, u32 room) {
        return PrintText(buffer, room)
            .formatArgs("ADDRESS:%p SIZE:%d ", address, int(size))
            .format(format, arguments)
            .length();
    });
    va_end(arguments);

    auto bytes = static_cast<const u8*>(address);
    for (u32 at = 0; at < size;) {
        u32 count = std::min(size - at, 16u);
        log(severity, priority, 0, printNoTimeout, [&](char* buffer, u32 room) {
            PrintText text(buffer, room);
            text.formatArgs("%p ", static_cast<const void*>(bytes + at));
            for (u32 i = 0; i < count; ++i)
                text.formatArgs(i % 4 ? "%02X" : " %02X", bytes[at + i]);
            return text.length();
        });
        at += count;
    }
}

void AaSysLogPrintPmax2(u32 severity, const char* text, i32 count, u32 value1, u32 value2)
{
    PrintGuard guard;
    if (!guard.isPrintAllowed() || !text || count < -2 || count > 2)
        return;
    log(severity, CSyslogFilter::getPrintPriority(severity), 0, printNoTimeout, [&](char* buffer, u32 size) {
        auto number = [](char* to, u32 value) {
            for (int shift = 28; shift >= 0; shift -= 4)
                *to++ = "0123456789ABCDEF"[value >> shift & 15];
            return to;
        };
        u32 behind = count == 2 ? 17 : count == 1 || count == -1 ? 8 : 0;
        size_t taken = strnlen(text, size > behind ? size - behind : 0);
        char* end = std::copy_n(text, taken, buffer);
        if (count == 1 || count == 2)
            end = number(end, value1);
        if (count == 2)
            *end++ = ',';
        if (count == -1 || count == 2)
            end = number(end, value2);
        return u32(end - buffer);
    });
}

void AaSysLogPrintP0(u32 severity, const char* text, u32 length)
{
    PrintGuard guard;
    if (!guard.isPrintAllowed() || !text)
        return;
    PrintersInside inside;
    const Pipeline* pipeline = aaPipeline.load();
    if (u32 room = pipeline->room(severity, CSyslogFilter::getPrintPriority(severity));
        room != 0 && length <= room)
        pipeline->process(severity, length, text, 0, printNoTimeout);
}
