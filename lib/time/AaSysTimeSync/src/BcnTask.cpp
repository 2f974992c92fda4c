// The BCN task of every node. It takes over the master's frame number, UTC, zone and CDMA values.
#include "AaForeignWords.h"
#include "AaPEXO.h"
#include "AaSysComServer.h"
#include "AaSysTimeState.h"
#include "AaSysTimeZone.h"
#include "Frames.h"
#include <bit>
#include <chrono>

using namespace frames;

namespace {

constexpr auto* task = "AaSysTime_bcn_task";
// The position field could hold up to 0xFFFFFF, so isAcceptable tests it against this limit. The
// limit itself still passes.
constexpr u32 lastPosition = 0xBB8000;

// The plain comparisons come first, so that only small numbers reach the calendar types. ok() then
// refuses what they let through: month 0, day 0, and days that the month lacks, such as 30
// February.
bool isValid(const SAaTime& t)
{
    using namespace std::chrono;
    return t.year >= 1970 && t.year <= 9999 && t.month <= 12 && t.day <= 31 &&
           (year(int(t.year)) / month(t.month) / day(t.day)).ok() && t.hour < 24 && t.minute < 60 &&
           t.second < 60;
}

// Frame 0 is refused only when synchronising, because a refBcn of 0 means "no reference" to the
// frame tasks and to catchUp. A poll may carry it, since takeOver then leaves the frame clock
// alone.
bool isAcceptable(const SAaSysTimeSyncNodeReq& request)
{
    const u64 bcn = bcnOf(request.bcn);
    if ((bcn & positionMask) > lastPosition)
        bcnPrint.err("%s: Invalid tick value 0x%llx in request message BCN (max 0x%x)", task,
                     Long(bcn & positionMask), lastPosition);
    else if (frameOf(bcn) == 0 && request.syncBcn == synchronise)
        bcnPrint.err("%s: Invalid frame value 0 in request message BCN (0 not accepted when synchronizing)",
                     task);
    else if (request.syncBcn > synchronise)
        bcnPrint.err("%s(): Invalid parameter syncBcn = %d", task, request.syncBcn);
    else
        return true;
    return false;
}

// frame is the number of the frame that has just begun.
void setFrameClock(Block& block, u64 frame)
{
    bcnPrint.dbg("%s(): synchronizing BCN to frame 0x%llx", task, Long(frame));
    if (!hasFrameTask(block)) // the time of its last frame does not belong to the new reference
        block.refTicks64 = 0;
    // Only the frame number is replaced; the position bits of the old reference stay.
    block.refBcn = frame << positionBits | (block.refBcn & positionMask);
    // AaPEXO_sfn_set gets the number of the coming frame, while AaPEXO_bcn_clk_sfn_set below gets
    // the one that has just begun. For frame 4095 the coming SFN is 4096 % 4096 = 0.
    const u32 next = u32((frame + 1) % sfnCount);
    if (const EAaPEXORet error = AaPEXO_sfn_set(next))
        bcnPrint.wrn("%s(): AaPEXO_sfn_set return error ret=%d sfnToSet=%d", task, error, next);
    AaPEXO_bcn_setBcnN1counterAtNextFrame(frame + 1);
    const EAaPEXORet result = AaPEXO_bcn_clk_sfn_set(frame);
    if (result == EAaPEXORet_NotSupported)
        bcnPrint.err("%s: AaPEXO_bcn_clk_sfn_set() is not supported on this target: %d!", task, result);
    else if (result != EAaPEXORet_Ok)
        bcnPrint.err("%s: AaPEXO_bcn_clk_sfn_set() returned an error: %d!", task, result);
    bcnPrint.dbg("%s(): AaPEXO_bcn_clk_sfn_set(): 0x%x", task, u32(frame));
}

// wanted has been sign-extended from the low 16 bits of the request, so 0xFFC4 arrives as -60. The
// comparison spares the slow change of zone when nothing differs, which is the usual case for
// repeated polls.
void followZone(i32 wanted)
{
    const i32 own = AaSysTimeTimezoneGetOffset();
    bcnPrint.dbg("%s(): Current zone from AaSysTimeTimezoneGetOffset(): %d; Zone from reqMsg->utcZone: %d",
                 task, own, wanted);
    if (own == wanted)
        return bcnPrint.dbg("%s(): Same time zone, synchronization not needed.", task);
    bcnPrint.dbg("%s(): Time zone not the same, synchronization needed.", task);
    if (AaSysTimeTimezoneSetByOffset(wanted) == EAaSysTimeRetVal_NoError)
        bcnPrint.dbg("%s(): Time zone synchronized.", task);
}

// Sets the values at the next frame start. Returns false if the frame task ran meanwhile, on a busy machine:
// it may have used half of the new values, so everything must be set again.
bool takeOver(Block& block, const SAaSysTimeSyncNodeReq& request, EAaSysTimeSyncStatus& result)
{
    u32 sfn = 0;
    // Without a frame interrupt a further attempt would be of no use. So this returns true, which
    // ends the loop in apply with the failure.
    if (AaPEXO_sfn_waitForNext(&sfn) != EAaPEXORet_Ok) {
        bcnPrint.err("%s(): Frame interrupt not received!", task);
        result = EAaSysTimeSyncStatus_Failure;
        return true;
    }
    // Lets the frame task finish its work for this frame, so that it doesn't overwrite the values
    // set below.
    catchUp(block, sfn, task);
    // Taken after catchUp, so it marks the frame task's run for the present frame. If it has
    // changed by the end, isFrameOf reports that the task came in between.
    const u64 lastFrame = block.refTicks64;
    // A poll leaves the frame clock as it is but still takes over the UTC and the CDMA values
    // below.
    if (request.syncBcn == synchronise)
        setFrameClock(block, frameOf(bcnOf(request.bcn)));
    // Set by polls too. From now on Master::referenceAt counts on from refBcn by means of
    // currentFrame.
    block.nodeSynchronised = 1;
    block.cdmaTimeOffset = request.cdmaTimeOffset;
    block.cdmaTimeInvalid = request.cdmaTimeInvalid;
    block.cdmaSyncMode = request.cdmaSyncMode;
    block.ppsTimingOffset = request.ppsTimingOffset;
    // Copied out of the packed request, so that isValid gets a reference to an ordinary object and
    // not to a packed member.
    const SAaTime utc = request.utc;
    if (isValid(utc)) {
        block.utcAtRef = utc;
        // Cleared so that the master's frame follower advances utcAtRef, and utcOfNextFrame sends
        // it instead of asking for the UTC again.
        block.utcFromOsClock = 0;
        result = EAaSysTimeSyncStatus_Ok;
    } else {
        // The old utcAtRef stays in use, although the frame clock and the CDMA values have been
        // taken over by now. The status also keeps synchroniseNode from changing the zone.
        bcnPrint.err("%s(): Given UTC is INVALID!", task);
        result = EAaSysTimeSyncStatus_NoTime;
    }
    return isFrameOf(block, lastFrame);
}

EAaSysTimeSyncStatus apply(Block& block, const SAaSysTimeSyncNodeReq& request)
{
    bcnPrint.dbg("%s(): msg params: syncBcn %s, trId %d high 0x%x low 0x%x utcZone %d", task,
                 request.syncBcn == synchronise ? "TRUE" : "FALSE", request.trId, request.bcn.high,
                 request.bcn.low, i16(request.utcZone));
    if (!isAcceptable(request))
        return EAaSysTimeSyncStatus_Failure;
    auto result = EAaSysTimeSyncStatus_Failure;
    // Each attempt waits for a frame start. At 10 ms a frame, 20 attempts last about 200 ms, which
    // fits into the 500 ms that the master waits for the answer. If all are disturbed, the result
    // of the last one stands.
    for (int attempts = 20; attempts && !takeOver(block, request, result); --attempts) {
    }
    return result;
}

void synchroniseNode(const AaMessage& message)
{
    // Remembered for the whole exchange, because the answer has to be turned in the same way
    // before it is sent.
    const bool isForeign = aaIsForeignNumber(message, message.as<SAaSysTimeSyncNodeReq>().utc.year);
    if (isForeign)
        aaTurnWords(message);
    auto request = message.as<SAaSysTimeSyncNodeReq>();
    // Turning single words leaves the two halves of this 64-bit value in the wrong order. Rotating
    // by 32 bits swaps them: 0x0000000500000001 becomes 0x0000000100000005. The BCN needs no such
    // step, since it travels as separate high and low words.
    if (isForeign)
        request.cdmaTimeOffset = std::rotl(request.cdmaTimeOffset, 32);
    // The BCN is read before apply can change the frame clock. The transaction number is returned
    // because the master uses it to tell this answer from late ones.
    SAaSysTimeSyncNodeResp reply = {.bcnAtRequest = wordsOf(AaSysTimeBcnGetFromSw()), .trId = request.trId};
    bcnPrint.dbg("%s(): Received SYNC_NODE_REQ_MSG, local bcn: 0x%llx", task,
                 Long(bcnOf(reply.bcnAtRequest)));
    if (Block* block = aaSysTimeShared.sync) {
        // A request that is too short is answered with a failure and leaves the block untouched.
        reply.status =
            message.size() < sizeof request ? EAaSysTimeSyncStatus_Failure : apply(*block, request);
        if ((reply.appStatus = appStatus()))
            bcnPrint.wrn("%s(): AaPro supervision status not ok!", task);
    } else {
        bcnPrint.err("%s(): AaSysTime not initialized!", task);
        reply.status = EAaSysTimeSyncStatus_NoTime;
        reply.appStatus = 1;
    }
    reply.tickRate = AaTickResolutionGet();
    // Read after apply, because the master compares this frame number with its own current one.
    reply.bcnAtReply = wordsOf(AaSysTimeBcnGetFromSw());
    bcnPrint.dbg("%s(): end bcn: 0x%llx", task, Long(bcnOf(reply.bcnAtReply)));
    AaMessage answer = message.replyWith(SYNC_NODE_RESP_MSG, reply);
    if (isForeign)
        aaTurnWords(answer);
    answer.send();
    // Set the zone last: the zone compiler needs longer than a frame, and the master compares frames.
    if (reply.status == EAaSysTimeSyncStatus_Ok)
        followZone(i16(request.utcZone));
    // Runs whatever the status was, and after the answer, so that it can't delay the master.
    AaSysTimeOsTimeSyncImp();
}

// Waits for a frame start, so that the UTC belongs to that moment. If no frame comes, the answer
// still goes out with all fields zero, and the asker isn't left waiting.
void tellUtc(const AaMessage& message)
{
    SAaTimeOptimized utc = {};
    if (u32 sfn; AaPEXO_sfn_waitForNext(&sfn) == EAaPEXORet_Ok)
        AaUtcTimeGetWithMicroseconds(&utc);
    else
        bcnPrint.inf("%s(): AaPEXO_sfn_waitForNext() returned error", task);
    message.replyWith(AASYSTIME_SLAVE_UTC_GET_RESP_MSG, utc).send();
}

} // namespace

// Failing to register ends the task, since no request could reach it. Failing to get the real-time
// priority is only logged, and the task goes on with its old one.
u32 AaSysTime_bcn_task(void*)
{
    aaSysTimeWaitForSysCom();
    u16 cpid = AASYSTIME_BCN_CPID;
    if (u32 created = 0; !AaSysComComunicationInit(&cpid, &created)) {
        print.err("Failed to register to SysCom.");
        return EAaSysTimeRetVal_Error;
    }
    bcnPrint.inf("AaSysTime_bcn_task started (Cpid 0x%x).", cpid);
    if (const int error = becomeRealTime())
        bcnPrint.err("AaSysTimeBtsSync: pthread_setschedparam failed with error code %d", error);
    AaServer server(bcnPrint, task,
                    {{SYNC_NODE_REQ_MSG, 0, synchroniseNode}, {AASYSTIME_SLAVE_UTC_GET_REQ_MSG, 0, tellUtc}});
    server.onUnknown = [](AaMessage& message) {
        bcnPrint.wrn("AaSysTimeBtsSync: Received unknown message id 0x%x", message.id());
    };
    server.run();
    return EAaSysTimeRetVal_NoError;
}
