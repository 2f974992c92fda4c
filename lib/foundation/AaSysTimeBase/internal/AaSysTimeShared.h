// The time service's data shared by all processes of the node. The CE creates it and every process maps it at
// its start; until then the pointers are NULL. All values are in host order.
#pragma once
#include "AaReport.h"
#include "AaSem.h"
#include "AaSysTime.h"
#include <atomic>
#include <cstddef>

// Updated by the frame tasks. Read without a lock.
struct SAaSysTimeSyncBlock {
    std::atomic<u64> refBcn;   // BCN of the last frame start; 0 if there is no reference
    std::atomic<u32> refTicks; // AaTicksGet at that moment
    u32 unused12;
    std::atomic<u64> refTicks64;
    u64 reserved24;
    std::atomic<u32> masterFrameIrqReceived;
    std::atomic<u32> nodeSynchronised;
    std::atomic<u32> utcFromOsClock; // 0 if utcAtRef comes from a master
    std::atomic<u32> secondsCounterEnabled;
    u64 reserved48;
    std::atomic<u64> secondsCounter;
    std::atomic<u64> microsecondsCounter;
    u8 unused72[28];
    SAaTime utcAtRef; // UTC at the start of the frame refBcn
    std::atomic<u32> bcnScaleFactor;
    u32 unused132;
    std::atomic<u64> cdmaTimeOffset;
    std::atomic<u32> cdmaTimeInvalid;
    u8 unused148[32];
    std::atomic<u32> cdmaSyncMode;
    std::atomic<u32> ppsTimingOffset;
    u8 unused188[44];
};
static_assert(offsetof(SAaSysTimeSyncBlock, refTicks64) == 16);
static_assert(offsetof(SAaSysTimeSyncBlock, utcFromOsClock) == 40);
static_assert(offsetof(SAaSysTimeSyncBlock, secondsCounter) == 56);
static_assert(offsetof(SAaSysTimeSyncBlock, utcAtRef) == 100);
static_assert(offsetof(SAaSysTimeSyncBlock, bcnScaleFactor) == 128);
static_assert(offsetof(SAaSysTimeSyncBlock, cdmaTimeOffset) == 136);
static_assert(offsetof(SAaSysTimeSyncBlock, cdmaSyncMode) == 180);
static_assert(sizeof(SAaSysTimeSyncBlock) == 232);

enum class AaDstState : u32 { Waiting = 0, Imminent = 1, Unsupervised = 2 };

struct SAaSysTimeZoneBlock {
    SAaTime nextDstChange; // the last second before the change, in UTC
    std::atomic<u32> isDstActive;
    AaDstState dstState;
    u32 dstTimerId; // valid only in the process that set it
    std::atomic<i16> offsetMinutes;
    char zoneName[100];
    std::atomic<u16> isDetached; // offsetMinutes differs from /etc/localtime, which could not be set
    std::atomic<u32> setCounter;
};
static_assert(offsetof(SAaSysTimeZoneBlock, dstTimerId) == 36);
static_assert(offsetof(SAaSysTimeZoneBlock, offsetMinutes) == 40);
static_assert(offsetof(SAaSysTimeZoneBlock, zoneName) == 42);
static_assert(offsetof(SAaSysTimeZoneBlock, setCounter) == 144);
static_assert(sizeof(SAaSysTimeZoneBlock) == 148);

constexpr i64 aaGpsEpoch = 315964800; // 1980-01-06 in Unix seconds

using AaSysTimeSharedWord = std::atomic<u32>;

struct AaSysTimeShared {
    SAaSysTimeSyncBlock* sync = nullptr;
    SAaSysTimeZoneBlock* zone = nullptr;
    AaSysTimeSharedWord* resolution = nullptr;   // ticks per second
    AaSysTimeSharedWord* gpsInUse = nullptr;     // set by applications, read by the network time service
    AaSysTimeSharedWord* refValuesSet = nullptr; // see AaSysTimeBTSRtcRefValuesAreSet
};
extern AaSysTimeShared aaSysTimeShared;

// Posted once when SysCom is online. A thread that waited for it must post it again.
extern SAaSem* aaSysTimeSysComReadySem;
// The CPU core on which the CE started; -1 in other processes.
extern i32 aaSysTimeCpuCore;

// Observer of the tag that holds the tick rate.
void aaSysTimeSetResolution(const char* name, const void* value, u32 length);

// Seconds since 1970. A field beyond its range carries over into the next day, hour ...
i64 aaUnixSeconds(const SAaTime& utc);
