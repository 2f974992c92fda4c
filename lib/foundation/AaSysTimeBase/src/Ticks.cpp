// Ticks, their scaling, and sleeping.
#include "AaClock.h"
#include "AaCpu.h"
#include "AaSysTime.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include <cerrno>

AaSysTimeShared aaSysTimeShared;

namespace {

// Units per tick for each scale. 0 until this process knows the tick rate.
std::atomic<double> factors[5];

// Truncates. Values that do not fit become the largest one.
template <class T>
T truncated(double value)
{
    // The limit is 2^32 for a u32 and 2^64 for a u64. The largest u64 has no exact double, so the
    // test compares with the power of two and must be "less than". Infinity and NaN fail it and
    // also give the largest value.
    constexpr double limit = double(u64(1) << 32) * (sizeof(T) == 8 ? double(u64(1) << 32) : 1.0);
    return value < limit ? T(value) : T(~T(0));
}

template <class T>
T scaled(T ticks, EAaSysTimeScale scale)
{
    // Ticks and unknown scales give the count back unchanged. The test for 0 ticks keeps the
    // result 0 even when a rate of 0 has made the factor infinite.
    if (scale < EAaSysTimeScale_Nanoseconds || scale > EAaSysTimeScale_Seconds || ticks == 0)
        return ticks;
    return truncated<T>(double(ticks) * factors[scale].load(std::memory_order_relaxed));
}

template <class T>
T since(T* last, T now, EAaSysTimeScale scale)
{
    // Unsigned subtraction survives one wrap of the counter: from 0xFFFFFFF0 to 0x10 it gives
    // 0x20. Further wraps are lost. The fraction that scaling cuts off is not carried into the
    // next call.
    const T elapsed = now - *last;
    *last = now;
    return scaled(elapsed, scale);
}

} // namespace

u64 AaTicks64Get(void)
{
    return AaCpuTimeBaseGet();
}
u32 AaTicksGet(void)
{
    // The low 32 bits wrap after about 4.3 seconds at 1 GHz.
    return u32(AaTicks64Get());
}

u32 AaTickResolutionGet(void)
{
    if (!aaSysTimeShared.resolution) {
        print.dbg("%s(): g_timerResolution pointer not initialized!", __func__);
        return 0;
    }
    const u32 rate = aaSysTimeShared.resolution->load(std::memory_order_relaxed);
    if (rate == 0)
        print.dbg("%s(): No timer resolution set yet", __func__);
    return rate;
}

u32 AaSysTimeScaleToLogicalTime(u32 ticks, u32 scale)
{
    return scaled(ticks, scale);
}
u64 AaSysTime64ScaleToLogicalTime(u64 ticks, u32 scale)
{
    return scaled(ticks, scale);
}

u32 AaSysTimeSinceGet(u32* lastTicks, u32 scale)
{
    return lastTicks ? since(lastTicks, AaTicksGet(), scale) : 0;
}

u64 AaSysTime64SinceGet(u64* lastTicks, u32 scale)
{
    return lastTicks ? since(lastTicks, AaTicks64Get(), scale) : 0;
}

// The end time multiplies before it divides, to keep precision; the product stays below 4.3e18 and
// fits 64 bits for the largest value. 60000 microseconds give 60000 * 1000000000 / 1000000 =
// 60000000 nanoseconds.
EAaSysTimeRetVal AaSysTimeSleep(u32 value, u32 scale)
{
    u32 unitsPerSecond;
    switch (scale) {
    case EAaSysTimeScale_Ticks:
        unitsPerSecond = AaTickResolutionGet();
        // A rate of 0 must not reach the division below.
        if (unitsPerSecond == 0) {
            print.wrn("%s: AaTickResolutionGet failed", __func__);
            return EAaSysTimeRetVal_Error;
        }
        break;
    case EAaSysTimeScale_Nanoseconds:
        unitsPerSecond = aaSecond;
        break;
    case EAaSysTimeScale_Microseconds:
        unitsPerSecond = 1000000;
        break;
    case EAaSysTimeScale_Milliseconds:
        unitsPerSecond = 1000;
        break;
    case EAaSysTimeScale_Seconds:
        unitsPerSecond = 1;
        break;
    default:
        print.wrn("%s: Unsupported scale %i", __func__, i32(scale));
        return EAaSysTimeRetVal_InvalidParameter;
    }
    // Sleep until an absolute time, so that signals neither shorten nor extend the sleep.
    const timespec end = aaTimespec(aaNow() + u64(value) * aaSecond / unitsPerSecond);
    int result;
    // clock_nanosleep returns the error number instead of setting errno.
    while ((result = clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr)) == EINTR)
        ;
    return result == 0 ? EAaSysTimeRetVal_NoError : EAaSysTimeRetVal_Error;
}

void aaSysTimeSetResolution(const char* name, const void* value, u32 length)
{
    constexpr auto* function = "setResolution";
    // The name is not compared with anything, so the caller must pass the right property. Of a
    // longer value, the first four bytes count.
    if (!name || !value || length < sizeof(u32)) {
        print.wrn("%s: Invalid parameter detected (one of the following name=%p value=%p length=%d)",
                  function, static_cast<const void*>(name), value, length);
        return;
    }
    if (!aaSysTimeShared.resolution) {
        print.inf("%s: g_timerResolution pointer not initialized", function);
        return;
    }
    u32 rate;
    // Copied bytewise, because the value need not be aligned for a u32.
    __builtin_memcpy(&rate, value, sizeof rate);
    aaSysTimeShared.resolution->store(rate, std::memory_order_relaxed);
    print.inf("%s: new resolution is %u", function, rate);
    if (aaSysTimeShared.sync)
        aaSysTimeShared.sync->bcnScaleFactor = AaSysTimeCalculateBcnScaleFactor();

    double factor[5] = {};
    // At 1 GHz the factors are 1, 0.001, 0.000001 and 0.000000001. Entry 0 stays unused, because
    // scaled() returns ticks before it reads a factor. A scaling call reads one factor, so storing
    // them one by one cannot mix old and new rates within a call.
    for (u32 scale = 1, unit = aaSecond; scale < 5; ++scale, unit /= 1000) {
        factor[scale] = double(unit) / double(rate);
        factors[scale].store(factor[scale], std::memory_order_relaxed);
    }
    print.inf("%s: New scale factors: Nano: %f, Micro: %f, Milli: %f, Sec: %f", function, factor[1],
              factor[2], factor[3], factor[4]);
}
