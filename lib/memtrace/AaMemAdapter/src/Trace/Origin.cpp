/*
 * Records the current EU, time and call stack, and turns them into text for logs and reports.
 * AaMemAdapter_TracePool_InitBacktrace must run first: it sets the two atomic frame counts that
 * captureOrigin reads without a lock. The captured frames are moved to the front of a zeroed
 * array, and both output functions stop at its first 0.
 */
#include "Trace/Origin.h"
#include "AaBacktrace.h"
#include "AaGpuHelpers.h"
#include "AaPro.h"
#include "Settings.h"

namespace aamemadapter {
namespace {
constexpr u32 defaultDepth = 6, greatestDepth = 100, ownFrames = 4;
constinit std::atomic<u32> wantedFrames{0}, skippedFrames{0};
} // namespace

u32 AaMemAdapter_TracePool_InitBacktrace()
{
    const u32 configured = AaConfigRadGetValue(aaRadKey("AaMemAdapterHeapTracingCallstackDepth"));
    const u32 depth = configured ? std::min(configured, greatestDepth) : defaultDepth;
    const u32 extraSkip =
        std::min(AaConfigRadGetValue(aaRadKey("AaMemAdapterCallStackFrameSkipCount")), mostFrames);
    print.dbg("%s: Backtrace depth = %u (%s)", __func__, depth,
              configured ? "ERadQox_AaMemAdapterHeapTracingCallstackDepth" : "default value");
    print.dbg("%s: depth = %u, allocSkip = %u, extraSkip = %u, strBufLen = %u", __func__, depth, ownFrames,
              extraSkip, depth * 20 + 1);
    skippedFrames = ownFrames + extraSkip;
    // With the default depth and no extra skip this is 4 + 6 = 10. A depth of 100 is cut to 32
    // frames, of which 28 remain after the skip, but the returned depth stays 100 and determines
    // the record size.
    wantedFrames = std::min(ownFrames + extraSkip + depth, mostFrames);
    void* frame;
    backtrace(&frame, 1); // the first call loads a library, which must not happen inside malloc
    return depth;
}

[[gnu::noinline]] Origin captureOrigin()
{
    Origin origin{{AaProEuCurrent()}, u32(time(nullptr))};
    AaProEuGetNameCurrent(origin.eu.name.data(), origin.eu.name.size());
    void* frames[mostFrames];
    const u32 count = u32(aaBacktrace(frames, int(wantedFrames))), skip = skippedFrames;
    // With skip 4 and count 10, frames 4 to 9 move to places 0 to 5. If the stack isn't deeper
    // than skip, the origin has no frames.
    for (u32 i = skip; i < count; ++i)
        origin.frames[i - skip] = uintptr_t(frames[i]);
    return origin;
}

void AaMemAdapter_Helpers_MakeBacktraceString(std::span<char> text, const Origin& origin)
{
    size_t length = 0;
    for (const u64 frame : origin.frames) {
        const size_t room = text.size() - length;
        // The end of the frames is treated like an entry that doesn't fit. In both cases the
        // terminator is written at length, which removes a partly written entry. The text needs
        // room for at least one character.
        const size_t entry = frame ? size_t(snprintf(&text[length], room, "[%lX]<-", frame)) : room;
        if (entry >= room)
            break;
        length += entry;
    }
    text[length] = '\0';
}

void printCallers(const char* what, const Origin& origin)
{
    void* frames[mostFrames];
    u32 count = 0;
    for (; count < mostFrames && origin.frames[count]; ++count)
        frames[count] = reinterpret_cast<void*>(origin.frames[count]);
    AaGpuHelpersBacktrace_DumpIpsBT(AAGPUHELPERS_OUTPUT_LOG, 0, nullptr, frames, count, what);
}

std::array<char, 32> timeText(u32 time, i32 zoneMinutes)
{
    using namespace std::chrono;
    // The offset is added before the split into date and time, so no time zone data is needed.
    // Time 0 with 90 minutes gives "01.01 01:30:00", with -60 minutes "31.12 23:00:00".
    const sys_seconds local{seconds(time) + minutes(zoneMinutes)};
    const year_month_day date(floor<days>(local));
    const hh_mm_ss clock(local - floor<days>(local));
    std::array<char, 32> text;
    snprintf(text.data(), text.size(), "%02u.%02u %02u:%02u:%02u", u32(date.day()), u32(date.month()),
             u8(clock.hours().count()), u8(clock.minutes().count()), u8(clock.seconds().count()));
    return text;
}

} // namespace aamemadapter
