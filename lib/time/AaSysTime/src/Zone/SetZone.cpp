// Sets the zone and follows its daylight-saving changes. A timer wakes the service a minute before a change,
// and at least every ten minutes, because the clock may be set meanwhile. In the last minute, local time is
// checked ten times a second until it shows the change.
//
// Each timer carries the block's set counter, so a newer set in any process makes it invalid. The daemon also
// checks every 10 s, because the process that set the zone may have ended, or the clock may have been set.
// The tag is set without the mutex, because its observers may set a zone.
#include "AaConfigTag.h"
#include "AaFormat.h"
#include "AaGuards.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include "AaSysTimeState.h"
#include "AaSysTimeZone.h"
#include "AaSysTimer.h"
#include "AaWire.h"
#include "ZoneFiles.h"

namespace {

constexpr char dstTag[] = "qox.service.aasystime.isdstactive";
constexpr i32 westmost = -12 * 60, eastmost = 14 * 60;
constexpr u32 timerPriority = 2;
constexpr u32 pollUs = 100000;
constexpr i64 pollSeconds = 60, longestWait = 600;
constexpr u32 daemonPeriodSeconds = 10;
constexpr auto* callbackName = "AaSysTime_timezoneDstCb";

using Block = SAaSysTimeZoneBlock;

std::mutex AaSysTimeTimezoneMutex;
TAaSysTimerId ownTimer; // the id in the block may belong to another process

struct Now {
    Now() { localtime_r(&seconds, &local); }
    i16 offset() const { return i16(local.tm_gmtoff / 60); }
    u32 isDst() const { return local.tm_isdst > 0; }

    time_t seconds = time_t(AaSysTimeGetOsTimeInMicroseconds() / 1000000);
    tm local = {};
};

Block* zoneBlock(const char* function)
{
    if (!aaSysTimeShared.zone)
        print.inf("%s: Shared memory not initialized", function);
    return aaSysTimeShared.zone;
}

void setEnvironment(const std::string& zone)
{
    setenv("TZ", zone.c_str(), 1);
    tzset();
}

void publishDst(const Block& block)
{
    u32 published;
    do
        AaConfigTagSetU16(dstTag, u16(published = block.isDstActive));
    while (published != block.isDstActive);
}

u32 AaSysTime_timezoneDstCb(void* setCounterAtArming);

// create determines the unit of latency.
bool arm(Block& block, AaDstState state, u32 latency, const char* function,
         decltype(AaSysTimercCreate)* create = AaSysTimercCreate)
{
    u32 counter = block.setCounter;
    const bool armed = create(&ownTimer, latency, 0, timerPriority, AaSysTime_timezoneDstCb, &counter,
                              sizeof counter) == EAaSysTimeRetVal_NoError;
    block.dstTimerId = ownTimer;
    block.dstState = armed ? state : AaDstState::Unsupervised;
    if (!armed)
        print.err("%s: Failed to create timer", function);
    return armed;
}

void awaitChange(Block& block)
{
    const i64 left = aaUnixSeconds(block.nextDstChange) - Now().seconds;
    arm(block, AaDstState::Imminent, u32(std::clamp(left - pollSeconds, i64(0), longestWait)), callbackName,
        AaSysTimercCreateLong);
}

// Returns true after the change.
bool pollChange(Block& block)
{
    const Now now;
    const i64 left = aaUnixSeconds(block.nextDstChange) - now.seconds;
    if (now.isDst() != block.isDstActive || left < -pollSeconds) { // second case: the clock was set
        block.offsetMinutes = now.offset();
        block.isDstActive = now.isDst();
        block.dstState = AaDstState::Waiting;
        return true;
    }
    if (left < -1) {
        block.dstState = AaDstState::Unsupervised;
        print.wrn("%s: DST change didn't happen.", callbackName);
    } else if (left > pollSeconds) {
        awaitChange(block);
    } else {
        arm(block, AaDstState::Imminent, pollUs, callbackName);
    }
    return false;
}

void findNextChange(Block& block)
{
    const std::string name(block.zoneName, aaTextLength(block.zoneName, sizeof block.zoneName));
    const auto changes = zone::listChanges(name.c_str(), "AaSysTime_updateDstChangeTime");
    if (const auto next = changes ? zone::nextChange(*changes) : std::nullopt) {
        block.nextDstChange = *next;
        arm(block, AaDstState::Waiting, 0, callbackName);
    } else {
        block.dstState = AaDstState::Unsupervised;
        print.wrn("%s: Next DST change time not found.", callbackName);
    }
}

u32 AaSysTime_timezoneDstCb(void* setCounterAtArming)
{
    Block& block = *aaSysTimeShared.zone;
    const u32 counter = aaLoad<u32>(setCounterAtArming);
    {
        const AaMutexLock lock(AaSysTimeTimezoneMutex);
        if (counter != block.setCounter) {
            print.inf("%s: Callback from previous Timezone set call", __func__);
            return 0;
        }
        block.dstTimerId = ownTimer = 0;
        if (block.dstState == AaDstState::Waiting) {
            awaitChange(block);
            return 0;
        }
        if (block.dstState != AaDstState::Imminent || !pollChange(block))
            return 0;
    }
    publishDst(block);
    const AaMutexLock lock(AaSysTimeTimezoneMutex);
    if (counter == block.setCounter)
        findNextChange(block);
    return 0;
}

// Runs in the daemon, whose local time is that of /etc/localtime. If the daemon has a TZ, that determines the
// node's offset until a zone is set.
u32 followLocalTime(void*)
{
    Block& block = *aaSysTimeShared.zone;
    const AaMutexLock lock(AaSysTimeTimezoneMutex);
    if (block.isDetached || (block.setCounter && getenv("TZ")))
        return 0;
    tzset();
    block.offsetMinutes = Now().offset();
    return 0;
}

void endSupervision(Block& block)
{
    ++block.setCounter;
    if (ownTimer)
        AaSysTimerDelete(ownTimer);
    block.dstTimerId = ownTimer = 0;
    block.dstState = AaDstState::Unsupervised;
}

bool setByOffset(i32 offset)
{
    Block* block;
    bool isLocal;
    {
        const AaMutexLock lock(AaSysTimeTimezoneMutex);
        if (!(block = zoneBlock("AaSysTime_setTimezoneOffsetInShm")))
            return false;
        endSupervision(*block); // otherwise the old zone's next change would replace the offset
        block->isDstActive = 0;
        block->isDetached = 1;
        block->offsetMinutes = i16(offset);
        // TZ counts westwards.
        setEnvironment(
            aaFormat("GMT%c%i:%i", offset > 0 ? '-' : '+', std::abs(offset) / 60, std::abs(offset) % 60));
        isLocal =
            zone::AaSysTime_createTimezoneFile(offset) && zone::AaSysTime_linkTimezoneFile(zone::fixedZone);
        block->isDetached = !isLocal;
    }
    publishDst(*block);
    return isLocal;
}

bool storeName(Block& block, const char* name)
{
    memset(block.zoneName, 0, sizeof block.zoneName);
    if (strlen(name) >= sizeof block.zoneName) {
        print.wrn("%s: Timezone name too long", "AaSysTime_setTimezoneNameInShm");
        return false;
    }
    aaCopyText(block.zoneName, name);
    return true;
}

bool supervise(Block& block, const char* name, u32 isDst)
{
    constexpr auto* function = "AaSysTime_timezoneHasDstChanges";
    const std::string changes = zone::listChanges(name, function).value_or("");
    print.inf(changes.empty() ? "%s: false" : "%s: true", function);
    if (!changes.empty()) {
        const auto next = zone::nextChange(changes);
        if (!next)
            return false;
        block.nextDstChange = *next;
    }
    block.isDstActive = !changes.empty() && isDst;
    endSupervision(block);
    return changes.empty() || arm(block, AaDstState::Waiting, 0, "AaSysTime_setTimezoneByName");
}

bool setByName(const char* name)
{
    Block* block;
    {
        const AaMutexLock lock(AaSysTimeTimezoneMutex);
        setEnvironment(std::string(":") + name);
        if (!zone::AaSysTime_linkTimezoneFile(name) ||
            !(block = zoneBlock("AaSysTime_setTimezoneOffsetInShm")))
            return false;
        const Now now;
        block->isDetached = 0;
        block->offsetMinutes = now.offset();
        if (!storeName(*block, name) || !supervise(*block, name, now.isDst()))
            return false;
    }
    publishDst(*block);
    return true;
}

EAaSysTimeRetVal result(bool isSet, const char* function)
{
    if (!isSet)
        print.wrn("%s: Setting timezone failed", function);
    return isSet ? EAaSysTimeRetVal_NoError : EAaSysTimeRetVal_Error;
}

} // namespace

void aaSysTimeFollowZone()
{
    TAaSysTimerId timer;
    AaSysTimercCreateLong(&timer, daemonPeriodSeconds, daemonPeriodSeconds, timerPriority, followLocalTime,
                          nullptr, 0);
}

EAaSysTimeRetVal AaSysTimeTimezoneSetByOffset(i32 offsetMinutes)
{
    print.inf("%s(%d) called", __func__, offsetMinutes);
    if (offsetMinutes < westmost || offsetMinutes > eastmost) {
        print.wrn("%s: Invalid utcZone %d", __func__, offsetMinutes);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    return result(setByOffset(offsetMinutes), __func__);
}

EAaSysTimeRetVal AaSysTimeTimezoneSetByName(const char* name)
{
    print.inf("%s(%s) called", __func__, name ? name : "(null)");
    if (!name) {
        print.wrn("%s: Invalid utcZone name", __func__);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    return result(zone::isKnown(name) && setByName(name), __func__);
}
