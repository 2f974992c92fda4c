// The base-station clock number, read from the frame clock or extrapolated from the last known frame.
#include "AaPEXO.h"
#include "AaReport.h"
#include "AaSysTime.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"

namespace {

// Selects the position within the frame; the frame number and its wraps lie above.
constexpr u64 frameMask = 0xFFFFFF;
constexpr u32 unscaled = 0x100000; // 1.0 with 20 fraction bits

// The default argument is evaluated at the call, so the report carries the line of the unsupported
// function.
u32 notSupported(const char* text, i32 line = __builtin_LINE())
{
    aaReport(aaCodeTime, text, aaFileName(__FILE__), line);
    return 0;
}

// Gets the BCN first and the time only if there is one, so after NoBcn the time has not been
// written. The failure text needs one %s for the function's name.
template <class GetTime>
u32 withBcn(SAaTime* time, u64* bcn, GetTime getTime, const char* failure, const char* function)
{
    const auto warn = [function](const char* text) { print.wrn(text, function); };
    if (!time || !bcn) {
        warn("%s: NULL pointer(s) passed as argument(s)");
        return EAaSysTimeRetVal_InvalidParameter;
    }
    *bcn = AaSysTimeBcnGet();
    if (*bcn == 0) {
        warn("%s: AaSysTimeBcnGet returned 0");
        return EAaSysTimeRetVal_NoBcn;
    }
    if (getTime(time) != EAaSysTimeRetVal_NoError) {
        warn(failure);
        return EAaSysTimeRetVal_Error;
    }
    return EAaSysTimeRetVal_NoError;
}

} // namespace

u64 AaSysTimeBcnGet(void)
{
    u64 bcn = 0;
    const u32 result = u32(AaPEXO_bcn_get(&bcn));
    // An unavailable BCN is worth only a debug message, other errors a warning. In both cases bcn
    // keeps its 0 unless the call has written to it.
    if (result == 8)
        bcnPrint.dbg("%s: BCN not available, AaPEXO_bcn_get() returned: %u", __func__, result);
    else if (result != 0)
        bcnPrint.wrn("%s: AaPEXO_bcn_get() returned an error: %u", __func__, result);
    return bcn;
}

u64 AaSysTimeBcnGetFromSw(void)
{
    const SAaSysTimeSyncBlock* sync = aaSysTimeShared.sync;
    const u64 reference = sync ? sync->refBcn.load() : 0;
    if (reference == 0)
        return 0;
    // A local copy, because AaSysTimeSinceGet() writes the current ticks back. The 32-bit count
    // wraps, so the reference has to be younger than one wrap.
    u32 ticks = sync->refTicks;
    const u64 elapsed = AaSysTimeSinceGet(&ticks, EAaSysTimeScale_Ticks);
    // The factor has 20 fraction bits, which the shift removes. At 1000000000 ticks per second, 5
    // ms are 5000000 ticks; times 1288490 and shifted this gives 6143999, about half a frame. The
    // bits above the position come from the reference.
    return (reference & ~frameMask) | (sync->bcnScaleFactor * elapsed >> 20 & frameMask);
}

u32 AaSysTimeCalculateBcnScaleFactor(void)
{
    const u32 rate = AaTickResolutionGet();
    if (rate == 0) {
        bcnPrint.wrn("%s(): BCN lower bits will not be scaled!", __func__);
        return unscaled;
    }
    // A frame lasts 10 ms, hence the division by 100. A rate of 1000000000 gives 10000000 ticks
    // and the factor 1288490, about 1.2288 units per tick. A rate below 100 gives 0 ticks, which
    // must not become a divisor.
    const u32 ticksPerFrame = rate / 100;
    // A frame has 0xBB8000 units; the factor has 20 fraction bits.
    const u32 factor = ticksPerFrame ? u32((u64(3000) << 32) / ticksPerFrame) : unscaled;
    bcnPrint.dbg("%s(): tpf = %d, sf=0x%x", __func__, ticksPerFrame, factor);
    return factor;
}

u32 AaSysTimeUtcBcnGet(SAaTime* utc, u64* bcn)
{
    return withBcn(utc, bcn, AaUtcTimeGet, "%s: error geting UTC time", __func__);
}

u32 AaSysTimeLocaltimeBcnGet(SAaTime* local, u64* bcn)
{
    return withBcn(local, bcn, AaLocalTimeGet, "%s: error getting local time", __func__);
}

u32 AaSysTimeBTSRtcRefValuesAreSet(void)
{
    print.inf("%s: notification received", __func__);
    if (!aaSysTimeShared.refValuesSet) {
        print.err("%s: failed, AaSysTime_BtsRefValuesSet is NULL", __func__);
        return EAaSysTimeRetVal_Error;
    }
    *aaSysTimeShared.refValuesSet = 1;
    return EAaSysTimeRetVal_NoError;
}

u32 AaGpsFromBcnTimeGet(void)
{
    return notSupported("AaGpsFromBcnTimeGet: Function is not supported on this release.");
}
u32 AaUtcTimeAtPpsGet(void)
{
    return notSupported("AaUtcTimeAtPpsGet: Function is not supported on this release.");
}
u32 AaSysTimeBcnAtPpsGet(void)
{
    return notSupported("AaSysTimeBcnAtPpsGet: Function is not supported on this release.");
}
