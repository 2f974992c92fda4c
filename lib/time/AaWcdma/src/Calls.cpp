/*
 * Checks the arguments of the service's calls and hands timers over to the timer EU. Creating a
 * timer reads the current frame, takes a record from the table and sends the record's address to
 * the EU, which runs the timer from then on; deletion only marks the record. The frame time comes
 * straight from the driver. Startup and shutdown share one mutex, while the frame and timer calls
 * just test whether the EU has an address.
 */
#include "AaClock.h"
#include "AaFormat.h"
#include "AaMessage.h"
#include "AaReport.h"
#include "TimerEu.h"
#include "pexo.h"

using namespace wcdma;

namespace {

constexpr u32 slotsPerFrame = 15, chipsPerSlot = 2560;
// Five subframes of 2 ms fill the 10 ms of a frame, so the last one has number 4.
constexpr u64 subframeNs = 2 * aaMillisecond, lastSubframe = 4;

std::mutex startAndStop;

bool isRunning(const char* function)
{
    if (euAddress())
        return true;
    print.err("%s(): Service was not started up on EE level, you can't use this function.", function);
    return false;
}

u32 invalid(const char* text, const char* function)
{
    print.err("%s(): %s", function, text);
    return EAaWcdmaTimeRet_InvalidParameter;
}

u32 create(u32* timerId, const Order& order, bool isDueNow, const char* function)
{
    *timerId = 0;
    // The message is created before the record is taken, so that a failure here leaves no record
    // in use that nobody would start.
    AaMessage start = AaMessage::create(AAWCDMATIME_TIMER_START_IND_MSG, sizeof(StartInd), euAddress());
    Timer* timer = start ? table().add(order) : nullptr;
    if (!timer) {
        if (start)
            aaReport(
                aaCodeWcdmaTimerPool,
                aaFormat(
                    "AaWcdmaTime: timer pool exhausted,  no free timer Ids available. The limit of active "
                    "WcdmaTime is set to %u",
                    mostTimers)
                    .c_str());
        print.err("Error5!");
        return EAaWcdmaTimeRet_Error;
    }
    *timerId = timer->id;
    // Read the record only before the send. Afterwards it belongs to the EU, which may expire and
    // release it at once.
    print.dbg("%s(): New id created %d for timer %p", function, timer->id, timer);
    aaStore(start.payload(), StartInd{uintptr_t(timer), isDueNow});
    start.send(AASYSCOM_ADDRESS_ANY);
    print.inf("%s(): Sending Message!", function);
    return EAaWcdmaTimeRet_Ok;
}

} // namespace

u32 AaWcdmaTimeCeStartup(void)
{
    return EAaWcdmaTimeRet_Ok;
}

u32 AaWcdmaTimeEeStartup(void)
{
    // Without the lock, two threads could both find no address and start an EU each.
    const AaMutexLock lock(startAndStop);
    if (euAddress()) {
        print.inf("%s(): Service is already running.", __func__);
    } else if (!startEu()) {
        print.err("%s(): WcdmaTimer process creation failed.", __func__);
        return EAaWcdmaTimeRet_Error;
    }
    return EAaWcdmaTimeRet_Ok;
}

u32 AaWcdmaTimeEeShutdown(void)
{
    // The lock is held until the EU has ended, so that a startup can't clear the table while the
    // EU still uses it.
    const AaMutexLock lock(startAndStop);
    if (!euAddress()) {
        print.wrn("%s(): Service was not started up on EE level, you can't shut it down.", __func__);
        return EAaWcdmaTimeRet_NotStarted;
    }
    print.inf("%s(): Sending termination message to AaWcdmaTimeEeTimer process.", __func__);
    if (!stopEu()) {
        print.err("%s(): EE Shutdown procedure failed", __func__);
        return EAaWcdmaTimeRet_Error;
    }
    print.inf("%s(): EE Shutdown procedure finished correctly.", __func__);
    return EAaWcdmaTimeRet_Ok;
}

u32 AaWcdmaTimeIsEeActive(void)
{
    return euAddress() != 0;
}

u32 AaWcdmaTimeGet(u32* frame, u32* subframe)
{
    if (!isRunning(__func__))
        return EAaWcdmaTimeRet_NotStarted;
    if (!frame && !subframe)
        return invalid("framePtr and subframePtr  are NULL!", __func__);
    u32 sfn = 0;
    timespec start = {};
    const i32 error = pexo_sfn_get(&sfn, &start);
    if (error)
        print.err("%s(): pexo_sfn_get returned error %d", __func__, error);
    const u32 number = error ? 0 : sfn % frameCount;
    // Whole 2 ms steps since the frame began: 7 ms give subframe 3. If the next frame has begun
    // since the driver was read, 11 ms would give 5, so the result is capped at 4. After an error,
    // both numbers are stored as 0.
    const u32 part = error ? 0 : u32(std::min((aaNow() - aaNanoseconds(start)) / subframeNs, lastSubframe));
    if (frame)
        *frame = number;
    if (subframe)
        *subframe = part;
    print.dbg("%s(): Current frame: %d, subframe: %d.", __func__, number, part);
    return error ? EAaWcdmaTimeRet_Error : EAaWcdmaTimeRet_Ok;
}

u32 AaWcdmaTimeGetMcu(u32* frame, u32* subframe, u32* slot, u32* basicTimeUnit)
{
    if (slot || basicTimeUnit)
        print.wrn("%s(): QOX MCU does not support slots and basic Time Units.", __func__);
    return AaWcdmaTimeGet(frame, subframe);
}

u32 AaWcdmaBtsTimeTimermCreate(u32* timerId, TAaSysComSicad receiver, u32 syncTo, u32 frame, u32 slot,
                               u32 chip, u32 periodFrames, u32 periodSlots, u32 periodChips)
{
    if (!isRunning(__func__))
        return EAaWcdmaTimeRet_NotStarted;
    print.inf("%s(): Creating WcdmaBtsTimer", __func__);
    if (syncTo > EAaWcdmaSyncTo_NextFrame)
        return invalid("Timer latencies shorter than one WCDMA frame not supported! (invalid SyncTo value)",
                       __func__);
    // Frame, slot and chip matter only for a given frame; the other modes ignore them.
    if (syncTo == EAaWcdmaSyncTo_GivenFrame && ((frame == 0 && (slot || chip)) || frame >= frameCount ||
                                                slot >= slotsPerFrame || chip >= chipsPerSlot))
        return invalid("Invalid params detected.", __func__);
    // A period of 4096 frames is valid: the timer then expires at the same frame number in each
    // round.
    if (periodFrames > frameCount || (periodFrames == 0 && (periodSlots || periodChips)) ||
        periodSlots > slotsPerFrame || periodChips > chipsPerSlot)
        return invalid("invalid periodic parameters detected.", __func__);
    if (!timerId)
        return invalid("NULL pointer detected (timerId)", __func__);
    if (!receiver)
        return invalid("Invalid parameters detected", __func__);

    u32 sfn = 0;
    if (pexo_sfn_get(&sfn, nullptr) != 0) {
        print.err("%s(): pexo_sfn_get returned error", __func__);
        return EAaWcdmaTimeRet_Error;
    }
    // The current frame is stored in the order, so that the EU can tell which expiries have passed
    // when the start message arrives. After frame 4095 the next one is 0.
    const u32 now = sfn % frameCount, next = (now + 1) % frameCount;
    const u32 first = syncTo == EAaWcdmaSyncTo_GivenFrame  ? frame
                      : syncTo == EAaWcdmaSyncTo_NextFrame ? next
                                                           : 0;
    return create(timerId, {receiver, now, first, periodFrames}, first == now || first == next, __func__);
}

u32 AaWcdmaTimerDelete(u32 timerId)
{
    return isRunning(__func__) ? table().markDeleted(timerId) : u32(EAaWcdmaTimeRet_NotStarted);
}
