// The master's synchronisation task. It handles one request, and so one node, at a time.
#include "AaClock.h"
#include "AaFormat.h"
#include "AaPEXO.h"
#include "AaSysComAsk.h"
#include "AaSysComServer.h"
#include "AaSysTimeState.h"
#include "AaSysTimeZone.h"
#include "Frames.h"

using namespace frames;

namespace {

constexpr auto* task = "AaSysTimeBtsSync";
// Also bounds how long one silent node can hold up the requests for the others.
constexpr u64 answerPatience = 500 * aaMillisecond;

// A time during an exchange, for the print that explains a mismatch.
struct Moment {
    // The BCN and the ticks are read by the member initialisers, then the local time here. So
    // assigning {} to a Moment stamps it with the present time.
    Moment() { AaLocalTimeGetWithUseconds(&local); }
    std::string time() const
    {
        return aaFormat("%02d:%02d:%02d.%06d, %llu", local.hour, local.minute, local.second,
                        local.microsecond, Long(ticks));
    }

    u64 bcn = AaSysTimeBcnGetFromSw();
    u64 ticks = AaTicks64Get();
    SAaTimeOptimized local = {};
};

// Carries out one request and writes the outcome into the caller's reply, which starts as Ok. It
// holds references, so the block, the request and the reply must outlive it.
class Exchange {
public:
    Exchange(Block& block, const SAaSysTimeSyncReq& request, SAaSysTimeSyncResp& reply)
        : block_(block), request_(request), reply_(reply), node_(u16(request.nodeId))
    {
    }

    void run()
    {
        // The flag is set by the master's frame follower at its first frame without a reference.
        // Before that there is no frame number to send.
        if (block_.masterFrameIrqReceived != 1) {
            bcnPrint.err(
                "%s: Node 0x%x not receiving master frame interrupts. SYSTEM_TIME_SYNC_REQ_MSG ignored.",
                task, AaSysComGetOwnNid());
            return fail(EAaSysTimeSyncStatus_NoTime);
        }
        // An invalid syncBcn is only marked here. For another node it is sent on, and that node's
        // BCN task refuses it.
        bcnPrint.dbg("BtsNodeSync_0x%x: Starting %s for node 0x%x", node_,
                     request_.syncBcn == synchronise ? "synchronization"
                     : request_.syncBcn == poll      ? "keep alive polling"
                                                     : "###",
                     node_);
        if (node_ == AaSysComGetOwnNid())
            pollOwnNode();
        else
            askNode();
    }

private:
    // For exchanges without an answer from the node: its supervision state is unknown, so a
    // problem is reported.
    void fail(u32 status)
    {
        reply_.status = status;
        reply_.appStatus = 1;
    }

    // This node is the source of the time, so no message is sent and only its supervision state is
    // read.
    void pollOwnNode()
    {
        if (request_.syncBcn > synchronise) {
            bcnPrint.err("BtsNodeSync_0x%x: syncBcn parameter %d is invalid", node_, request_.syncBcn);
            reply_.status = EAaSysTimeSyncStatus_Failure;
        }
        reply_.appStatus = appStatus();
        bcnPrint.dbg("BtsNodeSync_0x%x: Polling own node, appStatus = %d", node_, reply_.appStatus);
        AaSysTimeOsTimeSyncImp();
    }

    void askNode()
    {
        const AaAsker asker;
        // Copied before the wait, so that utcOfNextFrame can see whether the frame task has
        // advanced the UTC since.
        const SAaTime utcBefore = block_.utcAtRef;
        ticksBeforeWait_ = AaTicks64Get();
        // The order names the next frame, and the node applies it at the next frame start it sees.
        // Starting right after a frame start leaves almost a whole frame for the message to
        // arrive.
        if (AaPEXO_sfn_waitForNext(&sfn_) != EAaPEXORet_Ok) {
            bcnPrint.err(
                "BtsNodeSync_0x%x: Master frame IRQ not received, can't start synchronization for node 0x%x",
                node_, node_);
            return fail(EAaSysTimeSyncStatus_NoTime);
        }
        // Stamps the frame start; like sent_ below, it serves only the print in judge.
        frameStart_ = {};
        const SAaSysTimeSyncNodeReq order = orderForNextFrame(utcBefore);
        asker.send(AaMessage::with(SYNC_NODE_REQ_MSG, order, AaSysComSicadGet(AASYSTIME_BCN_CPID, node_)));
        sent_ = {};
        bcnPrint.dbg("BtsNodeSync_0x%x: Sent sync node req to node 0x%x with params:", node_, node_);
        bcnPrint.dbg("BtsNodeSync_0x%x: syncBcn = %s, trId %d, bcn 0x%llx", node_,
                     order.syncBcn == synchronise ? "TRUE" : "FALSE", order.trId, Long(bcnOf(order.bcn)));
        if (const auto answer = awaitAnswer(asker))
            return judge(*answer);
        bcnPrint.wrn(
            "BCN supervision: Node 0x%x not responding to BCN supervision! This is not AaSysTime issue, "
            "AaSysTime is just a messenger",
            node_);
        bcnPrint.wrn("BCN supervision: If failing nodes are only DSPs, further investigation should be done "
                     "by DSPTESKA");
        bcnPrint.wrn("BCN supervision: If failing node is also UBX-MCU, further investigation should be done "
                     "by MCU QOX");
        bcnPrint.wrn("BCN supervision: example: UBX-MCUs (0x120D,0x130D,0x140D,0x220D,0x230D,0x240D)");
        fail(EAaSysTimeSyncStatus_NotResponding);
    }

    SAaSysTimeSyncNodeReq orderForNextFrame(const SAaTime& utcBefore)
    {
        // Must come before the block is read: it waits for the frame task, or renews the reference
        // if there is none.
        const u32 lag = catchUp(block_, sfn_, task);
        bcnPrint.dbg("BtsNodeSync_0x%x: SFN before sync starts is 0x%x.", node_, sfn_);
        bcnPrint.dbg("BtsNodeSync_0x%x: BCN before sync starts is 0x%llx.", node_,
                     Long(AaSysTimeBcnGetFromSw()));
        const u64 reference = block_.refBcn;
        // Corrects a reference that isn't at the present frame yet: with reference frame 4099,
        // whose SFN is 3, and sfn_ 4, the frame is 4100, and 4101 is sent. Without a reference the
        // SFN serves as the frame number; adding 1 then keeps it from being 0, which a
        // synchronising node would refuse.
        const u64 frame = reference ? frameOf(reference) + stepsTo(reference, sfn_) : sfn_;
        // The position bits of the BCN are 0, since it names a frame start. A negative zone such
        // as -60 becomes 0xFFFFFFC4, of which the node reads the low 16 bits as signed.
        return {.syncBcn = request_.syncBcn,
                .bcn = wordsOf((frame + 1) << positionBits),
                .utc = utcOfNextFrame(utcBefore, lag),
                .trId = request_.trId,
                .utcZone = u32(AaSysTimeTimezoneGetOffset()),
                .cdmaTimeOffset = block_.cdmaTimeOffset,
                .cdmaTimeInvalid = block_.cdmaTimeInvalid,
                .cdmaSyncMode = block_.cdmaSyncMode,
                .ppsTimingOffset = block_.ppsTimingOffset};
    }

    SAaTime utcOfNextFrame(const SAaTime& before, u32 lag) const
    {
        SAaTime utc = block_.utcAtRef;
        if (block_.utcFromOsClock) {
            // A failure is only logged, and the exchange goes on with what utc holds.
            if (const u32 error = AaUtcTimeGet(&utc))
                bcnPrint.err("BtsNodeSync_0x%x: AaUtcTimeGet() failed (ecode %d).", node_, error);
        } else if (lag && hasDate(utc) && memcmp(&utc, &before, sizeof utc) == 0) {
            // The frame task has not run yet.
            bcnPrint.dbg(lag < sfnCount ? "%s(): Updating utcTime by 10ms..."
                                        : "%s(): Updating utcTime by 10ms ONCE...",
                         task);
            advance(utc, lag);
        }
        // So far utc belongs to the present frame, but the order names the next one: 990 ms
        // becomes 0 ms of the next second.
        advance(utc, 1);
        return utc;
    }

    // Skips late answers to earlier exchanges, which may come to the same address.
    std::optional<SAaSysTimeSyncNodeResp> awaitAnswer(const AaAsker& asker) const
    {
        // The end is fixed at the start, so skipped answers don't prolong the wait. The clock
        // counts nanoseconds and await takes microseconds, hence the division by 1000.
        for (u64 now = aaNow(), end = now + answerPatience; now < end; now = aaNow()) {
            const AaMessage message = asker.await({SYNC_NODE_RESP_MSG}, u32((end - now) / 1000));
            // An empty message means that the time is up. The empty result makes askNode report
            // that the node isn't responding.
            if (!message)
                break;
            const auto answer = message.as<SAaSysTimeSyncNodeResp>();
            if (message.size() >= sizeof answer && answer.trId == request_.trId)
                return answer;
        }
        return {};
    }

    void judge(const SAaSysTimeSyncNodeResp& answer)
    {
        const Moment answered;
        bcnPrint.dbg("BtsNodeSync_0x%x: Sync node resp: reqH 0x%x reqL 0x%x respH 0x%x respL 0x%x ", node_,
                     answer.bcnAtRequest.high, answer.bcnAtRequest.low, answer.bcnAtReply.high,
                     answer.bcnAtReply.low);
        // The node's own status counts only if the frame numbers agree; a mismatch replaces it
        // with a failure below.
        reply_.status = answer.status;
        const u64 theirs = frameOf(bcnOf(answer.bcnAtReply));
        // The node's number is passed in so that ownFrame can tell a real mismatch from a frame
        // task that is just late.
        if (const u64 ours = ownFrame(theirs); ours != theirs) {
            bcnPrint.wrn(
                "BCN supervision for the node 0x%x: BCN frame 0x%llx does not match to expected 0x%llx!",
                node_, Long(theirs), Long(ours));
            bcnPrint.wrn("poll backtrace: 0x%llx, %s, 0x%03x, %s, 0x%llx, %s, 0x%llx, %s, %llu, %s",
                         Long(received_.bcn), received_.time().c_str(), sfn_, frameStart_.time().c_str(),
                         Long(sent_.bcn), sent_.time().c_str(), Long(answered.bcn), answered.time().c_str(),
                         Long(ticksBeforeWait_), request_.syncBcn == synchronise ? "TRUE" : "FALSE");
            reply_.status = EAaSysTimeSyncStatus_Failure;
        }
        // Passed on apart from the status: a node can be in step and still report a problem.
        if (answer.appStatus)
            bcnPrint.wrn("Keep alive supervision for the node 0x%x failed!", node_);
        reply_.appStatus = answer.appStatus;
    }

    // Returns the number of this node's current frame. Waits a little if the frame task has not counted the
    // expected frame yet.
    static u64 ownFrame(u64 expected)
    {
        constexpr int looks = 8;
        u64 bcn = AaSysTimeBcnGetFromSw();
        // A master that was never synchronised has no software BCN. It sends the number of its frame clock.
        if (bcn == 0 && expected != 0)
            return expected - expected % sfnCount + sfnOf(AaSysTimeBcnGet());
        // Waits only while this node is exactly one frame behind, for at most 8 looks of 100
        // microseconds. The comparison is modulo 4096, so 4095 here and 4096 there count as one
        // behind. Any other difference is returned at once.
        for (int look = 0; look < looks && (frameOf(bcn) + 1) % sfnCount == expected % sfnCount; ++look) {
            AaSysTimeSleep(100, EAaSysTimeScale_Microseconds);
            bcn = AaSysTimeBcnGetFromSw();
            bcnPrint.inf("CurrBcn[%d] = 0x%llx!", look, Long(bcn));
        }
        return frameOf(bcn);
    }

    Block& block_;
    const SAaSysTimeSyncReq& request_;
    SAaSysTimeSyncResp& reply_;
    const u16 node_;
    u32 sfn_ = 0;
    // Kept only for the print in judge, as are the moments below. received_ is stamped when the
    // Exchange is created.
    u64 ticksBeforeWait_ = 0;
    Moment received_, frameStart_, sent_;
};

void serve(AaMessage& message)
{
    // An unknown message is logged and gets no answer. A request gets none either while the shared
    // block doesn't exist.
    if (message.id() != SYSTEM_TIME_SYNC_REQ_MSG) {
        bcnPrint.wrn("AaSysTimeBtsSync: Received unknown message id 0x%x", message.id());
    } else if (Block* block = aaSysTimeShared.sync) {
        const auto request = message.as<SAaSysTimeSyncReq>();
        // The transaction and node numbers are copied into the reply first, so that even a refused
        // request can be matched by the application.
        SAaSysTimeSyncResp reply = {EAaSysTimeSyncStatus_Ok, 0, request.trId, request.nodeId};
        if (message.size() < sizeof request)
            reply.status = EAaSysTimeSyncStatus_Failure;
        else
            Exchange(*block, request, reply).run();
        message.replyWith(SYSTEM_TIME_SYNC_RESP_MSG, reply).send();
    }
    // Reading and clearing in one step loses no interrupt that the slave's frame task counts
    // meanwhile.
    if (const u32 count = spuriousSFNIrqs.exchange(0))
        bcnPrint.wrn("AaSysTime: %d spurious Bcn Irqs detected", count);
}

} // namespace

u32 AaSysTimeBtsSync(void*)
{
    aaSysTimeWaitForSysCom();
    u16 cpid = AASYSTIME_BTS_SYNC_CPID;
    if (u32 created = 0; !AaSysComComunicationInit(&cpid, &created)) {
        print.err("%s(): Failed to register to SysCom.", __func__);
        return EAaSysTimeRetVal_Error;
    }
    bcnPrint.inf("AaSysTimeBtsSync started (Cpid 0x%x).", cpid);
    // catchUp counts on this task having a higher priority than the frame task. If it can't be
    // set, the task still runs.
    if (const int error = becomeRealTime())
        bcnPrint.err("%s(): pthread_setschedparam failed with error code %d", __func__, error);
    else
        bcnPrint.dbg("set the sched_priority to 20!");
    if (!pinToCore())
        bcnPrint.dbg("%s(): failed to set core affinity (cpuCore: %d)", __func__, aaSysTimeCpuCore);
    // Done before the first request is served, and skipped if the shared block doesn't exist.
    if (Block* block = aaSysTimeShared.sync)
        block->bcnScaleFactor = AaSysTimeCalculateBcnScaleFactor();
    AaServer(serve).run();
    return EAaSysTimeRetVal_NoError;
}
