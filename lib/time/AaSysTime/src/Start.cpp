// Start and stop of the time service in the CE and in each process.
#include "AaConfigTag.h"
#include "AaSharedObject.h"
#include "AaStartupMode.h"
#include "AaSysTimeCdma.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include "AaSysTimeState.h"
#include "AaSysTimer.h"
#include "AaTagNames.h"
#include "Timer/TimerThreads.h"
#include <cstring>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

SAaSem* aaSysTimeSysComReadySem = nullptr;
i32 aaSysTimeCpuCore = -1;

namespace {

constexpr auto* syncName = "AASYSTIME_BTS_TIME_SYNC_BCN";
constexpr auto* resolutionName = "AASYSTIME_RESOLUTION";
constexpr auto* gpsInUseName = "AASYSTIME_GPS_IN_USE";
constexpr auto* zoneName = "AASYSTIME_TIMEZONE_INFO";
constexpr auto* refValuesName = "AASYSTIME_BTS_REF_VAL_SET";

template <class Block>
bool createBlock(Block*& block, const char* name)
{
    if (!aaCreateSharedObject(name, sizeof(Block))) {
        print.err("%s: failed, shared memory not created (%s)", "AaSysTimeCeStartup", name);
        return false;
    }
    if (!aaMapSharedObject(block, name)) {
        print.err("%s: Shared memory mapping FAILED for %s", "AaSysTimeCeStartup", name);
        return false;
    }
    return true;
}

void sysComOnline(const char* name, const void* value, u32 length)
{
    constexpr auto* function = "AaSysTimeConfigListener";
    if (!name || strcmp(name, aaTagSysComOnline) != 0)
        return;
    u32 online = 0;
    if (length != sizeof online) {
        print.wrn("%s tag length %d is not the expected %d (sizeof(u32))", function, length,
                  u32(sizeof online));
        return;
    }
    memcpy(&online, value, sizeof online);
    if (online != 0)
        AaSemPost(aaSysTimeSysComReadySem);
    else
        print.wrn("%s tag value should not be %d", function, online);
}

void awaitSysCom()
{
    if (aaSysTimeSysComReadySem)
        return;
    AaSemCreateC(&aaSysTimeSysComReadySem, 0);
    AaConfigTagRegister(aaTagSysComOnline, sysComOnline);
}

// Does nothing in an application with its own TZ, which may differ from the node's zone.
void storeOwnOffset(SAaSysTimeZoneBlock& zone)
{
    constexpr auto* function = "AaSysTimeEeStartup";
    if (AaStartupGetStartupMode() == EAaStartupMode_Ee && (zone.isDetached || getenv("TZ")))
        return;
    const time_t now = time(nullptr);
    tm local = {};
    localtime_r(&now, &local);
    const i32 before = zone.offsetMinutes, offset = i32(local.tm_gmtoff / 60);
    print.dbg("%s Initializing timezone old: UTC+%i:%02i\n", function, before / 60, before % 60);
    zone.offsetMinutes = i16(offset);
    print.dbg("%s: Initializing timezone new: UTC+%i:%02i\n", function, offset / 60, offset % 60);
}

// Every running timer uses one of the signals that may be pending.
void raisePendingSignalLimit()
{
    constexpr rlim_t soft = 5000, hard = 5500;
    rlimit limit;
    if (getrlimit(RLIMIT_SIGPENDING, &limit) != 0 || limit.rlim_cur >= soft)
        return;
    limit.rlim_cur = soft;
    limit.rlim_max = std::max(limit.rlim_max, hard);
    setrlimit(RLIMIT_SIGPENDING, &limit);
}

} // namespace

void aaSysTimeWaitForSysCom()
{
    if (!aaSysTimeSysComReadySem)
        return;
    AaSemWait(aaSysTimeSysComReadySem);
    AaSemPost(aaSysTimeSysComReadySem);
    static std::atomic_flag unregistered;
    if (!unregistered.test_and_set())
        AaConfigTagUnregister(aaTagSysComOnline, sysComOnline);
}

u32 AaSysTimeCeStartup(void)
{
    raisePendingSignalLimit();
    aaSysTimeCpuCore = sched_getcpu();
    awaitSysCom();
    if (!AaStartupRatModeEnabled() && AaCdmaTimeFileCreate() != 0)
        return 1;

    AaSysTimeShared& shared = aaSysTimeShared;
    if (!createBlock(shared.sync, syncName) || !createBlock(shared.resolution, resolutionName) ||
        !createBlock(shared.gpsInUse, gpsInUseName) || !createBlock(shared.zone, zoneName) ||
        !createBlock(shared.refValuesSet, refValuesName))
        return 1;
    // The blocks are new, so everything else is 0.
    shared.sync->utcFromOsClock = 1;
    shared.sync->cdmaTimeInvalid = 1;
    shared.sync->bcnScaleFactor = 0x100000;
    shared.zone->dstState = AaDstState::Unsupervised;
    return 0;
}

u32 AaSysTimeEeStartup(void)
{
    awaitSysCom();
    tzset();
    aaTimerThreadsStart();

    AaSysTimeShared& shared = aaSysTimeShared;
    if (!aaMapSharedObject(shared.sync, syncName)) {
        print.err("%s: Shared memory mapping FAILED for %s", __func__, syncName);
        return 1;
    }
    if (!aaMapSharedObject(shared.zone, zoneName)) {
        print.err("%s: Shared memory mapping FAILED for %s", __func__, zoneName);
        return 1;
    }
    storeOwnOffset(*shared.zone);
    if (!aaMapSharedObject(shared.resolution, resolutionName))
        print.err("%s: Timer resolution Shared memory mapping FAILED!", __func__);
    AaConfigTagRegister(aaTagTimeResolution, aaSysTimeSetResolution);
    aaMapSharedObject(shared.gpsInUse, gpsInUseName);
    if (!aaMapSharedObject(shared.refValuesSet, refValuesName)) {
        print.err("%s: Shared memory mapping FAILED for %s", __func__, refValuesName);
        return 1;
    }
    return 0;
}

u32 AaSysTimeEeShutdown(void)
{
    print.inf("%s: notify AaSysTime threads of shutdown", __func__);
    aaTimerThreadsStop();
    if (AaCdmaTimeFileUnmap() != 0)
        return 1;
    print.wrn("%s: AaSysTime shutdown done", __func__);
    return 0;
}
